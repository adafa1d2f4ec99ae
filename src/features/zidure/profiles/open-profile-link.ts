import type { Message } from "#records/message.ts";
import { keyOf } from "#records/message-clock.ts";
import type { VelmuraProfileLink } from "#records/zidure/profile-link.ts";
import type { Place } from "#ui/over/place.ts";
import { openConsent } from "../front/onboarding/open-consent.ts";

/** New profiles are often shared at once, from computers whose clocks are slow. */
const leeway = 3_600_000;

/** Opens the profile to which a link leads, from outside or in a message, whose card already says a little of it. */
export async function openProfileLink(
  here: Place,
  { avatar, handle }: VelmuraProfileLink,
  message?: Message,
): Promise<void> {
  if (!(await openConsent(here))) return;
  const name = (message?.linkPreview?.title ?? "").trim();
  const title = name.startsWith("@") ? "" : name;
  const seed = title || avatar ? { id: "", handle, title, pav: avatar, avatar: undefined } : undefined;
  const writtenAt = message && keyOf(message, "sent") + leeway;
  await here.app.zidure.ways.openProfile(here, handle, { seed, writtenAt });
}

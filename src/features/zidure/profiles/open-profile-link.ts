import type { LinkPreview } from "#records/cards/link-preview.ts";
import type { VelmuraProfileLink } from "#records/zidure/profile-link.ts";
import type { Place } from "#ui/over/place.ts";
import { openConsent } from "../front/onboarding/open-consent.ts";

/** Opens the profile to which a link leads, in a chat or from outside. Its card already says a little of it. */
export async function openProfileLink(
  here: Place,
  { avatar, handle }: VelmuraProfileLink,
  card?: LinkPreview,
): Promise<void> {
  if (!(await openConsent(here))) return;
  const name = (card?.title ?? "").trim();
  const title = name.startsWith("@") ? "" : name;
  const seed = title || avatar ? { id: "", handle, title, pav: avatar, avatar: undefined } : undefined;
  await here.app.zidure.ways.openProfile(here, handle, { seed });
}

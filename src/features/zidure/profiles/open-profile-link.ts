import type { VelmuraProfileLink } from "#records/zidure/profile-link.ts";
import type { Place } from "#ui/over/place.ts";
import { openConsent } from "../front/onboarding/open-consent.ts";

interface Written {
  /** Of the link's card, which already says a little of the profile. */
  readonly title?: string | undefined;
  /** When somebody wrote the link. Whoever has taken the @handle since isn't meant. */
  readonly writtenAt?: number | undefined;
}

/** Opens the profile to which a link leads, from outside or in a message or post. */
export async function openProfileLink(
  here: Place,
  { avatar, handle }: VelmuraProfileLink,
  { title: written = "", writtenAt }: Written = {},
): Promise<void> {
  if (!(await openConsent(here))) return;
  const name = written.trim();
  const title = name.startsWith("@") ? "" : name;
  const seed = title || avatar ? { id: "", handle, title, pav: avatar, avatar: undefined } : undefined;
  await here.app.zidure.ways.openProfile(here, handle, { seed, writtenAt });
}

/*
 * Decides where a clicked link leads. The address is tried as a post, a profile and a community
 * invite, and the first match opens inside the application. What remains goes to the desk if
 * pageAddress accepts it, and a refusal or failure ends in a notice.
 */
import { hour } from "#core/durations.ts";
import { communityLink } from "#features/zidure/communities/joining/community-link.ts";
import { openInvite } from "#features/zidure/communities/joining/open-invite.ts";
import { openPostLink } from "#features/zidure/post-cards/open-post-link.ts";
import { openProfileLink } from "#features/zidure/profiles/open-profile-link.ts";
import { pageAddress } from "#platform/page-address.ts";
import type { Message } from "#records/message.ts";
import { keyOf } from "#records/message-clock.ts";
import { VelmuraPostLink } from "#records/zidure/post-link.ts";
import { VelmuraProfileLink } from "#records/zidure/profile-link.ts";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";

/** New profiles are often shared at once, from computers whose clocks are slow. */
const leeway = hour;

/** Opens what somebody has linked: a public post, a profile or a community here, and any other page outside the application. */
export async function openExternalLink(here: Place, address: string, message?: Message): Promise<void> {
  const { log, program } = here.app;
  const host = program.build.hosts.web;
  // Comes before pageAddress, because a post or profile link is also an ordinary web address and
  // would otherwise open outside.
  const post = VelmuraPostLink.tryParse(address, host);
  if (post) return openPostLink(here, post);
  const profile = VelmuraProfileLink.tryParse(address, host);
  if (profile) {
    const card = message?.linkPreview;
    // The card may belong to another link of the same message, so its title counts only if the
    // addresses are identical.
    const title = card?.url === address ? card.title : undefined;
    return openProfileLink(here, profile, { title, writtenAt: message && keyOf(message, "sent") + leeway });
  }
  const invite = communityLink.tryParse(address);
  if (invite) return openInvite(here, invite);
  const page = pageAddress(address);
  // A rejected open becomes false, so the caller sees no error from it. Without a page the desk
  // isn't asked at all.
  const ok =
    page !== undefined &&
    (await program.platform.desk.open(page).then(
      () => true,
      () => false,
    ));
  log("ui", "link_open", { ok });
  if (!ok && !here.gone) showVelmuraSnack(here, "Could not open that link.", { kind: "error" });
}

/*
 * Turns the target that an entry carries into the page to open, and gives back the promise of
 * whatever opens it.
 */
import type { Place } from "#ui/over/place.ts";
import { openPublicPost } from "../post-cards/open-post.ts";
import { openWallet } from "../wallet/open-wallet.ts";
import type { NotifTarget } from "./notif-entry.ts";

/** Opens what a notification is about. */
export function openNotif(here: Place, target: NotifTarget): Promise<void> {
  const { posts, ways } = here.app.zidure;
  switch (target.to) {
    case "post":
      return openPublicPost(here, target.echo, target.post);
    case "thread":
      // Opened at its root, so a reply is shown below the post it belongs to. The "post" case
      // opens just the one named.
      return openPublicPost(here, target.echo, posts.threadRootOf(target.echo, target.post));
    case "community":
      return ways.openCommunity(here, target.community);
    case "communityThread":
      return ways.openCommunityThread(here, target.community, target.post);
    case "wallet":
      return openWallet(here);
  }
}

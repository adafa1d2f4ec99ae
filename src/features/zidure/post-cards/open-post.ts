import { lazyView } from "#ui/lazy-view.tsx";
import { tellOutcome } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { echoesAwareRoute } from "../front/routes.tsx";
import type { PublicThreadProps } from "../thread/public-thread.tsx";

const PublicThread = lazyView(() => import("../thread/public-thread.tsx"), "PublicThread");

/** Opens a post with its replies, which are fetched where they aren't at hand. Tells why when it can't be had. */
export async function openPublicPost(here: Place, echo: string, post: string): Promise<void> {
  tellOutcome(here, await showPublicPost(here, echo, post));
}

/** Opens a post for a user who wants to answer it: what they type goes into their reply. Tells why when it can't be had. */
export async function replyToPublicPost(here: Place, echo: string, post: string): Promise<void> {
  tellOutcome(here, await showPublicPost(here, echo, post, { writes: true }));
}

/** Opens a post as well, but gives what went wrong, if anything did. */
export async function showPublicPost(
  here: Place,
  echo: string,
  post: string,
  { writes = false } = {},
): Promise<string | undefined> {
  const { posts } = here.app.zidure;
  posts.beginPublicRead(echo, post);
  try {
    return await echoesAwareRoute<PublicThreadProps, string>(here, PublicThread, { echo, post, writes });
  } finally {
    posts.endPublicRead(echo);
  }
}

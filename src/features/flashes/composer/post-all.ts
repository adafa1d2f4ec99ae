import type { AppState } from "#core/hall.ts";
import { logError } from "#platform/log-error.ts";
import { notPosted } from "../posting.ts";

/** Gives the reason for the user if it fails. */
export type Post = () => Promise<string | undefined>;

/** Nobody has to wait for it. */
export function postAside(app: AppState, posts: readonly Post[]): void {
  app.aside("story_post_fail", flashMany(app, posts));
}

/** Posts one after the other, and tells what became of them. Those that fail don't keep the others. */
export async function flashMany(app: AppState, posts: readonly Post[]): Promise<void> {
  const { flashes, identity, log, snacks } = app;
  const problems = new Set<string>();
  const waiting = posts.map((post) => ({ post, release: flashes.posting.hold() }));
  for (const { post, release } of waiting) {
    await flashes.posting.whenOpen();
    const posting = post();
    release();
    const problem = await posting.catch((error) => {
      logError(log, "story_post_fail", error);
      return notPosted;
    });
    if (problem) problems.add(problem);
  }
  // The first is the one that the user can do something about: the rest often follows from it.
  const [problem] = problems;
  if (problem) {
    await flashes.posting.whenOpen();
    snacks.showVelmuraSnack(problem, { kind: "error" });
    // After a lock, nobody waits for the good news any more.
  } else if (app.identity === identity) snacks.showVelmuraSnack("Flashed", { kind: "success" });
}

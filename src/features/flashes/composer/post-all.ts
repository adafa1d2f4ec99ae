import type { AppState } from "#core/hall.ts";
import { logError } from "#platform/log-error.ts";
import { notPosted } from "../posting.ts";

/** Gives the reason for the user if it fails. */
export type Post = () => Promise<string | undefined>;

/** Posts one after the other, and tells what became of those that failed. They don't keep the others. */
export async function flashMany(app: AppState, posts: readonly Post[]): Promise<void> {
  const problems = new Set<string>();
  for (const post of posts) {
    // Nothing is posted behind the lock.
    await app.until(() => app.ended.aborted || app.storeBoot.isOpen);
    if (app.ended.aborted) return;
    const problem = await post().catch((error) => {
      logError(app.log, "story_post_fail", error);
      return notPosted;
    });
    if (problem) problems.add(problem);
  }
  // The first is the one that the user can do something about: the rest often follows from it.
  const [problem] = problems;
  if (problem) app.snacks.showVelmuraSnack(problem, { kind: "error" });
}

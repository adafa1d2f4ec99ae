/*
 * Loads an echo's waiting posts first and opens the queue only if that went well, since the queue
 * itself only reads what is loaded.
 */
import { lazyView } from "#ui/lazy-view.tsx";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { showVelmuraModal } from "#ui/over/sheets/sheets.tsx";

const ReviewQueue = lazyView(() => import("./review-queue.tsx"), "ReviewQueue");

/** Shows a moderator what waits for them. */
export async function showReviewQueueSheet(here: Place, echo: string): Promise<void> {
  const refusal = await here.app.zidure.pending.loadPendingPublic(echo);
  // Checked before the refusal, so a user who has left gets neither the error nor the queue.
  if (here.gone) return;
  if (refusal) return showVelmuraSnack(here, refusal, { kind: "error" });
  await showVelmuraModal(here, ReviewQueue, { id: echo });
}

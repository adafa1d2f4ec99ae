/*
 * Groups shared items by batch and turns each group into a plan of album, singles and one joined
 * caption.
 */
import { type SharedItem, sharedKindOf } from "#records/cards/shared-item.ts";

/** How the items that came together are sent. */
export interface ShareInBatchPlan {
  /** Its photos and videos, when there are at least two. */
  readonly album: readonly SharedItem[];
  readonly singles: readonly SharedItem[];
  readonly caption: string;
}

export function plan(items: readonly SharedItem[]): ShareInBatchPlan[] {
  const batches = new Map<string, SharedItem[]>();
  for (const item of items) {
    // Items A and C of one batch with a lone B between them give [A, C], then [B], since a Map
    // keeps first-seen order.
    const key = item.batch || item.id;
    batches.set(key, [...(batches.get(key) ?? []), item]);
  }
  return [...batches.values()].map(planFor);
}

export function isVisual(item: SharedItem): boolean {
  return ["photo", "video"].includes(sharedKindOf(item));
}

function planFor(items: readonly SharedItem[]): ShareInBatchPlan {
  const visual = items.filter(isVisual);
  // Blank captions drop out, so " hi ", "" and "there" become two lines.
  const caption = items.flatMap(({ caption }) => caption?.trim() || []).join("\n");
  if (visual.length < 2) return { album: [], singles: items, caption };
  return { album: visual, singles: items.filter((item) => !isVisual(item)), caption };
}

/*
 * Words the summary above the picker and the notice after a send. Both functions are pure and take
 * the language from their caller.
 */
import { type SharedItem, sharedKindOf } from "#records/cards/shared-item.ts";
import type { Lang } from "#ui/language/lang.ts";
import type { ShareInOutcome } from "./share-in.ts";

/**
 * The order of the keys is the order of the parts in the summary.
 */
const kindWords = {
  photo: ["1 photo", "{0} photos"],
  video: ["1 video", "{0} videos"],
  file: ["1 file", "{0} files"],
  message: ["1 message", "{0} messages"],
} as const;

/** "3 items · 2 photos, 1 file" */
export function shareSummary(items: readonly SharedItem[], lang: Lang): string {
  if (items.length === 0) return lang.tx("Nothing left to send.");
  const parts = Object.entries(kindWords).flatMap(([kind, [one, many]]) => {
    const count = items.filter((item) => sharedKindOf(item) === kind).length;
    return count === 0 ? [] : lang.tx(count === 1 ? one : many, count);
  });
  // A single item has just one part, so the total is left out: "1 photo", but "3 items · 2 photos,
  // 1 file".
  return items.length === 1 ? parts.join() : lang.tx("{0} items · {1}", items.length, parts.join(", "));
}

/** `names` are those of the chats, and `total` is the number of items. */
export function outcomeText(
  { failed, note, sent }: ShareInOutcome,
  names: readonly string[],
  total: number,
  lang: Lang,
): string {
  const whom = names.length === 1 ? names.join() : lang.tx("{0} chats", names.length);
  // When nothing has left, the note replaces the sentence instead of following it.
  if (sent === 0) return note ?? lang.tx("Could not send to {0}.", whom);
  const withNote = (text: string, why: string | undefined) => (why ? `${text} — ${why}` : text);
  // `sent` counts an item once for each chat, so 2 items to 2 chats make 4. The number would
  // mislead here and isn't told.
  if (names.length > 1)
    return withNote(
      lang.tx("Sent to {0}", whom),
      note ?? (failed > 0 ? lang.tx("Some items could not be sent.") : undefined),
    );
  if (failed > 0) return withNote(lang.tx("{0} of {1} sent to {2}", sent, total, whom), note);
  return sent === 1 ? lang.tx("Sent to {0}", whom) : lang.tx("{0} sent to {1}", sent, whom);
}

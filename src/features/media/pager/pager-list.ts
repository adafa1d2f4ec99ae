import { isStickerPicture } from "#records/cards/data-item.ts";
import type { Message } from "#records/message.ts";

export function isPagerMedia(message: Message): boolean {
  const { deleted, mediaKind, system, viewOnce } = message;
  return (
    !deleted &&
    !viewOnce &&
    !system &&
    !isStickerPicture(message) &&
    (mediaKind === "image" || mediaKind === "video")
  );
}

/** What a pager pages through, and where it stands. Items leave it, and none is ever added. */
export interface PagerList {
  readonly items: readonly Message[];
  readonly index: number;
  /** It came here by turning a page, and not because an item left. */
  readonly turned: boolean;
}

export function listAt(items: readonly Message[], index: number, turned = false): PagerList {
  return { items, index: Math.max(0, Math.min(index, items.length - 1)), turned };
}

export function turnedBy({ items, index }: PagerList, step: number): PagerList {
  return listAt(items, index + step, true);
}

/** The item in sight stays. When it is the one that leaves, the next takes its place, or at the end the one before. */
export function without(list: PagerList, message: Message): PagerList {
  const at = list.items.indexOf(message);
  return at < 0 ? list : listAt(list.items.toSpliced(at, 1), list.index - (at < list.index ? 1 : 0));
}

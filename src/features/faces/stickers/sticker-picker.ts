import { lazyView } from "#ui/lazy-view.tsx";
import type { Place } from "#ui/over/place.ts";
import { showVelmuraModal } from "#ui/over/sheets/sheets.tsx";
import type { StickerPack } from "../packs/packs.ts";

const StickerSheet = lazyView(() => import("./sticker-sheet.tsx"), "StickerSheet");

/**
 * Where the chosen sticker lies: a path that begins with "assets/" is a built-in one's. With "::add-pack::" the user wants to
 * install a pack that they have as a file.
 */
export type StickerAnswer = string;

export function showStickerPicker(
  here: Place,
  packs: readonly StickerPack[],
): Promise<StickerAnswer | undefined> {
  return showVelmuraModal<{ packs: readonly StickerPack[] }, StickerAnswer>(here, StickerSheet, { packs });
}

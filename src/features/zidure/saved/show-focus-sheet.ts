import { lazyView } from "#ui/lazy-view.tsx";
import type { Place } from "#ui/over/place.ts";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import type { StoredCard } from "./collections.ts";
import type { FocusSheetProps } from "./focus-sheet.tsx";

const FocusSheet = lazyView(() => import("./focus-sheet.tsx"), "FocusSheet");

/** Lets the user file a post in their collections. The key is that of its echo and the post: "echo/post". */
export async function showV4FocusSheet(
  here: Place,
  card: StoredCard,
  postKey: string,
  options: Pick<FocusSheetProps, "community" | "topic"> = {},
): Promise<void> {
  await showVelmuraSheet<FocusSheetProps>(
    here,
    FocusSheet,
    { card, postKey, ...options },
    { title: "Add to Reruv" },
  );
}

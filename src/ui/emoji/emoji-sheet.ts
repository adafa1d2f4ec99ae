import { lazyView } from "../lazy-view.tsx";
import type { Place } from "../over/place.ts";
import { showVelmuraModal } from "../over/sheets/sheets.tsx";

/** Loaded when it is first shown, with the names of all emoji. */
const EmojiPicker = lazyView(() => import("./emoji-picker.tsx"), "EmojiPicker");

/** Lets the user pick any emoji. */
export function showFullEmojiPicker(here: Place): Promise<string | undefined> {
  return showVelmuraModal<object, string>(here, EmojiPicker, {}, { name: "Emoji" });
}

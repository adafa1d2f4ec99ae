import type { Locator } from "playwright-core";
import { png } from "./pictures.ts";

/** The browser's own clipboard is shared with the tests that run beside this one, so the paste brings one of its own. */
export function pastePicture(into: Locator): Promise<void> {
  return into.evaluate(
    (field, bytes) => {
      const clipboardData = new DataTransfer();
      clipboardData.items.add(new File([new Uint8Array(bytes)], "image.png", { type: "image/png" }));
      field.dispatchEvent(new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }));
    },
    [...png(40, 30)],
  );
}

import { lazyView } from "#ui/lazy-view.tsx";
import type { Place } from "#ui/over/place.ts";
import { showVelmuraModal } from "#ui/over/sheets/sheets.tsx";
import type { PackPickerProps } from "./pack-picker.tsx";

const PackPicker = lazyView(() => import("./pack-picker.tsx"), "PackPicker");

/** Lets the user choose a drawn face, for their @handle or for one Varo. An empty text takes the one that they have there away. */
export function showAvatarPackPicker(
  here: Place,
  current: string | undefined,
  { forVoice = false } = {},
): Promise<string | undefined> {
  return showVelmuraModal<PackPickerProps, string>(here, PackPicker, { current, forVoice });
}

/*
 * Opens the sound picker, whose code is loaded on demand, and tidies up after it. Unused tracks
 * are deleted in the background once a ringtone sheet has closed, unless the account has ended by
 * then.
 */
import { lazyView } from "#ui/lazy-view.tsx";
import type { Place } from "#ui/over/place.ts";
import { showVelmuraModal } from "#ui/over/sheets/sheets.tsx";
import type { SoundPickerProps } from "./sound-picker-sheet.tsx";

const SoundPickerSheet = lazyView(() => import("./sound-picker-sheet.tsx"), "SoundPickerSheet");

/** Settles when the sheet has closed, which ends its preview. */
export async function showSoundPicker(here: Place, props: SoundPickerProps): Promise<void> {
  const { app } = here;
  await showVelmuraModal(here, SoundPickerSheet, props);
  app.media.sounds.stopPreview();
  if (props.kind === "ringtone" && !app.ended.aborted)
    app.aside("ring_tracks_unswept", app.media.sounds.dropUnusedTracks());
}

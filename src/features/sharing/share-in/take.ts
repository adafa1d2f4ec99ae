/*
 * Turns what the user drops or pastes, and what the platform hands over, into items of
 * `sharing.waiting`. What could never be sent is refused with a snack before anything is kept. The
 * `dropped` flag set here later decides what closing the sheet does: items from outside make the
 * offer stay, while an offer of dropped ones alone is discarded.
 */
import type { Transferred } from "#features/media/composing/transferred.ts";
import { labelOf } from "#features/media/sending/own-items.ts";
import { tooLong } from "#features/messaging/sending/unsent-texts.ts";
import { fitsEnvelope } from "#features/messaging/sending/wire-body.ts";
import type { ChosenFile } from "#platform/platform.ts";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";

export async function takeText(here: Place, text: string): Promise<void> {
  // A text of nothing but spaces is passed over in silence. Any other is kept as it is, untrimmed.
  if (!fitsEnvelope(text)) showVelmuraSnack(here, tooLong, { kind: "error" });
  else if (text.trim()) await here.app.sharing.waiting.keep([{ text }], { dropped: true });
}

export async function takeFiles(here: Place, dropped: Transferred): Promise<void> {
  await keepFiles(here, fittingOf(here, dropped), { dropped: true });
}

/** Takes the files that the user has opened with Velmura from outside. */
export async function takeHanded(here: Place): Promise<void> {
  const waiting = await here.app.program.platform.handedFiles.take();
  // Only files that fit are opened. If one can't be opened, `Promise.all` rejects and none of them
  // is kept.
  await keepFiles(here, await Promise.all(fittingOf(here, waiting).map((file) => file.open())));
}

/** What could never be sent is refused now, before it is copied. */
function fittingOf<File extends Pick<ChosenFile, "name" | "size">>(
  here: Place,
  { files, folders }: { files: readonly File[]; folders: number },
): File[] {
  const { media } = here.app;
  const fitting = files.filter(({ size }) => media.limits.mediaWay(size) !== undefined);
  // One snack for the whole drop: the first file that is too large is named, and takes precedence
  // over the hint about folders. The files that fit are kept all the same.
  const tooLarge = files.find((file) => !fitting.includes(file));
  if (tooLarge)
    showVelmuraSnack(here, media.limits.refusalOf(tooLarge.size, labelOf(tooLarge.name)), { kind: "error" });
  else if (folders > 0) showVelmuraSnack(here, "Folders cannot be sent — drop the files inside them");
  return fitting;
}

async function keepFiles(here: Place, files: readonly ChosenFile[], how = { dropped: false }): Promise<void> {
  const { media, sharing } = here.app;
  const handed = files.map((file) => ({ file }));
  // Without files no empty batch is made. `keep` gives false when the store is shut or shuts
  // during the sealing, and only then is the user told to share again; other failures are thrown
  // to the caller.
  if (files.length === 0 || (await sharing.waiting.keep(handed, how))) return;
  media.sending.notify("Velmura was locked before it had your files — share them again.");
}

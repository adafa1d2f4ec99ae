import type { Transferred } from "#features/media/composing/transferred.ts";
import { labelOf } from "#features/media/sending/own-items.ts";
import { tooLong } from "#features/messaging/sending/unsent-texts.ts";
import { fitsEnvelope } from "#features/messaging/sending/wire-body.ts";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";

export async function takeText(here: Place, text: string): Promise<void> {
  if (!fitsEnvelope(text)) showVelmuraSnack(here, tooLong, { kind: "error" });
  else if (text.trim()) await here.app.sharing.waiting.keep([{ text }]);
}

/** What could never be sent is refused now, before it is copied. */
export async function takeFiles(here: Place, { files, folders }: Transferred): Promise<void> {
  const { media, sharing } = here.app;
  const fitting = files.filter(({ size }) => media.limits.mediaWay(size) !== undefined);
  const tooLarge = files.find((file) => !fitting.includes(file));
  if (tooLarge)
    showVelmuraSnack(here, media.limits.refusalOf(tooLarge.size, labelOf(tooLarge.name)), { kind: "error" });
  else if (folders > 0) showVelmuraSnack(here, "Folders cannot be sent — drop the files inside them");
  if (fitting.length === 0 || (await sharing.waiting.keep(fitting.map((file) => ({ file }))))) return;
  media.sending.notify("Velmura was locked before it had your files — share them again.");
}

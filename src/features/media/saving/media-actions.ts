import { logError } from "#platform/log-error.ts";
import type { HandedAddress, HandedFile } from "#platform/platform.ts";
import { type Message, mayTakeOut } from "#records/message.ts";
import { verbatim, type Words } from "#ui/language/lang.ts";
import { showBusy } from "#ui/over/dialogs/dialogs.tsx";
import { type SnackKind, showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { mediaMimeFor, outsideName } from "./outside-names.ts";

/** The sharing sheet takes files from memory. */
const largestShared = 64 << 20;
const notHere = "This is not on this device yet. Try again in a moment.";
const couldNot = "Could not share this.";

/** A browser puts only pictures on the clipboard. */
export function fitsClipboard(message: Message): boolean {
  return message.mediaKind === "image" || /^image\/(jpeg|png|gif|webp)$/.test(mediaMimeFor(message));
}

export async function copyMediaToClipboard(here: Place, message: Message): Promise<void> {
  const { log, media, program } = here.app;
  if (!mayTakeOut(message))
    return tell(here, "The person who sent this did not allow saving or copying it.", "info");
  try {
    const picture = fitsClipboard(message) ? await media.files.mediaPicture(message) : undefined;
    if (picture) {
      await program.platform.desk.copyPicture(picture);
      return tell(here, "Photo copied", "success");
    }
  } catch (error) {
    logError(log, "media_copy_fail", error);
  }
  tell(here, "Could not copy this.", "error");
}

export async function saveSealedMediaToGallery(here: Place, message: Message): Promise<void> {
  if (await here.app.media.saving.saveMediaToGallery(message)) tell(here, "Saved to Gallery", "success");
  else tell(here, "Could not save this to your gallery.", "error");
}

export async function downloadSealedMedia(here: Place, message: Message): Promise<void> {
  if (await here.app.media.saving.downloadMediaCopy(message)) tell(here, "Saved to Downloads", "success");
  else tell(here, "Could not download this file.", "error");
}

/** Offers a message's file to the sharing sheet, with whatever goes `beside` it. One that is too large for that is saved. */
export async function shareSealedMedia(
  here: Place,
  message: Message,
  beside: readonly HandedFile[] = [],
): Promise<void> {
  const { media, program } = here.app;
  if (!mayTakeOut(message) || !(await media.files.hasFile(message))) return handOver(here, beside);
  const sealed = await program.platform.files.stat(message.mediaPath ?? "");
  if ((sealed?.size ?? 0) > largestShared) {
    await handOver(here, beside);
    return downloadSealedMedia(here, message);
  }
  const bytes = await media.files.mediaBytes(message);
  if (!bytes && beside.length === 0) return tell(here, couldNot, "error");
  await handOver(here, bytes ? [...beside, { ...outsideOf(message), bytes }] : beside);
}

/** What a message's file is called and taken for outside Velmura. */
function outsideOf(message: Message): Pick<HandedFile, "name" | "type"> {
  const name = outsideName(message, "Velmura");
  return { name, type: mediaMimeFor({ ...message, mediaName: name }) };
}

/** For a message's menu, where the user is told when there is nothing to share. */
export async function shareMediaMessage(here: Place, message: Message): Promise<void> {
  if (message.viewOnce) tell(here, "A view-once message cannot be shared.", "info");
  else if (!mayTakeOut(message)) tell(here, "The person who sent this did not allow sharing it.", "info");
  else if (await here.app.media.files.hasFile(message)) await shareSealedMedia(here, message);
  else tell(here, notHere, "info");
}

/** The files of several messages at once, with a text beside them. */
export async function shareMediaMessages(
  here: Place,
  messages: readonly Message[],
  text: string,
  note?: string,
): Promise<void> {
  const { media, program, storage } = here.app;
  const copies: string[] = [];
  async function copyAll(): Promise<HandedAddress[]> {
    const handed: HandedAddress[] = [];
    for (const message of messages) {
      const copy = await media.files.mediaTmpPlain(message);
      if (!copy) continue;
      copies.push(copy);
      const file = outsideOf(message);
      handed.push({ ...file, address: await program.platform.files.addressOf(copy, file.type) });
    }
    return handed;
  }
  try {
    const handed = await showBusy(here, copyAll());
    if (handed.length === 0) return tell(here, notHere, "info", note);
    const count = messages.length;
    const left = messages.length - handed.length;
    const missing = left > 0 && program.lang.tx("{0} of the {1} files could not be shared.", left, count);
    await handOver(here, handed, text, [missing, note].filter(Boolean).join(" · "));
  } finally {
    for (const copy of copies) await storage.disposeTmp(copy);
  }
}

/**
 * Gives files to another program, or says where they lie unsealed when the browser had none for them. `note` tells the user what was left
 * out.
 */
export async function handOver(
  here: Place,
  files: readonly (HandedFile | HandedAddress)[],
  text?: string,
  note?: string,
): Promise<void> {
  const { app } = here;
  if (files.length === 0) return;
  if (!app.storeBoot.isOpen) return tell(here, couldNot, "error", note);
  let how: string | undefined;
  try {
    how = await app.program.platform.desk.handOver(files, text);
  } catch (error) {
    if (app.ended.aborted) return;
    logError(app.log, "media_share_fail", error);
    return tell(here, couldNot, "error", note);
  }
  if (how === "saved") tell(here, "Saved to Downloads", "success", note);
  else if (note) tell(here, verbatim(note), "info");
}

/**
 * Tells the user how something went. If they have left the view, a success without a `note` isn't told any more. The `note` says what was left
 * out, in the user's language already. It stands in the same notice, since a second one would hide the first.
 */
export function tell(here: Place, words: Words, kind: SnackKind, note?: string): void {
  if (here.gone && kind === "success" && !note) return;
  const both: Words = note ? verbatim(`${here.app.program.lang.say(words)} · ${note}`) : words;
  showVelmuraSnack(here, both, { kind });
}

/** Offers a text to the sharing sheet, or copies it where the computer has none. `note` tells the user what was left out. */
export async function shareText(here: Place, text: string, note?: string): Promise<void> {
  const { platform } = here.app.program;
  if (platform.can.share) {
    if (note) tell(here, verbatim(note), "info");
    return here.app.aside("share_fail", platform.desk.share({ text }));
  }
  await platform.desk.copy(text);
  tell(here, "Copied — paste it where you want to share it", "success", note);
}

import { logError } from "#platform/log-error.ts";
import type { Exports, UserFolder } from "#platform/platform.ts";
import { type Message, mayTakeOut } from "#records/message.ts";
import type { Words } from "#ui/language/lang.ts";
import { velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import type { Place } from "#ui/over/place.ts";
import { shareSealedMedia, tell } from "./media-actions.ts";
import { chooseOpener } from "./opener-sheet.tsx";
import { isSafeToOpen, mediaMimeFor, shortName, textFileName } from "./outside-names.ts";
import type { Saved } from "./saving.ts";

const refusal = "The sender turned off saving for this. You can still view it here.";
const notSaved = "Could not save this file.";

export function openDocument(here: Place, message: Message): Promise<void> {
  return openBy(here, message, (exports, copy) => exports.open(copy));
}

/** Lets the user choose the program, in a sheet where the system has no dialog for that. */
export async function openDocumentWith(here: Place, message: Message): Promise<void> {
  const { exports } = here.app.program.platform;
  const openers = await exports.openersOf(mediaMimeFor(message));
  // A file that could run as a program isn't opened, whatever is chosen.
  const isChoice = typeof openers === "object" && openers.length > 0 && isSafeToOpen(nameOf(here, message));
  const opener = isChoice ? await chooseOpener(here, openers) : undefined;
  if (here.gone || (isChoice && !opener)) return;
  await openBy(here, message, (exports, copy) => exports.openWith(copy, opener?.id));
}

/** The copy that another program has taken stays in "tmp" until its message goes, the lock closes, it is swept or the window ends. */
async function openBy(
  here: Place,
  message: Message,
  open: (exports: Exports, copy: string) => Promise<boolean>,
): Promise<void> {
  const { log, media, program, storage } = here.app;
  if (!mayTakeOut(message)) return tell(here, refusal, "info");
  if (!isSafeToOpen(nameOf(here, message))) return offerToSave(here, message);
  const copy = await media.files
    .mediaTmpPlain(message, { mayGo: true })
    .catch((error) => logError(log, "file_open_fail", error));
  if (!copy) {
    // When the file is missing, its card says so by now.
    if (media.files.isLocal(message)) tell(here, "Could not open this file.", "error");
    return;
  }
  if (!here.gone && (await open(program.platform.exports, copy))) return;
  await storage.disposeTmp(copy);
  if (!here.gone) await shareSealedMedia(here, message);
}

function nameOf({ app }: Place, message: Message): string {
  return app.media.files.copyNameOf(message);
}

async function offerToSave(here: Place, message: Message): Promise<void> {
  const wanted = await velmuraConfirm(here, {
    icon: "gppMaybe",
    title: "Save this file instead?",
    body: "Velmura does not open this kind of file, because it could run as a program. Save it only if you trust the person who sent it.",
    confirmLabel: "Save",
  });
  if (wanted) await downloadDocumentToDevice(here, message);
}

export async function downloadDocumentToDevice(here: Place, message: Message): Promise<void> {
  if (!mayTakeOut(message)) return tell(here, refusal, "info");
  if (await here.app.media.files.hasFile(message)) await exportSealedMediaToDevice(here, [message]);
}

/**
 * Leaves out what isn't on this device or may not be saved. Each copy is made when its turn comes. `note` tells the user what else was left
 * out.
 */
export async function exportSealedMediaToDevice(
  here: Place,
  messages: readonly Message[],
  note?: string,
): Promise<void> {
  const { files, handovers, saving } = here.app.media;
  if (messages.length === 0) return;
  const batch: Message[] = [];
  for (const message of messages)
    if (mayTakeOut(message) && (await files.hasFile(message))) batch.push(message);
  if (batch.length === 0) return tell(here, notSaved, "error", note);
  const folder = await chooseFolder(here, notSaved);
  if (!folder) return;
  const saved: Saved[] = [];
  // Whoever closes the window meanwhile would believe that they have all of them.
  await handovers.during(async () => {
    for (const message of batch) {
      const one = await saving.saveInto(folder, message);
      if (one) saved.push(one);
    }
  });
  if (!saved[0] || batch.length === 1) return tellSaved(here, folder, saved[0], notSaved, note);
  const kind = saved.length === batch.length ? "success" : "info";
  tell(here, ["Saved {0} of {1} files", saved.length, batch.length], kind, note);
}

export async function exportTextToDevice(
  here: Place,
  name: string,
  text: string,
  failure: Words,
  note?: string,
): Promise<void> {
  const folder = await chooseFolder(here, failure);
  if (!folder) return;
  const saved = await here.app.media.saving.saveTextInto(folder, textFileName(name), text);
  tellSaved(here, folder, saved, failure, note);
}

async function chooseFolder(here: Place, failure: Words): Promise<UserFolder | undefined> {
  try {
    const folder = here.gone ? undefined : await here.app.media.saving.chooseFolder();
    return here.gone ? undefined : folder;
  } catch (error) {
    logError(here.app.log, "folder_choice_fail", error);
    tell(here, failure, "error");
    return undefined;
  }
}

function tellSaved(
  here: Place,
  folder: UserFolder,
  saved: Saved | undefined,
  failure: Words,
  note: string | undefined,
): void {
  if (!saved) tell(here, failure, "error", note);
  // The user couldn't choose, and has to learn where it went.
  else if (folder === "downloads") tell(here, "Saved to Downloads", "success", note);
  else tell(here, ["Saved {0}", shortName(saved.name, 70)], "success", note);
}

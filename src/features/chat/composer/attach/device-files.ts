/*
 * Sends files from the device into the open chat. Videos are split off and go through
 * attachPickedVideo, while the rest share one caption sheet and are then sent in turn. Each of
 * those takes one of three roads: in parts when large, as a copied file when it is a document, or
 * read into memory and passed to sendItem. The caption is given to draft.sendWith, whose went
 * callback receives the outcome of each send.
 */
import { type FileItem, itemOf } from "#features/media/composing/file-items.ts";
import {
  contentTypeForExt,
  extOf,
  isGifFile,
  isPictureFile,
  isVideoFile,
} from "#features/media/composing/file-types.ts";
import { orTell } from "#features/media/sending/or-tell.ts";
import type { ChosenFile } from "#platform/platform.ts";
import { isAudioNote } from "#records/media/audio-note.ts";
import { readPictureHeader } from "#records/media/picture-header.ts";
import type { Message } from "#records/message.ts";
import type { Visit } from "../../visit.ts";
import { attachPickedVideo } from "./captured.ts";
import type { Gates, Sent } from "./gates.ts";

export function attachFileFromDevice(gates: Gates): Promise<void> {
  const { desk } = gates.visit.app.program.platform;
  return orTell(gates.visit, "attach_files", "Could not attach files", async () =>
    sendDeviceFiles(gates, await desk.chooseFiles({ several: true })),
  );
}

/** One message for each file: first the videos, each with a caption of its own, then all others under one. */
async function sendDeviceFiles(gates: Gates, files: readonly ChosenFile[]): Promise<void> {
  const videos = files.filter(({ name, size }) => isVideoFile({ name, size }));
  // Asked anew before each video, since the visit may no longer go on after the one before.
  for (const video of videos) if (gates.goesOn()) await attachPickedVideo(gates, video);
  // Compares the file objects themselves, so two files of the same name are kept apart.
  await sendAsTheyAre(
    gates,
    files.filter((file) => !videos.includes(file)),
  );
}

/** Unscaled, and without view-once or a timer of their own. */
export async function sendAsTheyAre(gates: Gates, files: readonly ChosenFile[]): Promise<void> {
  const { visit } = gates;
  const { platform } = visit.app.program;
  const [first] = files;
  if (!first) return;
  // Only a lone file is read ahead, for its preview. The size is tested before isDocument, so a
  // large file isn't touched at all.
  const isRead = files.length === 1 && !gates.isLarge(first) && !(await isDocument(first));
  // Kept for send below, which then needn't read the same file a second time.
  const only = isRead ? await itemOf(platform, { name: first.name }, await first.read()) : undefined;
  const caption = await gates.captionSheet({
    count: files.length,
    preview: only?.picture,
    // A sound goes as a voice note, which has the chat's timer.
    hasFiles: !only?.picture && files.some((file) => gates.isLarge(file) || !isAudioNote("", file.name)),
  });
  // An empty caption is sent; only undefined means that the user left the sheet.
  if (caption === undefined) return;
  // The order counts: size is settled first, then the kind by a short read, and only what remains
  // is read whole. When only is set there is a single file, already known not to be a document, so
  // that test is skipped.
  const send = async (file: ChosenFile, perms: number) => {
    if (gates.isLarge(file)) return gates.sendLarge(file, false, { caption, perms });
    if (!only && (await isDocument(file))) return sendDocument(visit, file, { caption, perms });
    const item = only ?? (await itemOf(platform, { name: file.name }, await file.read()));
    return sendItem(visit, item, { caption, perms });
  };
  const { handovers } = visit.app.media;
  await visit.draft.sendWith(caption, (went) =>
    handovers.sendEach(visit.conversation, files, (file, perms) => send(file, perms).then(went)),
  );
}

/** Known by its name and its first bytes, without being read. */
export async function isDocument(file: ChosenFile): Promise<boolean> {
  // Reads at most 512 bytes. Whatever isn't recognised as a picture counts as a document here,
  // sounds and videos too.
  return !isPictureFile(file.name, file.type, await file.read(0, 512));
}

/** From file to file: a large one in memory would hold the window up. */
async function sendDocument(
  visit: Visit,
  file: ChosenFile,
  { caption, perms }: Sent,
): Promise<Message | undefined> {
  const { app, conversation, draft, list } = visit;
  const { handovers, sending } = app.media;
  const type = contentTypeForExt(extOf(file.name));
  // The perms inside the callback are those that sendCopy hands over, and they hide the outer
  // ones, which are only passed to it.
  const message = await draft.oneShot.spendReply((reply) =>
    handovers.sendCopy(
      conversation,
      file,
      (path, perms) => sending.sendFile(conversation, path, type, file.name, { caption, perms, reply }),
      perms,
    ),
  );
  list.scrollToBottom();
  return message;
}

/** Gives the message, if there is one. */
export async function sendItem(
  visit: Visit,
  { bytes, name, picture }: FileItem,
  sent: Sent,
): Promise<Message | undefined> {
  const { app, conversation, draft, list } = visit;
  const { sending } = app.media;
  // Stays undefined without a picture or when its header can't be read, and the item then goes as
  // a plain file.
  const header = picture && readPictureHeader(picture);
  const message = await draft.oneShot.spendReply((reply) => {
    // The spread comes after the default, so perms given in sent replace "armed", and reply comes
    // last so that nothing in sent can displace it.
    const options = { perms: "armed" as const, ...sent, reply };
    if (!header) return sending.sendFile(conversation, bytes, contentTypeForExt(extOf(name)), name, options);
    const type = isGifFile(name) ? "image/gif" : header.type;
    return sending.sendImage(conversation, bytes, type, name, options);
  });
  list.scrollToBottom();
  return message;
}

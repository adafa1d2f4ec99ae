/*
 * Lets the user pick a source, then sends from the device or from what the app has stored. For
 * stored items the picks are sorted by kind and each kind has its own sender, run one after the
 * other. These turn picks into files through dataItemFile and pass over those that give none.
 * Files and pictures ask for a caption of their own kind, voice notes go without one, and videos
 * join the road of a picked video. Failures are gathered on the way and the first is thrown at the
 * end, where orTell receives it.
 */
import type { AppState } from "#core/hall.ts";
import { contentTypeForExt, extOf, isGifFile } from "#features/media/composing/file-types.ts";
import type { StoredFile } from "#features/media/composing/handovers.ts";
import type { DataPick } from "#features/media/data/data-index.ts";
import {
  askPickSource,
  dataItemBytes,
  dataItemFile,
  dataRefusal,
  pickFromData,
} from "#features/media/data/data-media-picker.ts";
import type { DataTab } from "#features/media/data/sections.ts";
import type { MediaBatchItem } from "#features/media/sending/albums.ts";
import { orTell } from "#features/media/sending/or-tell.ts";
import { chosenFile } from "#platform/chosen-file.ts";
import { audioNoteName, isAudioNote } from "#records/media/audio-note.ts";
import { admitPicture } from "#records/media/picture.ts";
import type { MediaKind } from "#records/message.ts";
import { attachPickedVideo } from "./captured.ts";
import { attachFileFromDevice } from "./device-files.ts";
import { attachFromDevice, sendTogether } from "./device-media.ts";
import type { Gates } from "./gates.ts";

export async function attach(gates: Gates): Promise<void> {
  const tabs = ["media", "voice"] as const;
  const source = await askPickSource(gates.here, {
    title: "Photo, Video or Audio",
    noun: "Photos and videos",
    tabs,
  });
  // No answer sends nothing; any source other than "device" opens the stored data, starting on the
  // media tab.
  if (source) await (source === "device" ? attachFromDevice(gates) : attachFromData(gates, tabs, "media"));
}

export async function attachFile(gates: Gates): Promise<void> {
  const tabs = ["media", "voice", "docs"] as const;
  const source = await askPickSource(gates.here, { title: "Attach documents", noun: "Files", tabs });
  if (source) await (source === "device" ? attachFileFromDevice(gates) : attachFromData(gates, tabs, "docs"));
}

/**
 * Sends anew what the user's chats have already: voice notes, documents, videos, and last the photos as an album. What fails
 * is told once the others have gone.
 */
function attachFromData(
  gates: Gates,
  tabs: readonly [DataTab, ...DataTab[]],
  initial: DataTab,
): Promise<void> {
  return orTell(gates.visit, "attach_media", "Could not attach media", async () => {
    const { app, conversation } = gates.visit;
    // Checked before the picker opens, so nobody chooses items that this conversation refuses.
    const refusal = dataRefusal(app, conversation);
    if (refusal) return app.snacks.showVelmuraSnack(refusal, { kind: "error" });
    const picks = await pickFromData(gates.here, tabs, { initial });
    const ofKind = (kind: MediaKind) => picks.filter(({ message }) => message.mediaKind === kind);
    const failures: unknown[] = [];
    // Turns a rejection into an entry in the list, so the next kind still gets its turn. If the
    // voices fail and the pictures succeed, the pictures have gone by the time the voice error is
    // thrown.
    const attempt = (work: Promise<void>) => work.catch((error) => void failures.push(error));
    await attempt(sendVoices(gates, ofKind("voice")));
    await attempt(sendFiles(gates, ofKind("file")));
    // One at a time, with goesOn asked before each, as every video may open a review and a caption
    // sheet.
    for (const video of ofKind("video")) if (gates.goesOn()) await attempt(sendVideo(gates, video));
    await attempt(sendPictures(gates, ofKind("image")));
    // One error stands for all: with two in the list, the earlier is thrown and the other is not.
    if (failures.length > 0) throw failures[0];
  });
}

async function sendVoices({ visit }: Gates, picks: readonly DataPick[]): Promise<void> {
  const { app, conversation, draft, list } = visit;
  const { handovers, sending } = app.media;
  const notes = await filesOf(app, picks);
  // Ends before the list is scrolled, since nothing would appear there.
  if (notes.length === 0) return;
  list.scrollToBottom();
  await handovers.sendEach(conversation, notes, async (note, perms) => {
    const name = audioNoteName(note.name, note.type);
    // Asked for separately for each note, so the reply is spent by the draft's own rules and not
    // shared out here.
    await draft.oneShot.spendReply((reply) => {
      const send = (path: string) =>
        sending.sendVoice(conversation, path, { contentType: note.type, name, perms, reply });
      return handovers.sendCopy(conversation, note, send, perms);
    });
  });
}

async function sendFiles(gates: Gates, picks: readonly DataPick[]): Promise<void> {
  const { app, conversation, draft, list } = gates.visit;
  const { handovers, sending } = app.media;
  const files = await filesOf(app, picks);
  const hasFiles = files.some((file) => !isAudioNote(file.type, file.name));
  // Undefined covers both cases, no file left to send and a sheet that was left, so one test below
  // ends both. An empty caption passes it.
  const caption = files.length > 0 ? await gates.captionSheet({ count: files.length, hasFiles }) : undefined;
  if (caption === undefined) return;
  list.scrollToBottom();
  const sendOne = async (file: StoredFile, perms: number) => {
    // Decided before any copy is made, since a large file goes in parts with the same caption and
    // perms.
    if (gates.isLarge(file)) return gates.sendLarge(file, false, { caption, perms });
    // A stored type wins; an empty one falls back to the extension, which is why this is || and
    // not ??.
    const type = file.type || contentTypeForExt(extOf(file.name));
    return draft.oneShot.spendReply((reply) => {
      const send = (path: string) =>
        sending.sendFile(conversation, path, type, file.name, { caption, perms, reply });
      return handovers.sendCopy(conversation, file, send, perms);
    });
  };
  // Each file's result is passed to went as it finishes, so the draft learns of every send and not
  // just of the last.
  await draft.sendWith(caption, (went) =>
    handovers.sendEach(conversation, files, (file, perms) => sendOne(file, perms).then(went)),
  );
}

/** As one from the computer goes: reviewed, or in parts when it is too large for that. */
async function sendVideo(gates: Gates, pick: DataPick): Promise<void> {
  const { app } = gates.visit;
  const file = await dataItemFile(app, pick);
  if (!file) return;
  // Comes before the bytes are fetched, so a large video is never held in memory here.
  if (gates.isLarge(file)) return void (await gates.sendLarge(file, true));
  const bytes = await dataItemBytes(app, pick);
  if (!bytes) return;
  const { name, type } = file;
  // Wrapped as a file from the computer, so that the same review, caption and sending serve both
  // sources.
  await attachPickedVideo(gates, chosenFile(new File([bytes as BlobPart], name, { type })));
}

async function sendPictures(gates: Gates, picks: readonly DataPick[]): Promise<void> {
  const { app } = gates.visit;
  const items: Extract<MediaBatchItem, { isVideo: false }>[] = [];
  for (const file of await filesOf(app, picks)) {
    const { key, name, sealed, size } = file;
    // Left out before anything is read, so count and preview below speak only of the photos that
    // remain.
    if (gates.tooLargeLen(size)) continue;
    // Read again when its turn comes, so that a large choice is never in memory at once, and never behind the lock.
    const readBytes = () => app.storeBoot.whenOpen().then(() => app.storage.readSealed(sealed, key));
    // Each photo is read once here just to tell a GIF from the rest. These bytes aren't kept; the
    // item carries the reader instead.
    const contentType = isGifFile(name, "", await readBytes()) ? "image/gif" : "image/jpeg";
    items.push({ isVideo: false, name, size, contentType, readBytes });
  }
  if (items.length === 0) return;
  // Only a lone photo is shown. It is read once more for this, as the loop kept no bytes.
  const preview = items.length === 1 ? admitPicture(await items[0]?.readBytes(), "message") : undefined;
  const caption = await gates.captionSheet({ count: items.length, media: true, preview });
  if (caption !== undefined) await sendTogether(gates.visit, items, caption);
}

/** The picked files that are here, or can be fetched. The user has sent them by then. */
function filesOf(app: AppState, picks: readonly DataPick[]): Promise<StoredFile[]> {
  // The whole loop runs inside one call to during, not one for each pick.
  return app.media.handovers.during(async () => {
    const files: StoredFile[] = [];
    for (const pick of picks) {
      // Fetched in turn, so the files keep the order of the picks. The result may be shorter than
      // the picks, or empty, and callers must check for that.
      const file = await dataItemFile(app, pick);
      if (file) files.push(file);
    }
    return files;
  });
}

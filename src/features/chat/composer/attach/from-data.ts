import { contentTypeForExt, extOf, isGifFile } from "#features/media/composing/file-types.ts";
import type { DataPick } from "#features/media/data/data-index.ts";
import {
  askPickSource,
  dataItemBytes,
  dataItemName,
  dataItemTmpPath,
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
  if (source) await (source === "device" ? attachFromDevice(gates) : attachFromData(gates, tabs, "media"));
}

export async function attachFile(gates: Gates): Promise<void> {
  const tabs = ["media", "voice", "docs"] as const;
  const source = await askPickSource(gates.here, { title: "Attach documents", noun: "Files", tabs });
  if (source) await (source === "device" ? attachFileFromDevice(gates) : attachFromData(gates, tabs, "docs"));
}

/** Sends anew what the user's chats have already: voice notes, documents, videos, and last the photos as an album. */
function attachFromData(
  gates: Gates,
  tabs: readonly [DataTab, ...DataTab[]],
  initial: DataTab,
): Promise<void> {
  return orTell(gates.visit, "attach_media", "Could not attach media", async () => {
    const picks = await pickFromData(gates.here, tabs, { initial });
    const ofKind = (kind: MediaKind) => picks.filter(({ message }) => message.mediaKind === kind);
    for (const note of ofKind("voice")) if (gates.goesOn()) await sendVoice(gates, note);
    await sendFiles(gates, ofKind("file"));
    for (const video of ofKind("video")) if (gates.goesOn()) await sendVideo(gates, video);
    await sendPictures(gates, ofKind("image"));
  });
}

async function sendVoice({ visit }: Gates, pick: DataPick): Promise<void> {
  const { app, conversation, draft, list } = visit;
  const { contentType, mediaName } = pick.message;
  const copy = await dataItemTmpPath(app, pick);
  if (!copy) return;
  const name = audioNoteName(mediaName, contentType);
  list.scrollToBottom();
  await draft.oneShot.spendReply((reply) =>
    app.media.sending.sendVoice(conversation, copy, { contentType, name, perms: "armed", reply }),
  );
}

async function sendFiles(gates: Gates, picks: readonly DataPick[]): Promise<void> {
  const { app, conversation, draft, list } = gates.visit;
  const hasFiles = picks.some((pick) => !isAudioNote(pick.message.contentType, dataItemName(pick)));
  const caption = picks.length > 0 ? await gates.captionSheet({ count: picks.length, hasFiles }) : undefined;
  if (caption === undefined) return;
  // Taken once, so that what the user has forbidden holds for each of them.
  const perms = app.outgoing.consumeSendPerms();
  for (const pick of picks) {
    const bytes = await bytesThatFit(gates, pick);
    if (!bytes) {
      app.outgoing.giveBackSendPerms(perms);
      continue;
    }
    const name = dataItemName(pick);
    const type = pick.message.contentType || contentTypeForExt(extOf(name));
    list.scrollToBottom();
    await draft.oneShot.spendReply((reply) =>
      app.media.sending.sendFile(conversation, bytes, type, name, { caption, perms, reply }),
    );
  }
}

async function sendVideo(gates: Gates, pick: DataPick): Promise<void> {
  const bytes = await bytesThatFit(gates, pick);
  const type = pick.message.contentType ?? "";
  if (bytes)
    await attachPickedVideo(gates, chosenFile(new File([bytes as BlobPart], dataItemName(pick), { type })));
}

async function sendPictures(gates: Gates, picks: readonly DataPick[]): Promise<void> {
  const { app } = gates.visit;
  const items: Extract<MediaBatchItem, { isVideo: false }>[] = [];
  for (const pick of picks) {
    const bytes = await bytesThatFit(gates, pick);
    if (!bytes) continue;
    const name = dataItemName(pick);
    const contentType = isGifFile(name, "", bytes) ? "image/gif" : "image/jpeg";
    // Read again when its turn comes, so that a large choice is never in memory at once.
    items.push({
      isVideo: false,
      name,
      size: bytes.length,
      contentType,
      readBytes: () => dataItemBytes(app, pick),
    });
  }
  if (items.length === 0) return;
  const preview = items.length === 1 ? admitPicture(await items[0]?.readBytes(), "message") : undefined;
  const caption = await gates.captionSheet({ count: items.length, media: true, preview });
  if (caption !== undefined) await sendTogether(gates.visit, items, caption);
}

/** The size that its sender named is checked first, since an item in parts may be too large to be read at all. */
async function bytesThatFit(gates: Gates, pick: DataPick): Promise<Uint8Array | undefined> {
  if (gates.tooLargeLen(pick.message.mediaSize ?? 0)) return undefined;
  const bytes = await dataItemBytes(gates.visit.app, pick);
  return bytes && !gates.tooLargeLen(bytes.length) ? bytes : undefined;
}

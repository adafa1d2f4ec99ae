import { isVideoFile, jpegName } from "#features/media/composing/file-types.ts";
import type { Transferred } from "#features/media/composing/transferred.ts";
import type { MediaBatchItem } from "#features/media/sending/albums.ts";
import { briefly, orTell } from "#features/media/sending/or-tell.ts";
import type { ChosenFile } from "#platform/platform.ts";
import { isFocus } from "#records/conversation.ts";
import { isHeic } from "#records/media/heic.ts";
import { admitPicture, largestPhoto, type Picture } from "#records/media/picture.ts";
import { readPictureHeader } from "#records/media/picture-header.ts";
import { pictureFrom } from "#ui/choose-picture.ts";
import type { Visit } from "../../visit.ts";
import { attachPickedVideo } from "./captured.ts";
import { isDocument, sendAsTheyAre } from "./device-files.ts";
import type { Gates } from "./gates.ts";

/** Bytes: ten photos at full quality. Those that find no room are scaled for their check, and again to be sent. */
const mostKept = 50_000_000;

type PhotoItem = Extract<MediaBatchItem, { isVideo: false }>;

interface Photo {
  readonly file: ChosenFile;
  readonly isGif: boolean;
}

/** For the scaled photos of one choice. */
interface Room {
  left: number;
}

export function attachFromDevice(gates: Gates): Promise<void> {
  const { desk } = gates.visit.app.program.platform;
  // The chooser allows anything else too.
  return orTell(gates.visit, "attach_media", "Could not attach media", async () =>
    sendMedia(gates, await desk.chooseFiles({ kinds: ["image/*", "video/*"], several: true })),
  );
}

export async function sendDropped(gates: Gates, { files, folders }: Transferred): Promise<void> {
  const { visit } = gates;
  if (isFocus(visit.conversation.contact)) return;
  if (folders > 0) visit.snack("Folders cannot be sent — drop the files inside them", briefly);
  await orTell(visit, "drop_files", "Could not attach files", () => sendMedia(gates, files));
}

/** Videos go one by one, and photos scaled, as an album. Anything else goes as a file. */
async function sendMedia(gates: Gates, files: readonly ChosenFile[]): Promise<void> {
  const photos: Photo[] = [];
  const others: ChosenFile[] = [];
  for (const file of files) {
    if (!gates.goesOn()) return;
    if (isVideoFile(file)) await attachPickedVideo(gates, file);
    else {
      const photo = await photoIn(file);
      if (photo) photos.push(photo);
      else others.push(file);
    }
  }
  // Before the photos, which use up view-once: so the user is warned that it doesn't hold for these.
  try {
    await sendAsTheyAre(gates, others);
  } finally {
    // The photos go also when one of the files can't be read, as after its drive has gone.
    await sendPhotos(gates, photos);
  }
}

async function sendPhotos(gates: Gates, photos: readonly Photo[]): Promise<void> {
  const { visit } = gates;
  const [first] = photos;
  if (!first) return;
  const preview = photos.length === 1 ? await pictureIn(visit, first.file) : undefined;
  const room: Room = { left: mostKept };
  const chosen = photos.map((photo) => batchItemOf(visit, photo, room, preview));
  const writing = new AbortController();
  void getReady(visit, chosen, room, writing.signal);
  const caption = await gates.captionSheet({ count: photos.length, media: true, preview, isScaled: true });
  writing.abort();
  if (caption === undefined) return;
  const items = chosen.filter(({ size }) => !gates.tooLargeLen(size));
  if (items.length > 0) await sendTogether(visit, items, caption);
}

/** Sends photos as an album, with all options that are set for the next message. */
export async function sendTogether(
  { app, conversation, draft, list }: Visit,
  items: readonly MediaBatchItem[],
  caption: string,
): Promise<void> {
  await draft.sendWith(caption, (went) =>
    draft.oneShot.spendOnMedia(async (options) => {
      list.scrollToBottom();
      const { sent, takenBack } = await app.media.albums.sendMediaBatch(conversation, items, caption, {
        ...options,
        perms: "armed",
      });
      went(sent[0]);
      return sent.length + takenBack.length === items.length;
    }),
  );
}

/** While the user writes the caption. What isn't a message soon after Send would be lost with a reload. */
async function getReady(
  { app }: Visit,
  items: readonly PhotoItem[],
  room: Readonly<Room>,
  writing: AbortSignal,
): Promise<void> {
  for (const { readBytes } of items) {
    if (writing.aborted || room.left <= 0) return;
    // If the photo can't be read, the user is told once it is sent.
    await app.safety.sendCheck.judgeAhead(await readBytes().catch(() => undefined));
  }
}

/** A photo of several is read and scaled when its turn has come. A GIF stays as it is, or it would no longer move. */
function batchItemOf(
  visit: Visit,
  { file, isGif }: Photo,
  room: Room,
  known: Picture | undefined,
): PhotoItem {
  const read = async () => known ?? (await pictureIn(visit, file));
  const { app } = visit;
  const { name, size } = file;
  if (isGif) return { isVideo: false, name, size, contentType: "image/gif", readBytes: read };
  const how = { ...app.media.limits.photoPickerLimits, type: "image/jpeg" } as const;
  const scale = async () => {
    const picture = await read();
    if (!picture) return undefined;
    const { bytes } = await app.program.platform.pictures.scaled(picture, how);
    room.left -= bytes.length;
    return bytes;
  };
  let scaled: ReturnType<typeof scale> | undefined;
  return {
    isVideo: false,
    name: jpegName(name),
    // Known only once it is scaled, and checked then.
    size: 0,
    contentType: how.type,
    readBytes() {
      if (!scaled && room.left <= 0) return scale();
      scaled ??= scale();
      return scaled;
    },
  };
}

/** Looks whether a file is a photo. To decode a HEIC one takes a while, and has time until its turn comes. */
async function photoIn(file: ChosenFile): Promise<Photo | undefined> {
  // A file that can't be read fails when it is sent, and the user is told.
  if (await isDocument(file).catch(() => true)) return undefined;
  const bytes = await bytesOf(file);
  const picture = admitPicture(bytes, "chosen");
  if (!picture && !(bytes && isHeic(bytes))) return undefined;
  return { file, isGif: picture !== undefined && readPictureHeader(picture)?.type === "image/gif" };
}

async function pictureIn({ app }: Visit, file: ChosenFile): Promise<Picture | undefined> {
  const bytes = await bytesOf(file);
  return bytes && pictureFrom(app.program.platform, bytes);
}

async function bytesOf(file: ChosenFile): Promise<Uint8Array | undefined> {
  return file.size > largestPhoto ? undefined : file.read().catch(() => undefined);
}

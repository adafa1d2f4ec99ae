import { isMediaV2 } from "#crypto/media/media-key.ts";
import type { Message } from "#records/message.ts";
import type { StorageFolder } from "#storage/velmura-storage.ts";

/** A name has 255 bytes on disk, and a poster adds to that of its video. */
const longestStem = 200;

/** With its dot and in lower case; empty where a name has none that is worth keeping. */
export function extOf(name = ""): string {
  return /.(\.[^./]{1,9})$/s.exec(name)?.[1]?.toLowerCase() ?? "";
}

export function folderOf({ mediaKind }: Pick<Message, "mediaKind">): StorageFolder {
  return mediaKind === "file" ? "files" : "media";
}

/**
 * What a download is called once it is whole, and while it grows. The sender chooses the blob id, and may know that of
 * another message. So the names begin with the message's id, which is given here: no message can name another's file.
 */
export function downloadNamesOf(message: Message): { whole: string; part: string } | undefined {
  const { blobId, id, mediaKey, mediaKind, mediaName } = message;
  if (!blobId) return undefined;
  const inParts = isMediaV2(mediaKey);
  const stem = `${id}_${inParts ? blobId.split(".")[0] : blobId}`.slice(0, longestStem);
  const ext = mediaKind === "file" ? extOf(mediaName) : mediaKind === "voice" && !inParts ? ".m4a" : "";
  return { whole: `${stem}${ext}.enc`, part: `${stem}.enc.part` };
}

/*
 * Reads width, height and length out of the media file and returns them as finished rows.
 * `canBeMeasured` has to be asked first, because `measuredRows` treats whatever isn't an image as
 * a video. Something unreadable gives no rows rather than an error, unless reading or measuring
 * itself throws.
 */
import type { AppState } from "#core/hall.ts";
import { readPictureHeader } from "#records/media/picture-header.ts";
import type { Message } from "#records/message.ts";
import { type InfoRow, infoDuration } from "./info-rows.ts";

export function canBeMeasured({ media }: AppState, message: Message): boolean {
  const { mediaKind, viewOnce } = message;
  return !viewOnce && media.files.isLocal(message) && (mediaKind === "image" || mediaKind === "video");
}

/** What only the file itself tells. A video is read as a player reads it, without a plain copy. */
export async function measuredRows(app: AppState, message: Message, signal: AbortSignal): Promise<InfoRow[]> {
  const { files, stream } = app.media;
  const { lang, platform } = app.program;
  if (message.mediaKind === "image") {
    const bytes = await files.mediaBytes(message);
    const header = bytes && readPictureHeader(bytes);
    return header ? [[lang.tx("Dimensions"), `${header.width} × ${header.height} px`]] : [];
  }
  const address = await stream.mediaPlayable(message);
  if (!address) return [];
  // The address is given back in `finally`, so a failed or aborted measurement releases it too.
  try {
    const { durationMs, height, width } = await platform.videos.measure(address, signal);
    const rows: InfoRow[] = [];
    // A length that rounds to 0 ms, or a missing width or height, counts as unknown and gets no
    // row.
    if (Math.round(durationMs) > 0) rows.push([lang.tx("Duration"), infoDuration(durationMs)]);
    if (width > 0 && height > 0) rows.push([lang.tx("Resolution"), `${width} × ${height}`]);
    return rows;
  } finally {
    await stream.releasePlayable(address);
  }
}

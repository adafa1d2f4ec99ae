import type { Platform } from "#platform/platform.ts";
import { isHeic } from "#records/media/heic.ts";
import type { Picture } from "#records/media/picture.ts";
import { withoutMetadata } from "#records/media/picture-metadata.ts";
import { pictureFrom } from "#ui/choose-picture.ts";
import { isPictureFile, jpegName } from "./file-types.ts";

/** A file that was read, to be sent unscaled. */
export interface FileItem {
  readonly name: string;
  readonly bytes: Uint8Array;
  /** The file's bytes as a picture, when it goes as one. What the other side couldn't show goes as a file. */
  readonly picture: Picture | undefined;
}

export async function itemOf(
  platform: Pick<Platform, "pictures">,
  { name, type = "" }: { name: string; type?: string },
  bytes: Uint8Array,
): Promise<FileItem> {
  if (!isPictureFile(name, type, bytes)) return { name, bytes, picture: undefined };
  const picture = await pictureFrom(platform, bytes);
  // A photo with too many pixels to be shown still mustn't tell where it was taken.
  if (!picture) return { name, bytes: withoutMetadata(bytes) ?? bytes, picture };
  return { name: isHeic(bytes) ? jpegName(name) : name, bytes: picture, picture };
}

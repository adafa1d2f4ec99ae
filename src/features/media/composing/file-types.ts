const contentTypes = new Map([
  ["pdf", "application/pdf"],
  ["doc", "application/msword"],
  ["docx", "application/msword"],
  ["xls", "application/vnd.ms-excel"],
  ["xlsx", "application/vnd.ms-excel"],
  ["ppt", "application/vnd.ms-powerpoint"],
  ["pptx", "application/vnd.ms-powerpoint"],
  ["txt", "text/plain"],
  ["csv", "text/csv"],
  ["json", "application/json"],
  ["zip", "application/zip"],
  ["mp3", "audio/mpeg"],
  ["mp4", "video/mp4"],
  ["png", "image/png"],
  ["jpg", "image/jpeg"],
  ["jpeg", "image/jpeg"],
]);

/** The ending of a file's name, without its dot and as it is written. A hidden file such as ".profile" has none. */
export function extOf(name: string): string | undefined {
  return /.\.([^.]+)$/s.exec(name)?.[1];
}

export function contentTypeForExt(extension = ""): string {
  return contentTypes.get(extension.toLowerCase()) ?? "application/octet-stream";
}

/** The type that the system reports, or that of its name. Players try whatever is called an MP4. */
export function videoTypeOf({ name, type }: { name: string; type: string }): string {
  return [type, contentTypeForExt(extOf(name))].find((one) => one.startsWith("video/")) ?? "video/mp4";
}

export function isGifFile(name: string, contentType?: string, bytes?: Uint8Array): boolean {
  const beginsSo = bytes && bytes.length >= 4 && String.fromCharCode(...bytes.subarray(0, 3)) === "GIF";
  return contentType === "image/gif" || /\.gif$/i.test(name) || beginsSo === true;
}

export function isStillImageFile(name: string): boolean {
  return /\.(jpe?g|png|webp|hei[cf]|bmp)$/i.test(name);
}

/** Whether a file is a picture, by what the system and its name say of it. Only its bytes tell whether it can be shown. */
export function isPictureFile(name: string, contentType: string, bytes: Uint8Array): boolean {
  return contentType.startsWith("image/") || isStillImageFile(name) || isGifFile(name, contentType, bytes);
}

/** What a picture is called once it is a JPEG. */
export function jpegName(name: string): string {
  return /\.jpe?g$/i.test(name) ? name : `${name.replace(/\.(png|webp|bmp|hei[cf])$/i, "")}.jpg`;
}

/** Whether a file is a video. An empty one isn't, whatever it is called: the other side would get a player that never plays. */
export function isVideoFile({
  name,
  size,
  type = "",
}: {
  name: string;
  size: number;
  type?: string;
}): boolean {
  return size > 0 && (type.startsWith("video/") || /\.(mp4|mov|m4v|3gp|mkv|webm|avi)$/i.test(name));
}

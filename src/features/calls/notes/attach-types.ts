/**
 * Finds the content type to send a file under from the extension of its name, by turning this
 * table of types around into a map from extension to type.
 */
const types: Readonly<Record<string, string>> = {
  "image/jpeg": "jpg jpeg",
  "image/png": "png",
  "image/webp": "webp",
  "image/heic": "heic heif",
  "image/gif": "gif",
  "video/mp4": "mp4 m4v",
  "video/quicktime": "mov",
  "video/webm": "webm",
  "video/x-matroska": "mkv",
  "video/3gpp": "3gp",
  "video/x-msvideo": "avi",
  "audio/mp4": "m4a",
  "audio/mpeg": "mp3",
  "audio/aac": "aac",
  "audio/wav": "wav",
  "audio/ogg": "ogg opus",
  "application/pdf": "pdf",
  "application/msword": "doc docx",
  "application/vnd.ms-excel": "xls xlsx",
  "application/vnd.ms-powerpoint": "ppt pptx",
  "text/plain": "txt",
  "text/csv": "csv",
  "application/json": "json",
  "application/zip": "zip",
};

const byExtension = new Map(
  Object.entries(types).flatMap(([type, extensions]) => extensions.split(" ").map((one) => [one, type])),
);

/** By the name alone. A hidden file such as ".json" has no extension. */
export function callAttachContentType(name: string): string {
  // Takes what follows the last dot, in lower case: "REPORT.PDF" gives "pdf", "archive.tar.gz"
  // gives "gz", which isn't listed and falls back to the general type. At least one character must
  // stand before the dot and one after it, so "notes." has no extension either.
  const extension = /.\.([^.]+)$/s.exec(name.toLowerCase())?.[1];
  return byExtension.get(extension ?? "") ?? "application/octet-stream";
}

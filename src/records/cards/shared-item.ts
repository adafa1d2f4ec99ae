import { asInteger, asObject, asText } from "#core/json.ts";

/** A text or a file that was dropped or pasted, or handed over by another program, while it waits to be sent. */
export interface SharedItem {
  readonly id: string;
  /** Names what came together, and is the same for all of that. */
  readonly batch: string;
  readonly text?: string | undefined;
  /** The name of its sealed file in the folder "shared", and the key to that. */
  readonly file?: string | undefined;
  readonly key?: string | undefined;
  readonly mime: string;
  readonly name: string;
  readonly size: number;
  readonly caption?: string | undefined;
  /** The user has dropped or pasted it here, and still has it where it was. */
  readonly dropped?: boolean | undefined;
}

export function readSharedItem(json: unknown): SharedItem | undefined {
  const { id, batch, text, file, key, mime, name, size, caption, dropped } = asObject(json) ?? {};
  if (typeof id !== "string" || !id) return undefined;
  return {
    id,
    batch: asText(batch) ?? "",
    text: asText(text),
    file: asText(file),
    key: asText(key),
    mime: asText(mime) ?? "application/octet-stream",
    name: asText(name) ?? "shared",
    size: asInteger(size) ?? 0,
    caption: asText(caption),
    dropped: dropped === true,
  };
}

export function sharedKindOf({ file, mime, text }: SharedItem): "photo" | "video" | "file" | "message" {
  if (!file) return text === undefined ? "file" : "message";
  if (mime.startsWith("image/")) return "photo";
  return mime.startsWith("video/") ? "video" : "file";
}

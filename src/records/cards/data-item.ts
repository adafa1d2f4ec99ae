import { canForward, type MediaKind, type Message } from "../message.ts";

/** What the Data tab needs to count, search and group a message. It is small, since there is one for every file. */
export interface DataItem {
  /** Names its message among those of all chats. */
  readonly key: string;
  readonly chat: string;
  readonly id: string;
  readonly ts: number;
  readonly mine: boolean;
  readonly kind: Extract<MediaKind, "image" | "video" | "file" | "voice"> | "link";
  readonly forwardable: boolean;
  /** It lies in a notebook, and shows a message of another chat. */
  readonly isReference: boolean;
  /** In lower case, like `title`. */
  readonly text: string;
  /** The name of its file, or the title of its link's preview. */
  readonly title: string;
}

export function dataKey(chat: string, id: string): string {
  return `${chat}/${id}`;
}

/** Older versions sent stickers as pictures. */
export function isStickerPicture({ contentType = "", mediaName = "" }: Message): boolean {
  return contentType.toLowerCase() === "image/webp" && mediaName.toLowerCase() === "sticker.webp";
}

/** Nothing for a message without a file that may be browsed. */
export function fileItemOf(chat: string, message: Message): DataItem | undefined {
  const { mediaKind: kind, mediaName, mediaPath } = message;
  const isListed = kind === "image" || kind === "video" || kind === "file" || kind === "voice";
  if (!isListed || !mediaPath || isStickerPicture(message)) return undefined;
  return itemOf(chat, message, kind, mediaName);
}

/** For any text that may be browsed. Whether it really holds a link is for `Links` to say. */
export function linkItemOf(chat: string, message: Message): DataItem | undefined {
  if (message.system || !/https?:\/\/|www\./i.test(message.text)) return undefined;
  return itemOf(chat, message, "link", message.linkPreview?.title);
}

function itemOf(chat: string, message: Message, kind: DataItem["kind"], title = ""): DataItem | undefined {
  const { deleted, id, mine, refWire, text, ts, viewOnce } = message;
  if (deleted || viewOnce) return undefined;
  return {
    key: dataKey(chat, id),
    chat,
    id,
    ts,
    mine,
    kind,
    forwardable: canForward(message),
    isReference: refWire !== undefined,
    text: text.toLowerCase(),
    title: title.toLowerCase(),
  };
}

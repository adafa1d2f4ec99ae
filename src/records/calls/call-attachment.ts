import { asInteger, asObjects, asText } from "#core/json.ts";
import { type MediaKind, mediaKinds } from "../message.ts";

/** A picture, video, voice note or file that was sent while a call ran. It leads to its message. */
export interface CallAttachment {
  /** The message's id. */
  readonly id: string;
  readonly wire?: string | undefined;
  readonly convo: string;
  /** What it was called. It goes with the message, and one that may be seen only once has none. */
  readonly name?: string | undefined;
  readonly kind: MediaKind;
  readonly mine: boolean;
  readonly ts: number;
}

export function callAttachmentsFromJson(json: unknown): readonly CallAttachment[] | undefined {
  if (!Array.isArray(json)) return undefined;
  return asObjects(json).map((record) => ({
    id: asText(record.id) ?? "",
    wire: asText(record.wire),
    convo: asText(record.convo) ?? "",
    name: asText(record.name),
    kind: mediaKinds[asInteger(record.mk) ?? mediaKinds.indexOf("image")] ?? "file",
    mine: record.mine === true,
    ts: asInteger(record.ts) ?? 0,
  }));
}

export function callAttachmentsToJson(attachments: readonly CallAttachment[]): unknown {
  return attachments.map(({ kind, ...record }) => ({ ...record, mk: mediaKinds.indexOf(kind) }));
}

import { asInteger, asObject, asText } from "#core/json.ts";
import type { V4Form } from "../form-limits.ts";
import type { ChangingRecord } from "./changing-record.ts";

/** A file that only those who can read its post can open. */
export interface SealedFile {
  /** Given by the service. Any member may write another one here, so it never names a file on this device. */
  readonly id: string;
  /** Its key. */
  readonly k: string;
  readonly kind: "image" | "video" | "voice";
  /** How long a clip or voice note is. */
  readonly ms: number | undefined;
}

/** A post or reply of a community. */
export interface CommunityPost extends ChangingRecord {
  readonly community: string;
  readonly id: string;
  /** The mark of whoever wrote it. */
  readonly pn: string;
  /** The post that it replies to. */
  readonly parent: string | undefined;
  /** Under which of the community's keys it is sealed. */
  readonly epoch: number;
  readonly created: number;
  readonly form: V4Form;
  readonly amp: number;
  readonly reverbs: number;
  readonly hype: number;
  readonly resounds: number;
  readonly removed: boolean;
  /** Known to this run alone. */
  readonly liked: boolean;
  /** Nothing while it is sealed under a key that isn't here. */
  readonly text: string | undefined;
  readonly title: string | undefined;
  /** The @handle that it was posted as, once that is proven. */
  readonly asHandle: string | undefined;
  /** The key of that @handle, and the id of its profile. */
  readonly asKey: string | undefined;
  readonly asProfile: string | undefined;
  readonly media: readonly SealedFile[];
  /** Its author wants no screenshots, or nothing saved. */
  readonly ns: boolean;
  readonly nsv: boolean;
  /** What was sealed, and the key of the author's commitment to it, by which a report can prove the words. */
  readonly plain: Uint8Array | undefined;
  readonly fk: string | undefined;
}

const kinds = ["image", "video", "voice"] as const;

export const SealedFile = {
  /** Nothing for whatever isn't one. */
  fromJson(value: unknown): SealedFile | undefined {
    const json = asObject(value);
    const id = asText(json?.id);
    const k = asText(json?.k);
    if (id === undefined || k === undefined) return undefined;
    const kind = kinds.find((one) => one === json?.kind) ?? "image";
    return { id, k, kind, ms: asInteger(json?.ms) };
  },

  toJson: ({ id, k, kind, ms }: SealedFile) => ({ id, k, kind, ...(ms !== undefined && { ms }) }),
};

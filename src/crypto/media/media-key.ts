import { asText } from "#core/json.ts";
import { orNone } from "#core/or-none.ts";
import { b64u, fromBase64, toBase64, unb64u } from "../primitives/encoding.ts";

/** How much of the plain file each chunk holds; the last one holds the rest. */
export const mediaChunkSize = 1_048_576;
/** How much longer each chunk gets when it is sealed. */
export const mediaTagSize = 16;

/** What opens a file that was sealed in chunks, and what its sealed bytes must add up to. */
export interface MediaV2Key {
  key: Uint8Array;
  np: Uint8Array;
  n: number;
  size: number;
  root: Uint8Array;
}

/** Whether a message's key text is that of a file in chunks; any other opens a file in one piece. */
export function isMediaV2(text: string | undefined): boolean {
  return text?.startsWith("v2:") ?? false;
}

export function encodeMediaKey({ key, np, n, size, root }: MediaV2Key): string {
  return `v2:${b64u(key)}:${b64u(np)}:${n}:${size}:${b64u(root)}`;
}

/** Nothing for whatever isn't the text of such a key. */
export function decodeMediaKey(text: string): MediaV2Key | undefined {
  const fields = /^v2:([^:]*):([^:]*):(\d+):(\d+):([^:]*)$/.exec(text);
  if (!fields) return undefined;
  const [, key = "", np = "", n, size, root = ""] = fields;
  return orNone(() =>
    sound({ key: unb64u(key), np: unb64u(np), n: Number(n), size: Number(size), root: unb64u(root) }),
  );
}

/** The key as members of a message's body. Only `key` is in the standard alphabet. */
export function mediaKeyToWire({ key, np, n, size, root }: MediaV2Key) {
  return { v: 2, key: toBase64(key), np: b64u(np), n, size, root: b64u(root) };
}

export function mediaKeyFromWire(wire: Record<string, unknown>): MediaV2Key | undefined {
  const { v, key, np, n, size, root } = wire;
  if (v !== 2 || typeof n !== "number" || typeof size !== "number") return undefined;
  return orNone(() =>
    sound({
      key: fromBase64(key as string),
      np: unb64u(np as string),
      n: Math.trunc(n),
      size: Math.trunc(size),
      root: unb64u(root as string),
    }),
  );
}

/** The key text that is kept with a message whose body described its media like this. */
export function rowKeyOfDescriptor(media: Record<string, unknown>): string | undefined {
  const key = mediaKeyFromWire(media);
  return key ? encodeMediaKey(key) : asText(media.key);
}

export function mediaChunksOf(size: number): number {
  return Math.ceil(size / mediaChunkSize);
}

function sound(found: MediaV2Key): MediaV2Key | undefined {
  const { key, np, n, size, root } = found;
  const whole = Number.isSafeInteger(size) && size >= 1 && n === mediaChunksOf(size);
  return whole && key.length === 32 && np.length === 8 && root.length === 32 ? found : undefined;
}

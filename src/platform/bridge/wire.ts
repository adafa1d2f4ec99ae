import { Packr } from "msgpackr";
import type { Build } from "../../build.ts";
import type { Frame } from "./link.ts";
import type { Kind } from "./surface.ts";

// Records would be quicker to read, but a page may not make code from text.
const packr = new Packr({ useRecords: false });

export const bridgeProtocol = "velmura";

/** Closes the socket of a page when another window has taken over. */
export const takenOver = 4001;

/** What a page needs to know before it can make its first call. */
export interface Admission {
  key: string;
  build: Build;
  facts: Partial<Record<Kind, Record<string, unknown>>>;
}

export function pack(frame: Frame): Uint8Array<ArrayBuffer> {
  return new Uint8Array(packr.pack(frame));
}

export function unpack(bytes: Uint8Array): Frame {
  return packr.unpack(bytes);
}

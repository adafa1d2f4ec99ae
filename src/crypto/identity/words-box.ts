import { gcmsiv } from "@noble/ciphers/aes.js";
import { orNone } from "#core/or-none.ts";
import { b64u, fromUtf8, unb64u, utf8 } from "../primitives/encoding.ts";
import type { VelmuraIdentity } from "./identity.ts";

const label = "velmura/words-box/v1";
/** One nonce serves for all texts, which this cipher allows. */
const nonce = new Uint8Array(12);

/**
 * Seals texts for those of the account's devices that have its words: no other can open one, or make one up. The same text gives the same
 * box, so two devices can tell whether they agree.
 */
export const wordsBox = {
  /** Nothing on a device without the words. */
  seal(identity: VelmuraIdentity, text: string): string | undefined {
    return identity.isHolder ? b64u(gcmsiv(identity.key(label), nonce).encrypt(utf8(text))) : undefined;
  },

  open(identity: VelmuraIdentity, box: string): string | undefined {
    if (!identity.isHolder) return undefined;
    return orNone(() => fromUtf8(gcmsiv(identity.key(label), nonce).decrypt(unb64u(box))));
  },
};

import { asObject, asText, readJsonObject } from "#core/json.ts";
import { orNone } from "#core/or-none.ts";
import { b64u, fromUtf8, unb64u, utf8 } from "#crypto/primitives/encoding.ts";
import { type KeyPair, shaHex } from "#crypto/primitives/primitives.ts";
import { EchoPublicCrypto } from "#crypto/zidure/public-statements.ts";
import { voiceSeal } from "#crypto/zidure/voice-seal.ts";
import { cleanNote, noteFits } from "./asking/note-rules.ts";
import type { VoiceRequest } from "./voice-request.ts";

export const longestBlob = 2048;
export const longestInvite = 128;

const handleForm = /^[a-z0-9_]{3,24}$/;
const idForm = /^[A-Za-z0-9_-]{1,64}$/;

interface Draft {
  /** The id of the profile that is asked. It is signed too, so that nobody can pass the request on to another. */
  readonly to: string;
  readonly note: string;
  readonly invite: string;
  /** Whoever asks has an @handle, or else a mark in this echo. */
  readonly from: { readonly handle: string } | { readonly echo: string };
  readonly pair: KeyPair;
}

/** What a request says, sealed for the owner of the profile alone. */
export const VoiceRequestCodec = { encode, sigMessage, seal, decode };

function encode({ from, invite, note, pair, to }: Draft): Uint8Array {
  const who =
    "handle" in from
      ? { kind: "voice", pub: EchoPublicCrypto.pubB64(pair), handle: from.handle, echo: null }
      : { kind: "mark", pub: EchoPublicCrypto.pubB64(pair), handle: null, echo: from.echo };
  const sig = EchoPublicCrypto.sign(pair, sigMessage(to, note, invite));
  return utf8(JSON.stringify({ v: 1, from: who, note, invite, sig }));
}

function sigMessage(to: string, note: string, invite: string): string {
  return ["velmura-voice-req-v1", to, shaHex(note), shaHex(invite)].join("|");
}

/** Nothing when it can't be sealed, or would be too long. */
function seal(box: string, to: string, payload: Uint8Array): Uint8Array | undefined {
  const key = orNone(() => unb64u(box));
  const blob = key && voiceSeal.seal(key, to, payload);
  return blob && blob.length <= longestBlob ? blob : undefined;
}

/** Nothing for whatever wasn't signed as a whole by the key that it names. */
function decode(to: string, opened: Uint8Array, at: number, id: string): VoiceRequest | undefined {
  const json = orNone(() => readJsonObject(fromUtf8(opened)));
  const from = asObject(json?.from);
  const [note, invite, sig, pub] = [json?.note, json?.invite, json?.sig, from?.pub].map(asText);
  if (json?.v !== 1 || !from || note === undefined || !invite || !sig || !pub) return undefined;
  // A key that could be written in two ways could be blocked in one of them only.
  const key = orNone(() => unb64u(pub));
  if (key?.length !== 32 || b64u(key) !== pub || orNone(() => unb64u(sig))?.length !== 64) return undefined;
  const who = senderOf(from);
  if (!who || note !== cleanNote(note) || !noteFits(note)) return undefined;
  if (utf8(invite).length > longestInvite) return undefined;
  if (!EchoPublicCrypto.signedBy(pub, sig, sigMessage(to, note, invite))) return undefined;
  return { id, at, ...who, pub, note, invite, voice: undefined, echoHandle: undefined };
}

function senderOf(
  from: Readonly<Record<string, unknown>>,
): Pick<VoiceRequest, "kind" | "handle" | "echo"> | undefined {
  const handle = asText(from.handle);
  const echo = asText(from.echo);
  if (from.kind === "voice" && handle !== undefined && handleForm.test(handle))
    return { kind: "voice", handle, echo: undefined };
  const isMark = from.kind === "mark" && (from.handle ?? null) === null;
  return isMark && echo !== undefined && idForm.test(echo)
    ? { kind: "mark", handle: undefined, echo }
    : undefined;
}

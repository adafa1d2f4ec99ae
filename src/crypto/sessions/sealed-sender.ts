/*
 * Encrypts a sender's name together with the envelope, to the recipient's X25519 and ML-KEM-1024
 * keys and under the recipient's name. `seal` and `sealDevice` check their input and hand over to
 * `sealFor`, which checks nothing itself; `open` and `openDevice` sort by prefix and hand over to
 * `openFor`, which repeats the steps of `sealFor` from the other side. Both have to build the
 * binding, the shared secret and the key from the same parts in the same order, or nothing opens.
 * No state is kept between calls.
 */
import { JsonObject } from "#core/json-object.ts";
import { aesBox } from "../primitives/aes-box.ts";
import { ByteReader, varint } from "../primitives/byte-reader.ts";
import { fromBase64, fromUtf8, toBase64, utf8 } from "../primitives/encoding.ts";
import { mlKem1024 } from "../primitives/post-quantum.ts";
import { concatBytes, hkdf, type KeyPair, x25519Pair, x25519Shared } from "../primitives/primitives.ts";
import { wirePack } from "./wire-pack.ts";

/**
 * The prefix picks the body's form and, through its label, goes into the key: a text whose `ss2.`
 * is changed to `ss1.` no longer opens.
 */
const labels = {
  "ss1.": "velmura/sealed/v1",
  "ss2.": "velmura/sealed/v2",
  "ss3.": "velmura/sealed/v3",
} as const;
const prefixLength = 4;
const packedBody = 2;
const { ekBytes, ctBytes } = mlKem1024.params;
const keySize = 32;
const nonceSize = 12;
const tagSize = 16;
/**
 * 32 + 1,568 + 12 + 16 = 1,628 bytes: what an envelope takes before its body has a single byte.
 */
const overhead = keySize + ctBytes + nonceSize + tagSize;

type Prefix = keyof typeof labels;

/** Who wrote an envelope, as the sealer says, and the envelope itself. */
export interface SealedContent {
  readonly from: string;
  readonly inner: string;
}

/** X25519 and ML-KEM-1024: of an account or of one device. */
export interface SealingKeys {
  readonly identity: Uint8Array;
  readonly kem: Uint8Array;
}

interface OpeningKeys {
  readonly identity: KeyPair;
  readonly kemSecret: Uint8Array;
}

/** Hides from the relay who sent an envelope: only its recipient can tell. */
export const sealedSender = { seal, sealDevice, open, openDevice, isSealed, isDeviceSealed, stripPv };

/** For an account. A packed body is smaller; not every recipient reads it. */
function seal(
  content: SealedContent,
  keys: SealingKeys,
  to: string,
  { packed }: { packed: boolean },
): string {
  if (keys.identity.length !== keySize) throw new Error("identity key");
  if (keys.kem.length !== ekBytes) throw new Error("pq ek");
  return sealFor(packed ? "ss2." : "ss1.", content, keys, to);
}

function sealDevice(content: SealedContent, keys: SealingKeys, to: string, deviceId: string): string {
  if (keys.identity.length !== keySize) throw new Error("device key");
  if (keys.kem.length !== ekBytes) throw new Error("device pq key");
  // `|` parts account from device in the bound name, so neither may contain it: otherwise two
  // different pairs could give one name.
  if (!deviceId || deviceId.includes("|") || to.includes("|")) throw new Error("device id");
  return sealFor("ss3.", content, keys, `${to}|${deviceId}`);
}

/** Undefined for anything that doesn't open. The reason is dropped on purpose, so that it can't leak. */
function open(text: string, keys: OpeningKeys, accountId: string): SealedContent | undefined {
  // `openFor` takes any known prefix, so without this check an account id such as `reader|phone`
  // would match a device's binding.
  return isDeviceSealed(text) ? undefined : openFor(text, keys, accountId);
}

function openDevice(
  text: string,
  keys: OpeningKeys,
  accountId: string,
  deviceId: string,
): SealedContent | undefined {
  return isDeviceSealed(text) ? openFor(text, keys, `${accountId}|${deviceId}`) : undefined;
}

function isSealed(text: string): boolean {
  return prefixOf(text) !== undefined;
}

function isDeviceSealed(text: string): boolean {
  return prefixOf(text) === "ss3.";
}

/** The sealed text without the preview that may follow. */
function stripPv(text: string): string {
  const end = text.indexOf("~");
  return end < 0 ? text : text.slice(0, end);
}

function prefixOf(text: string): Prefix | undefined {
  const prefix = text.slice(0, prefixLength);
  return Object.hasOwn(labels, prefix) ? (prefix as Prefix) : undefined;
}

/**
 * Whoever opens the text needs both secrets, as the key comes from the X25519 one followed by the
 * ML-KEM one. Behind the prefix, the base64 holds the ephemeral key (32 bytes), the ciphertext
 * (1,568) and the box, in that order.
 */
function sealFor(prefix: Prefix, content: SealedContent, keys: SealingKeys, to: string): string {
  const ephemeral = x25519Pair();
  const { ct, ss } = mlKem1024.encaps(keys.kem);
  const shared = concatBytes(x25519Shared(ephemeral.secret, keys.identity), ss);
  // Goes into the key and into the box as well, so a text sealed for `reader` fails for `Reader`.
  const binding = utf8(labels[prefix] + to);
  const key = hkdf(shared, concatBytes(binding, ephemeral.pub, ct));
  const body = prefix === "ss1." ? jsonBody(content) : packBody(content);
  return prefix + toBase64(concatBytes(ephemeral.pub, ct, aesBox.seal(key, body, binding)));
}

function openFor(text: string, keys: OpeningKeys, to: string): SealedContent | undefined {
  const prefix = prefixOf(text);
  if (!prefix) return undefined;
  try {
    const sealed = fromBase64(stripPv(text).slice(prefixLength));
    if (sealed.length < overhead) return undefined;
    const reader = new ByteReader(sealed);
    const ephemeral = reader.take(keySize);
    const ct = reader.take(ctBytes);
    // A wrong ML-KEM key raises no error here, it only gives an unrelated secret: the failure
    // comes when the box is opened.
    const shared = concatBytes(
      x25519Shared(keys.identity.secret, ephemeral),
      mlKem1024.decaps(ct, keys.kemSecret),
    );
    const binding = utf8(labels[prefix] + to);
    const key = hkdf(shared, concatBytes(binding, ephemeral, ct));
    const body = aesBox.open(key, reader.take(reader.left), binding);
    const content = prefix === "ss1." ? readJsonBody(body) : unpackBody(body);
    // An envelope that decrypts but names no sender, or holds nothing, counts as unopened.
    return content.from && content.inner ? content : undefined;
  } catch {
    return undefined;
  }
}

function jsonBody({ from, inner }: SealedContent): Uint8Array {
  return utf8(JSON.stringify({ f: from, c: inner }));
}

function readJsonBody(body: Uint8Array): SealedContent {
  const json = new JsonObject(JSON.parse(fromUtf8(body)));
  return { from: json.text("f"), inner: json.text("c") };
}

function packBody({ from, inner }: SealedContent): Uint8Array {
  const sender = utf8(from);
  // The length counts bytes, not characters: `Émile` gives 2, then 6, then six bytes of UTF-8. The
  // packed envelope needs no length, as it runs to the end.
  return concatBytes(new Uint8Array([packedBody]), varint(sender.length), sender, wirePack.pack(inner));
}

function unpackBody(body: Uint8Array): SealedContent {
  const reader = new ByteReader(body);
  if (reader.byte() !== packedBody) throw new Error("body version");
  const from = fromUtf8(reader.counted(5));
  return { from, inner: wirePack.unpack(reader.take(reader.left)) };
}

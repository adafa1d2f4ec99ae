import { readJsonObject } from "#core/json.ts";
import { orNone } from "#core/or-none.ts";
import { tagFirstBox, tagToEnd, tagToFront } from "../primitives/aes-box.ts";
import { b64u, fromUtf8, unb64u, utf8 } from "../primitives/encoding.ts";
import { keyBox } from "../primitives/key-box.ts";
import { NativeAes } from "../primitives/native-aes.ts";
import { concatBytes, hmacSha256, type KeyPair, randomBytes } from "../primitives/primitives.ts";

const wrapLabel = "velmura-community-wrap-v1";
const whoLabel = "velmura-community-who-v1";
const keySize = 32;
const nonceSize = 12;
/** Ephemeral key, nonce and tag. */
const boxOverhead = 60;

type Content = Record<string, unknown>;

/** Which post of which community, and under which of its keys. */
export interface PostPlace {
  readonly community: string;
  readonly post: string;
  readonly epoch: number;
}

export interface SealedPost {
  readonly sealed64: string;
  /** Commits the author to the content, without showing it to the server. */
  readonly fc: Uint8Array;
  readonly fk: Uint8Array;
  readonly plain: Uint8Array;
}

/** Keeps a community's posts and files from everyone but its members, the server among them. */
export const communitySeal = {
  newKey,
  wrap,
  unwrap,
  sealWho,
  openWho,
  sealPost,
  openPost,
  sealFile,
  openFile,
};

function newKey(): Uint8Array {
  return randomBytes(keySize);
}

/** Hands the community's key to one member. */
function wrap(key: Uint8Array, memberPub: Uint8Array): Uint8Array {
  return keyBox.seal(key, memberPub, wrapLabel);
}

function unwrap(box: Uint8Array, pair: KeyPair): Uint8Array | undefined {
  return box.length === boxOverhead + keySize ? orNone(() => keyBox.open(box, pair, wrapLabel)) : undefined;
}

/** Tells the staff who somebody is that wants to join. */
function sealWho(who: Readonly<Content>, staffPub: Uint8Array): Uint8Array {
  return keyBox.seal(utf8(JSON.stringify(who)), staffPub, whoLabel);
}

function openWho(box: Uint8Array, pair: KeyPair): Content | undefined {
  return orNone(() => readJsonObject(fromUtf8(keyBox.open(box, pair, whoLabel))));
}

function sealPost(key: Uint8Array, place: PostPlace, content: Readonly<Content>): SealedPost {
  const fk = randomBytes(32);
  const plain = utf8(JSON.stringify({ ...content, fk: b64u(fk) }));
  const sealed64 = b64u(tagFirstBox.seal(key, plain, postAad(place)));
  return { sealed64, fc: hmacSha256(fk, plain), fk, plain };
}

/** With the commitment that the server holds, the content has to be what its author committed to. */
function openPost(
  key: Uint8Array,
  place: PostPlace,
  sealed64: string,
  fc?: string,
): { content: Content; plain: Uint8Array } | undefined {
  return orNone(() => {
    const plain = tagFirstBox.open(key, unb64u(sealed64), postAad(place));
    const content = readJsonObject(fromUtf8(plain));
    if (!content) return undefined;
    const { fk } = content;
    const kept = fc === undefined || typeof fk !== "string" || b64u(hmacSha256(unb64u(fk), plain)) === fc;
    return kept ? { content, plain } : undefined;
  });
}

/** Files may be large, so this uses WebCrypto, which doesn't block the page. */
async function sealFile(plain: Uint8Array): Promise<{ key: Uint8Array; sealed: Uint8Array }> {
  const key = randomBytes(keySize);
  const nonce = randomBytes(nonceSize);
  const aes = await NativeAes.of(key);
  return { key, sealed: tagToFront(concatBytes(nonce, await aes.seal(nonce, plain))) };
}

async function openFile(sealed: Uint8Array, key: Uint8Array): Promise<Uint8Array | undefined> {
  try {
    const box = tagToEnd(sealed);
    const aes = await NativeAes.of(key);
    return await aes.open(box.subarray(0, nonceSize), box.subarray(nonceSize));
  } catch {
    return undefined;
  }
}

function postAad({ community, post, epoch }: PostPlace): Uint8Array {
  return utf8(`velmura-community-post-v1|${community}|${post}|${epoch}`);
}

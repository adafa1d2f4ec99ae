import { asObject, asText } from "#core/json.ts";
import { toBase64, toHex, utf8 } from "../primitives/encoding.ts";
import { keyBox } from "../primitives/key-box.ts";
import { concatBytes, hmacSha256, sha256, shaHex } from "../primitives/primitives.ts";

const label = "velmura/origin/v1";
const magic = utf8("SN1");
const longest = 1024;

/** Fields that mark a body as a control or as metadata. Such bodies get no origin tag. */
const untagged = [
  "ctl",
  "op",
  "ss",
  "xf",
  "profile",
  "cbg",
  "mm",
  "face",
  "pay",
  "story",
  "poll",
  "grp_meta",
  "loc",
  "cshare",
  "react",
  "rx",
  "edit",
  "del",
];

type Body = Readonly<Record<string, unknown>>;

interface OriginMaker {
  readonly account: string;
  /** From `frank.bindKey`. */
  readonly bindKey: Uint8Array;
  readonly abuseKeyId: string;
  /** Whoever holds its secret half is the only one who can read the tag. */
  readonly escrowPub: Uint8Array;
}

/** Names the account that a piece of content first came from. It travels with the content, sealed. */
export const originTag = { make, makeForHash, binding, contentHash, echoPostHash, of, carries };

function make(body: Body, maker: OriginMaker, now: number): string {
  return makeForHash(contentHash(body), maker, now);
}

function makeForHash(hash: string, maker: OriginMaker, now: number): string {
  const time = new Date(now).toISOString().replace(/\..*/, "Z");
  const record = {
    a: maker.account,
    h: hash,
    t: time,
    b: maker.abuseKeyId,
    s: toBase64(binding(maker, hash, time)),
  };
  const sealed = keyBox.seal(utf8(JSON.stringify(record)), maker.escrowPub, "velmura-origin-v1");
  return toBase64(concatBytes(magic, sealed));
}

/** Shows the reader of a tag that the account itself made it. */
function binding(
  { account, bindKey, abuseKeyId }: Omit<OriginMaker, "escrowPub">,
  hash: string,
  time: string,
): Uint8Array {
  return hmacSha256(bindKey, utf8([label, abuseKeyId, account, hash, time].join("|")));
}

function contentHash(body: Body): string {
  const media = asObject(body.media);
  const content = media ? [media.kind, media.text, media.pd] : ["text", body.text, ""];
  return shaHex([label, ...content.map((part) => asText(part) ?? "")].join("\n"));
}

function echoPostHash(author: string, postId: string, signature: Uint8Array): string {
  return shaHex(["velmura/echo-origin/v1", author, postId, toHex(sha256(signature))].join("\n"));
}

/** The tag that a body brought along. */
function of({ og }: Body): string | undefined {
  return typeof og === "string" && og.length >= 1 && og.length <= longest ? og : undefined;
}

function carries(body: Body): boolean {
  if (typeof body.mid !== "string" || untagged.some((name) => Object.hasOwn(body, name))) return false;
  const media = asObject(body.media);
  return media ? typeof media.kind === "string" : !!asText(body.text);
}

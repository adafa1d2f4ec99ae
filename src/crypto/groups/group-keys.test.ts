/*
 * Checks group messages from sealing to opening, partly against Node's own crypto and partly
 * against the chain's own rules. A sender chain made by `newChain` seals texts, `handedOver` turns
 * what it distributes into a receiving chain, and `open` parses and opens one text against that.
 * Opening doesn't advance the receiver, so a test must call `consume` itself before it can expect
 * a message to be refused the second time.
 */
import { createDecipheriv, createHmac, createPublicKey, verify } from "node:crypto";
import { expect, test } from "vitest";
import { toBase64, utf8 } from "../primitives/encoding.ts";
import { ctag, GroupChainIn, type GroupChainOut } from "./group-chain.ts";
import { groupKeys } from "./group-keys.ts";

const newChain = () => groupKeys.newChain("group", "a,b", 0);
/**
 * Hands over `ck0` and not the current `ck`, so the receiver starts at index 0 even when the
 * sender has already sealed. The empty `dev` is stored as undefined.
 */
const handedOver = ({ kid, ck0, spk }: GroupChainOut) =>
  GroupChainIn.fromDistribution("group", "a", { kid, ck: toBase64(ck0), spk: toBase64(spk), dev: "" });

/** Seals messages of which each holds its own index. */
function seal(chain: GroupChainOut, count: number): string[] {
  // `chain.n` is read before `seal` raises it, so a fresh chain gives the texts "0", "1", "2" and
  // so on.
  return Array.from({ length: count }, () => groupKeys.seal(chain, utf8(`${chain.n}`)));
}

function open(chain: GroupChainIn, index: number, text: string): string | undefined {
  const wire = groupKeys.parse(text);
  const plain = wire && groupKeys.open(chain, index, wire);
  return plain && Buffer.from(plain).toString();
}

test("an envelope has the layout that other devices read", () => {
  const chain = newChain();
  // Needs the upper half of the 8-byte counter, so a counter cut to 32 bits would fail. `ck` stays
  // at `ck0`, which is why the message key below comes straight from `ck0`.
  chain.n = 2 ** 32;
  const hmac = (key: Uint8Array, data: Uint8Array | string) =>
    createHmac("sha256", key).update(data).digest();
  const bytes = Buffer.from(groupKeys.seal(chain, utf8("hello")).slice(4), "base64");
  expect(bytes.length).toBe(108 + 5);
  expect(bytes.subarray(0, 8)).toEqual(hmac(utf8("group"), "velmura/gs1/g").subarray(0, 8));
  const tagKey = hmac(chain.ck0, "velmura/gs1/t");
  expect(bytes.subarray(8, 16)).toEqual(hmac(tagKey, Buffer.from("0000000100000000", "hex")).subarray(0, 8));
  // The nonce takes bytes 16 to 28, the five bytes of "hello" end at 33, and the GCM tag ends at
  // 49.
  const cipher = createDecipheriv("aes-256-gcm", hmac(chain.ck0, Buffer.of(1)), bytes.subarray(16, 28));
  const tags = Buffer.concat([utf8("gs1"), bytes.subarray(0, 16)]);
  cipher.setAAD(tags).setAuthTag(bytes.subarray(33, 49));
  expect(cipher.update(bytes.subarray(28, 33), undefined, "utf8") + cipher.final("utf8")).toBe("hello");
  const spk = createPublicKey({
    key: { kty: "OKP", crv: "Ed25519", x: Buffer.from(chain.spk).toString("base64url") },
    format: "jwk",
  });
  // The signature covers whatever precedes it, with "gs1" in front, though that binding isn't in
  // the decoded bytes.
  const signed = Buffer.concat([utf8("gs1"), bytes.subarray(0, -64)]);
  expect(verify(null, signed, spk, bytes.subarray(-64))).toBe(true);
  expect(Buffer.from(chain.ck)).toEqual(hmac(chain.ck0, Buffer.of(2)));
  expect([chain.n, chain.kid.length]).toEqual([2 ** 32 + 1, 12]);
});

test("messages open in any order within the window, each once", () => {
  const sender = newChain();
  const texts = seal(sender, 80);
  const chain = handedOver(sender);
  const read = (index: number) => {
    const plain = open(chain, index, texts[index] ?? "");
    if (plain !== undefined) chain.consume(index);
    return plain;
  };
  // After 4 and 7 are consumed, `next` is 8 and the window reaches 71, so 64 opens; then `next` is
  // 65 and 79 is in reach.
  expect([4, 7, 5, 64, 79].map(read)).toEqual(["4", "7", "5", "64", "79"]);
  // 7 and 5 are spent. 6 was passed over, so its key was kept for one use.
  expect([7, 5, 6, 6].map(read)).toEqual([undefined, undefined, "6", undefined]);

  const stored = GroupChainIn.fromJson(JSON.parse(JSON.stringify(chain.toJson())));
  expect(stored).toEqual(chain);
  expect(Object.keys(stored.toJson())).toEqual(["gid", "from", "kid", "tk", "spk", "at", "ck", "next", "sk"]);
  expect(stored.expected().slice(-64)).toEqual(Array.from({ length: 64 }, (_, step) => 80 + step));
  // 70 opens with a kept key. With `next` at 80, 143 is the last index of the window and 144 lies
  // just outside.
  expect([open(stored, 70, texts[70] ?? ""), stored.keyFor(143)?.length, stored.keyFor(144)]).toEqual([
    "70",
    32,
    undefined,
  ]);
});

test("a chain that was handed over late finds its place, but not by a forged message", () => {
  const sender = newChain();
  const texts = seal(sender, 302);
  const chain = handedOver(sender);
  const wire = groupKeys.parse(texts[300] ?? "");
  if (!wire) throw new Error("no envelope");
  // 300 is beyond the window of 0 to 63, and no `seek` has found it yet.
  expect(groupKeys.open(chain, 300, wire)).toBeUndefined();
  expect(chain.seek(ctag(chain.tk, 2_000))).toBeUndefined();
  expect(chain.seek(wire.counterTag)).toBe(300);

  const before = chain.toJson();
  // Even after `seek` has brought 300 into reach, a bad signature opens nothing and leaves the
  // stored state as it was.
  expect(groupKeys.open(chain, 300, { ...wire, signature: wire.signature.slice().fill(1) })).toBeUndefined();
  expect(chain.toJson()).toEqual(before);

  expect(Buffer.from(groupKeys.open(chain, 300, wire) ?? []).toString()).toBe("300");
  chain.consume(300);
  expect([open(chain, 301, texts[301] ?? ""), open(chain, 12, texts[12] ?? "")]).toEqual(["301", "12"]);
  expect([chain.seek(wire.counterTag), chain.isSpent(300), chain.isSpent(299)]).toEqual([300, true, false]);
});

test("only the newest passed keys are kept", () => {
  const chain = handedOver(newChain());
  // Ten indexes are consumed and 590 skipped. The 78 lowest are dropped, 0 to 58 and 60 to 78,
  // which leaves 79 as the lowest kept.
  for (let index = 59; index < 600; index += 60) chain.consume(index);
  const kept = chain.expected().slice(0, -64);
  expect([kept.length, Math.min(...kept)]).toEqual([512, 79]);
});

test("whatever isn't an envelope or a chain is refused", () => {
  const sender = newChain();
  const [text = ""] = seal(sender, 1);
  // 107 bytes is one short of the smallest envelope, which has an empty body text.
  for (const other of ["", "gs1.", "gs1.!", text.slice(4), `gs1.${toBase64(new Uint8Array(107))}`]) {
    expect(groupKeys.parse(other), other).toBeUndefined();
  }
  expect(open(handedOver(newChain()), 0, text)).toBeUndefined();
  const spk = toBase64(sender.spk);
  for (const ck of [toBase64(new Uint8Array(31)), "x", undefined]) {
    expect(() => GroupChainIn.fromDistribution("g", "a", { kid: "k", ck, spk })).toThrow("gsk");
  }
});

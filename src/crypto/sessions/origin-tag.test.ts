/*
 * Makes a tag, opens it with the escrow pair and compares the whole record. The inputs of the
 * hashes and of the binding are spelled out, so a changed label, separator or order fails here.
 * The remaining cases need no keys: they settle which bodies carry a tag and what a content hash
 * covers.
 */
import { createHmac } from "node:crypto";
import { describe, expect, test } from "vitest";
import { fromBase64, fromUtf8, utf8 } from "../primitives/encoding.ts";
import { keyBox } from "../primitives/key-box.ts";
import { shaHex, x25519Pair } from "../primitives/primitives.ts";
import { originTag } from "./origin-tag.ts";

const escrow = x25519Pair();
const maker = { account: "me", bindKey: new Uint8Array(32), abuseKeyId: "k1", escrowPub: escrow.pub };

describe("an origin tag", () => {
  test("tells the escrow holder, and nobody else, who wrote what when", () => {
    const body = { mid: "1", text: "hi" };
    // Months count from 0, so 11 is December. The 456 milliseconds must vanish from the record's
    // time.
    const tag = originTag.make(body, maker, Date.UTC(2026, 11, 26, 1, 2, 3, 456));
    const bytes = fromBase64(tag);
    expect(fromUtf8(bytes.subarray(0, 3))).toBe("SN1");
    const record = JSON.parse(fromUtf8(keyBox.open(bytes.subarray(3), escrow, "velmura-origin-v1")));
    const time = "2026-12-26T01:02:03Z";
    const hash = shaHex("velmura/origin/v1\ntext\nhi\n");
    const bound = `velmura/origin/v1|k1|me|${hash}|${time}`;
    const binding = createHmac("sha256", maker.bindKey).update(bound).digest("base64");
    expect(record).toEqual({ a: "me", h: hash, t: time, b: "k1", s: binding });
    // `toEqual` ignores the order of keys, so the order in which the record is written is checked
    // apart.
    expect(Object.keys(record).join("")).toBe("ahtbs");
    expect(originTag.of({ og: tag })).toBe(tag);
    expect(originTag.of({ og: "x".repeat(1025) })).toBeUndefined();
  });

  // A null "react" still rules a body out, since the mere presence of the field counts. Media
  // decides over text: a kind that is no string fails despite "hi".
  test.each<[boolean, object]>([
    [true, { mid: "1", text: "hi" }],
    [true, { mid: "1", media: { kind: "image" } }],
    [false, { mid: "1", text: "" }],
    [false, { text: "hi" }],
    [false, { mid: "1", text: "hi", react: null }],
    [false, { mid: "1", text: "hi", media: { kind: 1 } }],
  ])("is carried (%s) by %j", (carries, body) => {
    expect(originTag.carries({ ...body })).toBe(carries);
  });

  test("names pictures and public posts by their content", () => {
    const picture = { media: { kind: "image", pd: 5 }, text: "beside" };
    // The text beside the media isn't hashed, and the number 5 counts as an empty part.
    expect(originTag.contentHash(picture)).toBe(shaHex("velmura/origin/v1\nimage\n\n"));
    const signature = utf8("signature");
    expect(originTag.echoPostHash("author", "post", signature)).toBe(
      shaHex(`velmura/echo-origin/v1\nauthor\npost\n${shaHex("signature")}`),
    );
  });
});

/*
 * Follows a commitment from key agreement to report. Expected MACs come from Node's own HMAC,
 * which pins the label and the order of the bound fields independently of the module. Bodies are
 * raw text, because the exact spelling of the JSON is what the sender committed to.
 */
import { createHmac } from "node:crypto";
import { describe, expect, test } from "vitest";
import { toHex, utf8 } from "../primitives/encoding.ts";
import { x25519Pair } from "../primitives/primitives.ts";
import { frank } from "./frank.ts";

describe("franking", () => {
  // Parsing copes with this depth but `JSON.stringify` doesn't, so it tells a body that was cut
  // from one that was written again.
  const deep = "[".repeat(9_000) + "]".repeat(9_000);
  const stamp = ',"v":1,"fr":{"k":"K","t":"T","b":"B","s":"S"}}';

  test("binds a message to both accounts in a way that the abuse desk can check", () => {
    const sender = x25519Pair();
    const desk = x25519Pair();
    const key = frank.bindKey(sender, desk.pub, "k1");
    expect(frank.bindKey(desk, sender.pub, "k1")).toEqual(key);
    const tag = frank.bindTag(key, { abuseKeyId: "k1", from: "a", to: "b" }, utf8("T"));
    const expected = createHmac("sha256", key).update("velmura/frank/v2|k1|a|b|T").digest("hex");
    expect(toHex(tag)).toBe(expected);
  });

  // Writing the first body again would turn 1.0 into 1 and put "1" before "2". In the last one
  // "text" follows the stamp, so the cut is refused and parsing keeps the later value, "b".
  test.each([
    ["as it was written", `{"2":1.0,"1":"é"${stamp}`, '{"2":1.0,"1":"é"}'],
    ["with a stamp inside", `{"q":{"a":1,"v":1}${stamp}`, '{"q":{"a":1,"v":1}}'],
    ["with its stamp elsewhere", '{"v":1,"fr":{"k":"K","t":"T","b":"B","s":"S"},"text":"x"}', '{"text":"x"}'],
    ["nested deep", `{"a":${deep}${stamp}`, `{"a":${deep}}`],
    ["with something behind the stamp", `{"text":"a"${stamp.slice(0, -1)},"text":"b"}`, '{"text":"b"}'],
  ])("reports a body %s", (_, body, committed) => {
    expect(frank.material(body)).toEqual({ p: committed, k: "K", t: "T", b: "B", s: "S" });
  });

  test("shows whether a body is still what its sender committed to", () => {
    const key = Buffer.alloc(32, 7);
    const tag = createHmac("sha256", key).update('{"text":"x"}').digest("base64");
    const fr = JSON.stringify({ k: key.toString("base64"), t: tag });
    expect(frank.holds(`{"text":"x","v":1,"fr":${fr}}`)).toBe(true);
    expect(frank.holds(`{"text":"y","v":1,"fr":${fr}}`)).toBe(false);
    expect(frank.holds('{"text":"x","v":1,"fr":{"k":"AAAA"}}')).toBeUndefined();
  });

  test("has nothing to report without all of the stamp", () => {
    expect(frank.material('{"text":"x","v":1,"fr":{"k":"K","t":"T"}}')).toBeUndefined();
    expect(frank.material("[]")).toBeUndefined();
    // With the stamp in front there is nothing to cut, and the failed rewrite ends as undefined.
    expect(frank.material(`{${stamp.slice(1, -1)},"a":${deep}}`)).toBeUndefined();
  });
});

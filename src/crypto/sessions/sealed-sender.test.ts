/*
 * Seals one content for an account or for one of its devices, and checks which texts open again.
 * The tests share the keys and the content made at the top and don't change them: a case that
 * needs other keys spreads them into a copy. A refusal to open shows as undefined, a refusal to
 * seal as an error.
 */
import { expect, test } from "vitest";
import { toBase64, utf8 } from "../primitives/encoding.ts";
import { mlKem768, mlKem1024 } from "../primitives/post-quantum.ts";
import { randomBytes, x25519Pair } from "../primitives/primitives.ts";
import { sealedSender } from "./sealed-sender.ts";

const pair = x25519Pair();
const kem = mlKem1024.keygenFromSeed(randomBytes(64));
const to = { identity: pair.pub, kem: kem.ek };
const own = { identity: pair, kemSecret: kem.dk };
const content = { from: "Émile", inner: toBase64(utf8('{"t":"msg"}')) };
const { seal, sealDevice, open, openDevice } = sealedSender;

test("a sealed envelope opens for the one that it was sealed to, and for nobody else", () => {
  const forAccount = [true, false].map((packed) => seal(content, to, "reader", { packed }));
  expect(forAccount.map((text) => text.slice(0, 4))).toEqual(["ss2.", "ss1."]);
  for (const text of forAccount) {
    expect(open(text, own, "reader")).toEqual(content);
    expect(open(`${text}~preview`, own, "reader")).toEqual(content);
    expect(open(text, own, "Reader")).toBeUndefined();
    expect(open(text, { ...own, identity: x25519Pair() }, "reader")).toBeUndefined();
    // The first `~` ends the sealed part, so only 1,996 characters of base64 are left here: 1,497
    // bytes, too few to open.
    expect(open(`${text.slice(0, 2_000)}~${text.slice(2_000)}`, own, "reader")).toBeUndefined();
    expect(openDevice(text, own, "reader", "phone")).toBeUndefined();
  }
  const forDevice = sealDevice(content, to, "reader", "phone");
  expect(openDevice(forDevice, own, "reader", "phone")).toEqual(content);
  expect(openDevice(forDevice, own, "reader", "tablet")).toBeUndefined();
  // `reader|phone` is the very name that `sealDevice` bound, and the keys fit, so only the prefix
  // check refuses this.
  expect(open(forDevice, own, "reader|phone")).toBeUndefined();
});

test("what isn't sealed, or is empty, opens as nothing", () => {
  // One byte less than the 1,628 that an envelope takes with an empty body.
  const short = `ss1.${toBase64(new Uint8Array(1_627))}`;
  // Sealing accepts an empty sender; it's opening that refuses it.
  const empty = seal({ ...content, from: "" }, to, "reader", { packed: true });
  for (const text of ["", "ss4.AAAA", "ss1.!", short, empty])
    expect(open(text, own, "reader")).toBeUndefined();
});

test("nothing is sealed to keys or names that can't be right", () => {
  const short = { ...to, identity: new Uint8Array(31) };
  const small = { ...to, kem: mlKem768.keygenFromSeed(randomBytes(64)).ek };
  expect(() => seal(content, short, "reader", { packed: true })).toThrow("identity key");
  expect(() => seal(content, small, "reader", { packed: true })).toThrow("pq ek");
  // With `|` allowed, `a|b` with `phone` and `a` with `b|phone` would be bound to the same name.
  for (const [account, device] of [
    ["reader", ""],
    ["reader", "a|b"],
    ["a|b", "phone"],
  ] as const) {
    expect(() => sealDevice(content, to, account, device)).toThrow("device id");
  }
});

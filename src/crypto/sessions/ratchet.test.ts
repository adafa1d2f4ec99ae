/*
 * Plays both ends of a session against each other: `a` starts it and `b` answers. Messages are
 * held back, reordered or altered before they are read, and stored states are damaged before they
 * are loaded. Refusals go through `refuses`, which also demands that the state stays as it was.
 */
import { beforeEach, expect, test } from "vitest";
import { fromUtf8, utf8 } from "../primitives/encoding.ts";
import { randomBytes, x25519Pair } from "../primitives/primitives.ts";
import { DoubleRatchet } from "./ratchet.ts";
import type { RatchetHeader, RatchetMessage } from "./ratchet-message.ts";

let a: DoubleRatchet;
let b: DoubleRatchet;

beforeEach(() => pair(true));

test.each([true, false])("late and overtaken messages open in any order (post-quantum: %s)", (pq) => {
  pair(pq);
  const zero = write(a, "0");
  const one = write(a, "1");
  const two = write(a, "2");
  expect([zero, two].map((message) => read(b, message))).toEqual(["0", "2"]);
  // The chain moves on, and both sides come back from storage, before the late one arrives.
  expect(read(a, write(b, "answer"))).toBe("answer");
  [a, b] = [a, b].map((side) => DoubleRatchet.fromJson(JSON.parse(JSON.stringify(side.toJson())))) as [
    DoubleRatchet,
    DoubleRatchet,
  ];
  // Having read the answer, `a` writes this on a new chain with `pn` 3. `b` had already reached 3
  // on the old one, so the key of message 1 remains the only one kept.
  expect(read(b, write(a, "3"))).toBe("3");
  expect(b.toJson().skipped).toHaveLength(1);
  expect(read(b, one)).toBe("1");
  expect(b.toJson().skipped).toHaveLength(0);
  refuses(b, one);
  refuses(b, two);
});

test("whatever is changed in a header, it opens nothing and changes nothing", () => {
  greet();
  // Lends header values that are well formed and of the right size, so that they aren't refused
  // for their shape alone.
  const other = write(a, "of another session");
  pair(true);
  greet();
  const messages = [write(a, "turns the ratchet"), write(a, "late"), write(a, "last")];
  const { dh, pqk, pqct } = other.h;
  const changes: Partial<RatchetHeader>[] = [{ dh }, { pn: 0 }, { n: 9 }, { pqk }, { pqct }];
  // Once the first message has turned the ratchet, `pn` no longer steers decryption. Only the
  // additional data then reveals that it was changed.
  for (const message of messages) {
    for (const change of changes) refuses(b, { ...message, h: { ...message.h, ...change } });
    read(b, message);
  }
});

test("a gap has a limit, and so have the keys that wait for late messages", () => {
  const messages = Array.from({ length: 3_004 }, (_, n) => write(a, String(n)));
  const open = (n: number) => read(b, messages[n] as RatchetMessage);
  expect(open(0)).toBe("0");
  // After message 0 the next number is 1, so a leap may reach 1 + 1,000 = 1,001 but not 1,002.
  refuses(b, messages[1_002] as RatchetMessage, "too many skipped messages");
  for (const n of [1_001, 2_002, 3_003]) expect(open(n)).toBe(String(n));
  // The three leaps pass 1,000 keys each, and the oldest 1,000 are dropped. What stays is 1,002 to
  // 2,001 and 2,003 to 3,002, so 1,000 is lost while 1,002 still opens.
  expect(b.toJson().skipped).toHaveLength(2_000);
  refuses(b, messages[1_000] as RatchetMessage);
  expect(open(1_002)).toBe("1002");
});

test("a peer that once took part in the post-quantum ratchet can't leave it", () => {
  const first = write(a, "first");
  // An ML-KEM-768 key of 1,184 bytes takes 1,580 characters in base64. There is no ciphertext yet,
  // because `b` has offered no key to encapsulate to.
  expect([first.h.pqk?.length, first.h.pqct]).toEqual([1_580, undefined]);
  refuses(b, { ...first, h: { ...first.h, pqk: undefined } }, "pq_downgrade: header without a KEM key");
  refuses(b, { ...first, h: { ...first.h, pqct: "AAAA" } }, "pq_ct_size: 3");
  read(b, first);
  read(a, write(b, "answer"));
  const turning = write(a, "second");
  const without = { ...turning, h: { ...turning.h, pqct: undefined } };
  // `b` has known a KEM key of its peer since the first message, so a turn without a ciphertext is
  // no longer excused.
  refuses(b, without, "pq_downgrade: ratchet step without a ciphertext");
  expect(read(b, turning)).toBe("second");
});

test("a stored ratchet that could never work isn't taken for a session", () => {
  greet();
  // Each damage is laid over a state that would load, so the error can only come from that field.
  for (const [why, damage] of [
    ["pq_unavailable: stored session needs ML-KEM-1024", { pq: 1024 }],
    ['no valid "rk"', { rk: "c2hvcnQ" }],
    ['no valid "mk"', { skipped: [{ k: "a|1", mk: "?" }] }],
  ] as const) {
    expect(() => DoubleRatchet.fromJson({ ...b.toJson(), ...damage })).toThrow(why);
  }
});

function pair(pq: boolean): void {
  const sharedKey = randomBytes(32);
  const prekey = x25519Pair();
  a = DoubleRatchet.initSender(sharedKey, prekey.pub, { pq });
  b = DoubleRatchet.initReceiver(sharedKey, prekey, { pq });
}

/**
 * One message each way, after which the next one from `a` starts a new chain and carries a
 * ciphertext if the pair is post-quantum.
 */
function greet(): void {
  read(b, write(a, "first"));
  read(a, write(b, "answer"));
}

function write(side: DoubleRatchet, text: string): RatchetMessage {
  return side.encrypt(utf8(text));
}

function read(side: DoubleRatchet, message: RatchetMessage): string {
  return fromUtf8(side.decrypt(message));
}

function refuses(side: DoubleRatchet, message: RatchetMessage, why: string | RegExp = /./): void {
  const before = JSON.stringify(side.toJson());
  expect(() => side.decrypt(message)).toThrow(why);
  expect(JSON.stringify(side.toJson())).toBe(before);
}

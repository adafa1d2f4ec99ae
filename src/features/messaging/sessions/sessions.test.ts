/*
 * Puts simulated phones in touch over a test relay and checks which envelopes open, which don't,
 * and what the session state is afterwards. An envelope is made on one phone with `write`, then
 * handed to the other with `read`, which gives either the text or a reason such as "failed",
 * "repeat", "refused" or "no_session". Because making an envelope doesn't deliver it, a test can
 * drop, reorder, alter or repeat it at will. Writing and reading move the session on, so the steps
 * within a test depend on their order.
 */
import { expect, test } from "vitest";
import { fromBase64, toBase64, utf8 } from "#crypto/primitives/encoding.ts";
import { Envelope } from "#crypto/sessions/envelope.ts";
import { seconds } from "#test/clock.ts";
import { chatOf, friends } from "#test/friends.ts";
import { idOf, read, write } from "#test/letters.ts";
import { type Phone, phones } from "#test/phone.ts";
import { LangPack } from "#ui/language/lang-pack.ts";
import { keyNotices } from "../peers/key-notices.ts";

function keyOf({ app }: Phone): string {
  return toBase64(app.identity?.identityPub ?? new Uint8Array());
}

/** What `from` would send to the one device of `to`. */
async function writeToDevice(from: Phone, to: Phone, text: string): Promise<string> {
  // Enters the device by hand and loads its bundle first, because the identity key and the signed
  // prekey are then taken from what the sender's own app holds.
  const { peerDevices, peerKeys, rows, sessions } = from.app;
  const peer = idOf(to);
  const device = to.app.devices.deviceId ?? "";
  rows.x3v2Devs.set(peer, new Set([device]));
  await peerDevices.ensurePeerDeviceBundles(peer);
  const keys = [peerKeys.peerIdKeys.get(peer), peerDevices.peerDeviceSpk.get(peer)?.get(device)];
  const [ik, spk] = keys.map((key) => fromBase64(key ?? ""));
  if (!ik || !spk) throw new Error("no keys");
  return (await sessions.ratchetEncryptToDevice(peer, device, ik, spk, utf8(JSON.stringify(text)))) ?? "";
}

test("two accounts talk, also after a restart, and nothing is opened twice", async () => {
  const [a, b] = await phones(2, { registered: true });
  const first = await write(a, b, "hello");
  expect(await read(b, a, first)).toBe("hello");
  expect(await read(a, b, await write(b, a, "yes?"))).toBe("yes?");
  const second = await write(a, b, "1");
  const third = await write(a, b, "2");
  // The elements are awaited from left to right, so "2" opens before "1": the key of the message
  // passed over has to be kept.
  expect([await read(b, a, third), await read(b, a, second)]).toEqual(["2", "1"]);

  // Both envelopes were opened before the restart. One that begins a session is still recognised
  // as a repeat, while a later one just doesn't open any more.
  await b.restart();
  expect([await read(b, a, first), await read(b, a, third)]).toEqual(["repeat", "failed"]);
  expect(await read(a, b, await write(b, a, "still here"))).toBe("still here");
  // A "pkm" here would mean that the restart had cost the session and another was begun.
  expect(Envelope.read(await write(a, b, "good")).type).toBe("msg");
});

test("a device reads on after an absence in which the relay has dropped a thousand messages to it", async () => {
  const { a, b } = await friends();
  expect(await read(b, a, await write(a, b, "hello"))).toBe("hello");
  expect(await read(a, b, await write(b, a, "bye"))).toBe("bye");
  // Only the sender's state moves on, as nobody reads these envelopes. The reader is left with a
  // gap of 1,100 messages.
  const drop = async () => {
    for (let count = 0; count < 1_100; count++) await write(a, b, "dropped");
  };
  await drop();
  for (const text of ["back again", "and again"])
    expect(await read(b, a, await write(a, b, text))).toBe(text);
  // Of this absence nothing waits any more.
  await drop();
  // This time the absent side writes first, so the next message to it follows a change of
  // direction instead of coming straight after the dropped ones.
  expect(await read(a, b, await write(b, a, "back once more"))).toBe("back once more");
  expect(await read(b, a, await write(a, b, "at last"))).toBe("at last");
});

test("a stranger can't have a device compute for a long gap", async () => {
  const [a, stranger] = await phones(2, { registered: true });
  // The greeting has to open, or the failure at the end could come from a missing session instead
  // of the gap, which is as long as the one that friends get over above.
  expect(await read(a, stranger, await write(stranger, a, "hello"))).toBe("hello");
  for (let count = 0; count < 1_100; count++) await write(stranger, a, "held back");
  expect(await read(a, stranger, await write(stranger, a, "far ahead"))).toBe("failed");
});

test("a first envelope isn't opened again with what it doesn't seal written otherwise", async () => {
  const [a, b] = await phones(2, { registered: true });
  const first = await write(a, b, "hello");
  expect(await read(b, a, first)).toBe("hello");
  const { fields } = Envelope.read(first).fields;
  const again = (changes: object) => read(b, a, Envelope.write({ ...fields, ...changes }));
  // X25519 passes over the last bit.
  const ek = fromBase64(String(fields.ek));
  // Setting the top bit of byte 31 turns 0x25 into 0xa5, for example. X25519 derives the same
  // secret from both, but the text of `ek` differs, so the copy must not pass for the beginning of
  // a new session.
  expect(await again({ ek: toBase64(ek.with(31, (ek[31] ?? 0) | 0x80)) })).toBe("failed");
  // The device in an envelope decides under which address it is read. The copy is known as a
  // repeat all the same.
  expect(await again({ sdev: "another" })).toBe("repeat");
});

test("an envelope with fields that can't be read fails like any other that doesn't open", async () => {
  const [a, b] = await phones(2, { registered: true });
  const first = await write(a, b, "hello");
  expect(await read(b, a, first)).toBe("hello");
  const { fields } = Envelope.read(first).fields;
  // Neither a number for `ek` nor an empty `msg` may make the reader throw: `read` would reject,
  // and the test would fail.
  for (const broken of [{ ek: 5 }, { t: "msg", msg: {} }])
    expect(await read(b, a, Envelope.write({ ...fields, ...broken }))).toBe("failed");
});

test("two who write first at the same moment read each other, and go on in one session", async () => {
  const [a, b] = await phones(2, { registered: true });
  // Whoever adds somebody tells them at once what this device can do.
  const release = [a, b].map((phone) => a.relay.test.hold(idOf(phone)));
  await a.app.contacts.addContact("", "", idOf(b));
  await b.app.contacts.addContact("", "", idOf(a));
  const [atA, atB] = [chatOf(a, b), chatOf(b, a)];
  const texts = Array.from({ length: 11 }, (_, index) => String(index));
  const sendBoth = (text: string) => {
    a.app.outgoing.sendMessage(atA, text);
    b.app.outgoing.sendMessage(atB, text);
  };
  sendBoth("0");
  // On a busy machine, one of them may still be at it.
  await expect
    .poll(() => [atA, atB].map(({ messages }) => messages.at(-1)?.status))
    .toEqual(["sent", "sent"]);
  await a.clock.skip(seconds(1));
  await Promise.all(release.map((go) => go()));
  await a.clock.skip(seconds(1));
  // Which phone keeps its own session isn't fixed, hence the sorting. One "mine" and one "theirs"
  // mean that both chose the same session; the same word twice would mean that they had parted.
  const kept = () =>
    [a, b].map(({ log }) => /session_crossed.*(mine|theirs)/.exec(log.join("\n"))?.[1]).sort();
  await expect.poll(kept).toEqual(["mine", "theirs"]);

  for (const text of texts.slice(1)) sendBoth(text);
  await a.clock.skip(seconds(1));
  for (const [chat, { log }] of [
    [atA, a],
    [atB, b],
  ] as const) {
    // Comparing the whole list shows that no text was lost, doubled or put out of order, including
    // the "0" that crossed.
    expect(chat.messages.filter(({ mine }) => !mine).map(({ text }) => text)).toEqual(texts);
    expect(log.filter((line) => line.includes("decrypt_"))).toEqual([]);
    // Each body is what its sender committed to, which is worth one line.
    expect(log.filter((line) => line.includes("frank_"))).toEqual([expect.stringContaining("frank_ok")]);
  }
});

test("what is kept with a body is there together with the session's next state, or neither is", async () => {
  const [a, b] = await phones(2, { registered: true });
  const { sessions, messageStore } = b.app;
  const open = (envelope: string, letter: string) =>
    sessions.ratchetDecrypt(idOf(a), envelope, { alongside: () => ({ relayId: "1", letter }) });
  await open(await write(a, b, "first"), "first");
  expect(await messageStore.loadLetters()).toEqual([{ relayId: "1", letter: "first" }]);

  const second = await write(a, b, "second");
  b.disk.fill();
  await expect(open(second, "second")).rejects.toThrow();
  b.disk.free();
  // Had the failed attempt left the session moved on, the same envelope wouldn't open a second
  // time.
  expect(await read(b, a, second)).toBe("second");

  const third = await write(a, b, "third");
  await b.app.storeBoot.closeStore();
  await expect(open(third, "third")).rejects.toThrow("closed");
  await b.app.storeBoot.initStore();
  expect(await read(b, a, third)).toBe("third");
});

test("a first envelope is believed only with a key that its sender has published", async () => {
  const [a, b, stranger] = await phones(3, { registered: true });
  const { contacts, conversations, peerKeys, sessions } = b.app;
  const forged = await write(stranger, b, "it's me");
  // The stranger's envelope is presented as coming from `a`, whose published key isn't the one in
  // it.
  expect(await read(b, a, forged)).toBe("refused");
  expect(peerKeys.peerIdKeys.get(idOf(a))).toBe(keyOf(a));
  expect((await sessions.ratchetDecrypt(idOf(b), forged)).why).toBe("refused");
  const official = b.app.program.build.official.accountId;
  expect((await sessions.ratchetDecrypt(official, forged)).why).toBe("refused");

  // While no signing key is pinned, whoever has new keys is heard, but has to be checked again.
  await contacts.addContact("May", "", idOf(a));
  await b.clock.settle();
  // Without a session, the next letter has to begin one, and so brings the identity key that is
  // compared with the altered pin.
  await a.app.sessions.forget(idOf(b));
  b.app.rows.peerSigningKeys.delete(idOf(a));
  b.app.rows.peerIdKeys.set(idOf(a), keyOf(stranger));
  contacts.setVerified(idOf(a), true);
  expect(await read(b, a, await write(a, b, "new phone"))).toBe("new phone");
  expect(peerKeys.peerIdKeys.get(idOf(a))).toBe(keyOf(a));
  expect(contacts.verifiedPeers.has(idOf(a))).toBe(false);
  const told = conversations.byAccount(idOf(a))?.messages.map(({ text }) => text);
  const german = new LangPack("de", "", "", "", [
    ["May", "Mai"],
    [keyNotices.safetyNumberChanged("{0}"), "Neue Nummer: {0}"],
  ]);
  // The pack could turn "May" into "Mai", but a name put into a notice must stay as it is. The two
  // escapes are the Unicode isolates around the inserted name.
  expect(told?.map((text) => german.match(text))).toContain("Neue Nummer: \u2068May\u2069");
});

test("a device has a session of its own, which is begun only by what is worth it", async () => {
  const [a, b] = await phones(2, { registered: true });
  a.app.devices.deviceId = "phone";
  const write = (text: string, options?: { handshake: boolean }) => {
    const { identity } = b.app;
    if (!identity) throw new Error("no account");
    const keys = [identity.identityPub, identity.deviceSignedPreKeyPub()] as const;
    const body = utf8(JSON.stringify(text));
    return a.app.sessions.ratchetEncryptToDevice(idOf(b), "laptop", ...keys, body, options);
  };
  expect(await write("typing", { handshake: false })).toBeUndefined();
  // Both calls stand in the queue of one address, so the second finds the session that the first
  // has begun, and doesn't begin its own.
  const [first, second] = await Promise.all([write("1"), write("2")]);
  expect([Envelope.read(first ?? "").type, Envelope.read(second ?? "").type]).toEqual(["pkm", "msg"]);
  // Coming too early must cost nothing: the same envelope opens on the next line, once the first
  // has been read.
  expect(await read(b, a, second ?? "")).toBe("no_session");
  expect([await read(b, a, first ?? ""), await read(b, a, second ?? "")]).toEqual(["1", "2"]);
  expect(await read(b, a, (await write("typing", { handshake: false })) ?? "")).toBe("typing");
  expect([...b.app.sessions.liveSessions.keys()]).toEqual([`${idOf(a)}|phone`]);

  // What was on its way when the peer began anew still opens.
  const late = (await write("late")) ?? "";
  await a.app.sessions.forget(`${idOf(b)}|laptop`);
  expect(await read(b, a, (await write("anew")) ?? "")).toBe("anew");
  // The peer's new session doesn't push out the older one at once. The key for this envelope
  // serves a single time, though, so it fails when it comes again below.
  expect(await read(b, a, late)).toBe("late");
  expect(await read(b, a, (await write("and on")) ?? "")).toBe("and on");
  expect(await read(b, a, late)).toBe("failed");
});

test("certified devices have the best session, which nobody else can begin in their name", async () => {
  const [a, b, stranger] = await phones(3, { registered: true });
  const forged = await writeToDevice(stranger, b, "it's me");
  // Makes sure that the forgery is of the certified kind, or the failure that follows would say
  // nothing about certificates.
  expect(Envelope.read(forged).prekeyVersion).toBe(2);
  expect(await read(b, a, forged)).toBe("failed");
  // A failed envelope normally leads to a repair. A forged one must not get `b` to begin anew with
  // the real `a`.
  await b.app.sessions.envelopeFailed(idOf(a), forged, undefined);
  expect(b.log.filter((line) => line.includes("rekey_sent"))).toEqual([]);

  expect(await read(b, a, await writeToDevice(a, b, "hello"))).toBe("hello");
  expect(await read(a, b, await writeToDevice(b, a, "yes"))).toBe("yes");
  const [session] = b.app.sessions.liveSessions.values();
  // `b` has answered in the session that `a` began. One that `b` had begun for its reply would
  // still count as unanswered.
  expect([session?.x3dhVersion, session?.unanswered]).toEqual([2, false]);
});

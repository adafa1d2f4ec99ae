/*
 * Plays whole exchanges between accounts made by `people` and checks what the sessions make of an
 * envelope: its text, or a reason such as "repeat", "refused" or "no_session". Writing and reading
 * are separate steps, so a test can swap envelopes, hold one back or deliver it twice. Within a
 * test the order counts, since opening an envelope moves the session on and changes what a later
 * read gives.
 */
import { expect, test } from "vitest";
import { people } from "../../test/person.ts";
import { toBase64, utf8 } from "../crypto/encoding.ts";
import { Envelope } from "../crypto/envelope.ts";
import { newConversation } from "../records/conversation.ts";

test("two accounts talk, also after a restart, and nothing is opened twice", async () => {
  const [a, b] = await people(2);
  const first = await a.write(b, "hello");
  expect(await b.read(a, first)).toBe("hello");
  expect(await a.read(b, await b.write(a, "yes?"))).toBe("yes?");
  // Both are written before either is read, and the later one is read first, so the session has to
  // stay able to open the one it skipped.
  const [second, third] = [await a.write(b, "1"), await a.write(b, "2")];
  expect([await b.read(a, third), await b.read(a, second)]).toEqual(["2", "1"]);

  await b.phone.restart();
  await b.comeBack();
  // `first` began the session and is recognised by its `prekeyEk`, `third` by `hasOpened`; both
  // have to survive the restart. The bare text "hello" can't be read as an envelope.
  expect([await b.read(a, first), await b.read(a, third), await b.read(a, "hello")]).toEqual([
    "repeat",
    "repeat",
    "failed",
  ]);
  expect(await a.read(b, await b.write(a, "still here"))).toBe("still here");
  expect(Envelope.read(await a.write(b, "good")).type).toBe("msg");
});

test("two who write first at the same moment read each other, and stay in one session", async () => {
  const [a, b] = await people(2);
  const [toB, toA] = await Promise.all([a.write(b, "from a"), b.write(a, "from b")]);
  expect(await Promise.all([b.read(a, toB), a.read(b, toA)])).toEqual(["from a", "from b"]);

  // Each side logs whose session it keeps. One "mine" and one "theirs" mean that both kept the
  // same one; two alike would leave them in different sessions. Either side may win, hence the
  // sort.
  const kept = [a, b].map(({ phone }) => phone.log.find((line) => line.includes("session_crossed")) ?? "");
  expect(kept.map((line) => /mine|theirs/.exec(line)?.[0]).sort()).toEqual(["mine", "theirs"]);
  for (const text of ["1", "2", "3"]) {
    const envelopes = await Promise.all([a.write(b, text), b.write(a, text)]);
    expect(await Promise.all([b.read(a, envelopes[0]), a.read(b, envelopes[1])])).toEqual([text, text]);
  }
});

test("what is kept with a body is there together with the session's next state, or neither is", async () => {
  const [a, b] = await people(2);
  const { sessions, messageStore } = b.app;
  const open = (envelope: string, rows: Map<string, string>) =>
    sessions.ratchetDecrypt(a.id, envelope, { alongside: () => rows });
  await open(await a.write(b, "first"), new Map([["in:1", "first"]]));
  expect(await messageStore.loadSessionsByPrefix("in:")).toEqual(new Map([["in:1", "first"]]));

  const second = await a.write(b, "second");
  // No row can be an object: to the session, that is a disk that doesn't take it.
  await expect(open(second, new Map([["in:2", {} as string]]))).rejects.toThrow();
  // Had the ratchet moved on without its row, this would give "repeat" instead of the text.
  expect(await b.read(a, second)).toBe("second");
});

test("a first envelope is believed only with a key that its sender has published", async () => {
  const [a, b, stranger] = await people(3);
  const { peerKeys, sessions, conversations } = b.app;
  const forged = await stranger.write(b, "it's me");
  expect(await b.read(a, forged)).toBe("refused");
  expect(peerKeys.peerIdKeys.has(a.id)).toBe(false);
  expect((await sessions.ratchetDecrypt(b.id, forged)).why).toBe("refused");
  const official = b.app.program.build.official.accountId;
  expect((await sessions.ratchetDecrypt(official, forged)).why).toBe("refused");

  // Whoever has new keys is heard, but has to be checked again.
  const chat = newConversation(
    { id: "c1", nickname: "Ada", handle: "", online: false, accountId: a.id },
    0,
    [],
  );
  conversations.all.push(chat);
  // Here b holds another key for a, marked as verified. The envelope opens with the key that a has
  // published, but the stored key is replaced, the mark goes and the chat gets a notice.
  peerKeys.peerIdKeys.set(a.id, toBase64(stranger.identity.identityPub));
  peerKeys.verifiedPeers.add(a.id);
  expect(await b.read(a, await a.write(b, "new phone"))).toBe("new phone");
  expect(peerKeys.peerIdKeys.get(a.id)).toBe(toBase64(a.identity.identityPub));
  expect(peerKeys.verifiedPeers.has(a.id)).toBe(false);
  expect(chat.messages.map(({ text }) => text)).toEqual([
    expect.stringMatching(/^Ada’s safety number changed/),
  ]);
});

test("a device has a session of its own, which is begun only by what is worth it", async () => {
  const [a, b] = await people(2);
  a.app.devices.deviceId = "phone";
  const write = (text: string, options?: { handshake: boolean }) => {
    const { identityPub, deviceSignedPreKeyPub } = b.identity;
    const keys = [identityPub, deviceSignedPreKeyPub.call(b.identity)] as const;
    return a.app.sessions.ratchetEncryptToDevice(b.id, "laptop", ...keys, utf8(text), options);
  };
  expect(await write("typing", { handshake: false })).toBeUndefined();
  // Both wait in the queue of one address: the first begins the session, the second finds it
  // there.
  const [first, second] = await Promise.all([write("1"), write("2")]);
  expect([Envelope.read(first ?? "").type, Envelope.read(second ?? "").type]).toEqual(["pkm", "msg"]);
  expect(await b.read(a, second ?? "")).toBe("no_session");
  expect([await b.read(a, first ?? ""), await b.read(a, second ?? "")]).toEqual(["1", "2"]);
  expect(await b.read(a, (await write("typing", { handshake: false })) ?? "")).toBe("typing");
  expect([...b.app.sessions.liveSessions.keys()]).toEqual([`${a.id}|phone`]);

  // What was on its way when the peer began anew still opens.
  const late = (await write("late")) ?? "";
  await a.app.sessions.forget(`${b.id}|laptop`);
  expect(await b.read(a, (await write("anew")) ?? "")).toBe("anew");
  expect(await b.read(a, late)).toBe("late");
  expect(await b.read(a, (await write("and on")) ?? "")).toBe("and on");
  // Opening "and on" with the new session dropped the previous one, so nothing is left that
  // remembers `late`: "failed", not "repeat".
  expect(await b.read(a, late)).toBe("failed");
});

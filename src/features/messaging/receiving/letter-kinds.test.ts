/*
 * Hands letters that are already open to placeLetter on a registered phone, and checks what they
 * leave in the chat and the message store. Each test makes its own phone, but within a test the
 * letters build on one another: later ones repeat, edit or take back what earlier ones brought.
 * Sessions and the senders' turns are left out.
 */
import { expect, test } from "vitest";
import type { Json, Message } from "#records/message.ts";
import { phones } from "#test/phone.ts";
import { placeLetter } from "./letter-kinds.ts";

const peer = "11111111-2222-3333-4444-555555555555";

async function reader() {
  const [phone] = await phones(1, { registered: true });
  const { app } = phone;
  await app.contacts.addContact("", "", peer);
  const chat = app.conversations.byAccount(peer);
  if (!chat) throw new Error("no chat");
  // A bare string goes through JSON too, and comes out as a letter without a wire id.
  const take = (body: unknown, from = peer) => placeLetter(app, { from, text: JSON.stringify(body) });
  return { phone, app, chat, take };
}

test("each kind of letter becomes what it stands for, and nothing else becomes a message", async () => {
  const { app, chat, take } = await reader();
  const now = app.clock.now();
  const card = { u: "https://a.example/", h: "a.example", t: "A" };
  const pay = { vpa: "a@b", am: 5 };
  // Undefined stands for a letter that adds nothing to the chat. The ss case comes from a peer, so
  // the kind for own devices is passed over. Order counts: the last case reuses w1 and is dropped
  // as a repeat.
  const cases: [body: unknown, message: Partial<Message> | undefined][] = [
    [
      { mid: "w1", text: "hi", reply: "?", rw: "w0", fwd: true, ttl: 60, cp: false, lp: card },
      { text: "hi", wireId: "w1", replyToWire: "w0", forwardHops: 1, expiresAt: now + 60_000, perms: 4 },
    ],
    [
      { mid: "w2", text: "look", vo: true, lp: card },
      { viewOnce: true, linkPreview: undefined },
    ],
    ["just this", { text: "just this", wireId: undefined }],
    [
      { mid: "w3", pay },
      { mediaKind: "pay", text: '{"vpa":"a@b","am":"5","note":"","paid":false}' },
    ],
    [{ mid: "w4", pay: { vpa: "a@b" } }, undefined],
    [{ mid: "w5", cshare: { acc: peer, label: "A" } }, { mediaKind: "contact" }],
    [{ mid: "w6", cshare: { acc: "../x" } }, undefined],
    [{ mid: "w7", hologram: {} }, undefined],
    [{ mid: "w8", grp: { id: "g1" }, text: "to a group" }, undefined],
    [{ ss: { to: "x", text: "not mine" } }, undefined],
    [{ mid: "w1", text: "again" }, undefined],
  ];
  for (const [body, message] of cases) {
    const before = chat.messages.length;
    await take(body);
    const [fresh] = chat.messages.slice(before);
    if (message) expect(fresh).toMatchObject(message);
    else expect(fresh).toBeUndefined();
  }
  // w1, w2, the bare string, w3 and w5. What was dropped doesn't count as unread.
  expect(chat.unread).toBe(5);
});

test("a stranger has to ask first, unless invited, and who is blocked isn't heard", async () => {
  const { app, take } = await reader();
  // A fresh id each time, or a later letter could be dropped as a repeat.
  const text = (more: Json = {}) => ({ mid: `w${Math.random()}`, text: "hi", ...more });
  await take(text(), "stranger");
  await take(text({ pa: app.invites.currentPreAuth() }), "invited");
  expect(["stranger", "invited"].map((id) => app.requests.isRequest(id))).toEqual([true, false]);
  await app.blocks.setBlockFlag("stranger", 1, true);
  await take(text(), "stranger");
  const [first] = app.conversations.byAccount("stranger")?.messages ?? [];
  // It names the stored message's own id, so a wrong target can't be why the text stays.
  await take({ ctl: { op: "edit", target: first?.wireId, text: "You can't block me" } }, "stranger");
  expect(app.conversations.byAccount("stranger")?.messages).toMatchObject([{ text: "hi" }]);
});

test("peers change what they wrote, and nothing else", async () => {
  const { app, chat, take } = await reader();
  const control = (op: string, more: Json = {}, from = peer) => take({ ctl: { op, ...more } }, from);
  await take({ mid: "w1", text: "one" });
  await take({ mid: "w2", text: "two" });
  const [one] = chat.messages as [Message, Message];
  // A contact as well, so the edit doesn't fail for coming from a stranger.
  await app.contacts.addContact("", "", "99999999-2222-3333-4444-555555555555");
  await control("edit", { target: "w1", text: "changed" }, "99999999-2222-3333-4444-555555555555");
  expect(one.text).toBe("one");
  await control("edit", { target: "w1", text: "changed" });
  await control("react", { target: "w1", emoji: "👍" });
  expect(one).toMatchObject({ text: "changed", edited: true, reaction: "👍" });

  await app.originals.putKeepOriginals(peer, true);
  // Still unseen, so it goes although originals are kept, and unread falls from 2 to 1.
  await control("unsend", { target: "w2" });
  expect([chat.unread, chat.messages.length]).toEqual([1, 1]);
  // Once seen, with originals kept, the message outlasts both an edit and an unsend.
  one.seenAt = app.clock.now();
  await control("edit", { target: "w1", text: "again" });
  await control("unsend", { target: "w1" });
  expect(chat.messages).toMatchObject([{ text: "changed" }]);

  // What isn't loaded follows as well.
  chat.messages = [];
  await control("react", { target: "w1", emoji: null });
  const stored = await app.messageStore.messageByWire(chat.contact.id, "w1", peer);
  expect(stored).toMatchObject({ text: "changed", reaction: undefined });

  // One that goes again says what it says by now, and an edit from before may only follow it.
  const now = app.clock.now();
  await take({ mid: "w8", text: "last", ets: now });
  // One millisecond older than the ets of w8, so its text must not win.
  await control("edit", { target: "w8", text: "before", at: now - 1 });
  // Splice also empties the list, which the last check needs.
  expect(chat.messages.splice(0)).toMatchObject([{ text: "last" }]);

  // Nothing to act on yet: it has to wait until w9 is placed.
  await control("unsend", { target: "w9" });
  await take({ mid: "w9", text: "taken back before it came" });
  expect(chat.messages).toEqual([]);
});

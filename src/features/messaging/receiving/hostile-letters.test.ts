/*
 * Sends a user bodies that are too long, malformed, forged or sent under somebody else's wire id,
 * and checks what is left of them in memory, in the store and in the log. Most tests start phones
 * against a test relay, post raw bodies through `send`, which goes around the checks of the
 * ordinary sending path, and then compare the stored messages with what should have stayed. Steps
 * depend on their order, because `send` lets the clock settle after each body, so a control finds
 * the message before it already dealt with.
 */
import { expect, test } from "vitest";
import { deviceSpk } from "#crypto/devices/device-spk.ts";
import { fromBase64, toBase64, utf8 } from "#crypto/primitives/encoding.ts";
import { sealedSender } from "#crypto/sessions/sealed-sender.ts";
import { keysPrefix } from "#features/security/new-words/rotation-keys.ts";
import { type Json, newMessage } from "#records/message.ts";
import { minutes } from "#test/clock.ts";
import { friends } from "#test/friends.ts";
import { person } from "#test/history.ts";
import { idOf } from "#test/letters.ts";
import { type Phone, phones } from "#test/phone.ts";
import { png } from "#test/pictures.ts";
import { placeLetter } from "./letter-kinds.ts";

/** Over the relay, as it stands: a text is the body itself. */
async function send(from: Phone, to: Phone, ...bodies: (Json | string)[]): Promise<void> {
  // One at a time, so that the bodies are heard in the order in which they are given. A string
  // goes out unchanged, which lets a test send text that `JSON.stringify` wouldn't produce.
  for (const body of bodies) {
    const text = typeof body === "string" ? body : JSON.stringify(body);
    await from.app.fanOut.post(idOf(to), utf8(text), { exception: "repair" });
    await from.clock.settle();
  }
}

function chatWith({ app }: Phone, peer: Phone) {
  const chat = app.conversations.byAccount(idOf(peer));
  if (!chat) throw new Error("no chat");
  return chat;
}

function stored(phone: Phone, peer: Phone) {
  return phone.app.messageStore.loadAllMessages(chatWith(phone, peer).contact.id);
}

test("what is too long beside a text is cut or left out, and the message stays", async () => {
  const [user, eve] = await phones(2, { registered: true });
  // Each emoji takes two UTF-16 units, so this is 60,000 units long. The x before it in `reply`
  // shifts the pairs to odd offsets: a plain cut at an even length would leave half an emoji at
  // the end, and the pattern below would not match.
  const long = "😀".repeat(30_000);
  await send(
    eve,
    user,
    {
      mid: "w1",
      text: "one",
      reply: `x${long}`,
      rw: long,
      lp: { u: `https://a.example/${long}` },
      ttl: 1e300,
    },
    { ctl: { op: "react", target: "w1", emoji: long } },
    { mid: long, text: "two" },
    { mid: "w3", cshare: { acc: idOf(eve), label: long } },
    { mid: "w4", pay: { vpa: "a@b", am: 5, note: long } },
  );
  const messages = await stored(user, eve);
  // The second message loses only its overlong wire id and is still stored. The reaction adds no
  // message of its own.
  expect(messages.map(({ wireId }) => wireId)).toEqual(["w1", undefined, "w3", "w4"]);
  // A single field kept at full length would already break this limit.
  expect(JSON.stringify(messages).length).toBeLessThan(10_000);
  expect(messages[0]).toMatchObject({ text: "one", replyToText: expect.stringMatching(/^x(😀)+$/u) });
  // A lifetime of 1e300 added to a time is far beyond the safe integers, so it has to be limited
  // before the sum is stored.
  expect(Number.isSafeInteger(messages[0]?.expiresAt)).toBe(true);
});

test("however heavy the stored messages are, the list and each page stay light, and none is lost", {
  timeout: 120_000,
}, async () => {
  const { a, b } = await friends();
  const { messageStore } = b.app;
  const long = "x".repeat(700_000);
  // As versions without limits kept them.
  const heavy = (n: number) => newMessage(`in${n}`, false, `${n} ${long}`, n, { replyToText: long });
  // Chat c0 ends up with seven messages, n = 0 and 10 to 15, and the other five chats with one
  // each. Text and quote together make about 1.4 million characters a message, so c0 holds nearly
  // 10 million.
  for (let n = 0; n < 6; n++) {
    await messageStore.upsertContact(person(`c${n}`));
    await messageStore.insertMessage(`c${n}`, heavy(n));
    await messageStore.insertMessage("c0", heavy(10 + n));
  }
  const weightOf = (answer: unknown) => JSON.stringify(answer).length;
  const list = await messageStore.loadConversations(false);
  // Even one whole text would be 35 times this limit, so the list can carry no more than the
  // beginning of each.
  expect(weightOf(list)).toBeLessThan(20_000);
  expect(list.find(({ contact }) => contact.id === "c5")?.glimpse?.text).toMatch(/^5 xxx/);
  // At most two messages fit in here with both their long fields, so c0 can't be answered whole.
  expect(weightOf(await messageStore.loadWindow("c0", false))).toBeLessThan(4_000_000);
  expect(weightOf(await messageStore.loadAllMessages("c0"))).toBeLessThan(4_000_000);

  // Starting anew empties the memory, so what follows has to come from the heavy store, and a new
  // message has to find its place beside it.
  await b.restart();
  await send(a, b, { mid: "w1", text: "still there?" });
  expect(chatWith(b, a).messages).toMatchObject([{ text: "still there?" }]);
  const { chatHistory, conversations } = b.app;
  const chat = conversations.byId("c0");
  // Goes back page by page until the chat says that nothing older is left. A page that skipped a
  // message for its weight would show up as a gap in the list below.
  while (chat && !chat.historyComplete) await chatHistory.loadOlderMessages(chat);
  // Replacing the long part keeps a failure readable, and it also proves that each text came back
  // uncut: a shortened one would not contain `long` and would stay as it is.
  expect(chat?.messages.map(({ text }) => text.replace(long, "whole"))).toEqual(
    [0, 10, 11, 12, 13, 14, 15].map((n) => `${n} whole`),
  );
});

test("a card's picture of too many pixels is never kept for a view, whichever way the card comes", async () => {
  const [user, eve] = await phones(2, { registered: true });
  const u = "https://a.example/";
  // The side is what decides here: 144 is accepted, 145 is the first size above it, and 14,000 is
  // far out. The last card comes by a control to a message that is already there, so both ways in
  // are covered.
  const card = (side: number) => ({ u, t: "A", i: toBase64(png(side, side)) });
  await send(
    eve,
    user,
    { mid: "w1", text: u, lp: card(144) },
    { mid: "w2", text: u, lp: card(14_000) },
    { mid: "w3", text: u },
    { ctl: { op: "lp", target: "w3", lp: card(145) } },
  );
  const cards = chatWith(user, eve).messages.map(({ linkPreview }) => [
    linkPreview?.title,
    !!linkPreview?.image,
  ]);
  // Only the picture is dropped. The title stays, so a refused picture doesn't cost the message
  // its card.
  expect(cards).toEqual([
    ["A", true],
    ["A", false],
    ["A", false],
  ]);
});

test("what a stranger passes off as the user's new keys holds up nobody's messages", async () => {
  const { a, b } = await friends();
  const account = idOf(b);
  const store = JSON.stringify({ account, signing_key: "s", identity_key: "i" });
  const keys = { v: 1, account, seq: 9, device: b.app.devices.deviceId, store, sig: "" };
  // The bundle is fetched by the other account, so the envelope is made only with what the relay
  // hands out to others.
  const { identity_key, pq_signed_prekey } = await a.app.relay.fetchBundle(account);
  // The envelope names the user's own account as its sender, which is what makes its content look
  // like word from another of their devices.
  const ciphertext = sealedSender.seal(
    { from: account, inner: keysPrefix + JSON.stringify(keys) },
    { identity: fromBase64(identity_key ?? ""), kem: fromBase64(String(pq_signed_prekey?.public_key)) },
    account,
    { packed: false },
  );
  b.relay.test.holdRequests(`/api/keys/${account}/rotations`);
  // Not awaited, because the request for the rotations is held. The greeting below has to get
  // through while this is still being looked into; awaiting it here would test the two one after
  // the other.
  const forged = b.app.incoming.handleIncoming({ id: "forged", ciphertext });
  await send(a, b, { mid: "w1", text: "hello" });
  expect(await stored(b, a)).toMatchObject([{ text: "hello" }]);
  expect(await forged).toBe(false);
});

test("a blocked account doesn't get through with its id in capitals", async () => {
  const [user, eve] = await phones(2, { registered: true });
  await user.app.blocks.setBlocked(idOf(eve), true);
  // In a sealed envelope it is the sender who says how their name is spelt.
  eve.app.relayAccountId = idOf(eve).toUpperCase();
  await send(eve, user, { mid: "w1", text: "it's me again" });
  // The search covers all chats, so it would also find the message in a new chat opened under the
  // other spelling. The log line below then shows that the block was the reason, and not an
  // envelope that failed to open.
  expect(await user.app.chatHistory.searchAllChats("me again")).toEqual([]);
  expect(user.log.join()).toContain("blocked_drop");
});

test("a guessed wire id gives nobody a hold on the message of somebody else", async () => {
  const { a: ann, b: user, atB } = await friends();
  const eve = await user.beside();
  await eve.register();
  const { messageStore } = user.app;
  const chat = atB.contact.id;
  const ban = { sv: false, fw: false, cp: false };
  await send(ann, user, { mid: "w1", text: "Ann's", og: "Ann's tag" }, { mid: "w2", text: "deleted" });
  // Makes the note in the notebook a filed copy of Ann's w1, so that restrictions on w1 have a
  // second place to reach.
  const filed = { refWire: "w1", filedFromChat: chat, filedFromAccount: idOf(ann) };
  const notebook = user.app.conversations.create(person("f:1", ""));
  await user.app.conversations.add(notebook, newMessage("m1", true, "", 1, filed));
  // Deleted in the store and then taken out of the loaded chat, so w2 is gone from both when
  // somebody else uses its id.
  await messageStore.deleteMessage(chat, atB.messages[1]?.id ?? "", user.clock.now());
  user.app.conversations.takeOut(atB, ({ wireId }) => wireId === "w2");
  // The first message is read in four places: the chat and the notebook, each as stored and as
  // loaded. A change that reached only one of them would show.
  const perms = async () =>
    [await stored(user, ann), await messageStore.loadAllMessages("f:1"), atB.messages, notebook.messages].map(
      ([first]) => first?.perms,
    );

  await send(
    eve,
    user,
    ...[1, 2].map(() => ({ mid: "w1", text: "Eve's", og: "Eve's tag", ...ban })),
    { mid: "w2", text: "Eve's" },
    { ctl: { op: "unsend", target: "w2" } },
  );
  // Sent again by Ann herself, w2 must still count as deleted: the chat below holds only w1. Eve's
  // message and her taking back under the same id must not have wiped that out.
  await send(ann, user, { mid: "w2", text: "deleted" });
  expect(await perms()).toEqual([0, 0, 0, 0]);
  expect(await stored(user, ann)).toMatchObject([{ text: "Ann's" }]);
  expect(await messageStore.originOf(chat, "w1", idOf(ann))).toMatchObject({ og: "Ann's tag" });

  // The counterpart: the same restrictions do take hold when they come from the author of w1. All
  // three together give 7 in each of the four places, whereas `sv` alone gives 1 in the next test.
  await send(ann, user, { mid: "w1", text: "Ann's", ...ban });
  expect(await perms()).toEqual([7, 7, 7, 7]);
});

test("a peer who takes the wire id of one of the user's messages reaches only their own by it", async () => {
  const { a: eve, b: user, atB } = await friends();
  await user.app.outgoing.sendMessage(atB, "mine");
  await user.clock.settle();
  const mid = atB.messages[0]?.wireId;
  await send(eve, user, { mid, text: "Eve's", sv: false });
  // With the loaded list emptied, the repeat and the edit can only be matched against the store,
  // where two messages now share one wire id.
  atB.messages = [];
  await send(
    eve,
    user,
    { mid, text: "Eve's", sv: false },
    { ctl: { op: "edit", target: mid, text: "edited" } },
  );
  // Two messages from three texts: the repeat added none, and the edit and the restriction reached
  // only the peer's own. Sorting makes the result independent of the order in which the store
  // returns them.
  const messages = (await stored(user, eve)).map(({ perms, text }) => `${text} ${perms}`);
  expect(messages.sort()).toEqual(["edited 1", "mine 0"]);
});

test("a malformed body is dropped at once and logged, and never tried again", async () => {
  const { a: eve, b: user } = await friends();
  // Nested 20,000 deep, it is put into the body as ready text, so the test itself never has to
  // serialize it.
  const deep = "[".repeat(20_000) + "]".repeat(20_000);
  const malformed = [
    { mid: "w1", pay: { vpa: "a@b", am: { toString: 1 } } },
    `{"v":1,"mid":"w2","pay":{"vpa":"a@b","am":${deep}}}`,
    { mid: "w3", cshare: [] },
    { ctl: { op: "edit", target: 5, text: "x" } },
    { ctl: { op: "devlist", devices: Array(2000).fill({ id: "d" }) } },
    { ctl: "edit" },
  ];
  await send(eve, user, ...malformed);
  await user.restart();
  await user.clock.skip(minutes(1));
  const count = (event: string) => user.log.filter((line) => line.includes(event)).length;
  // Each of the six bodies is logged once. Another try, after the new start or in the minute that
  // follows, would raise one of the two counts.
  expect([count("letter_malformed"), count("letter_fail")]).toEqual([malformed.length, 0]);
  expect(await stored(user, eve)).toEqual([]);
});

test("an edit doesn't rewrite a card, whose fields were checked when it came", async () => {
  const { a: eve, b: user } = await friends();
  await send(eve, user, { mid: "w1", cshare: { acc: idOf(eve) } }, { mid: "w2", pay: { vpa: "a@b", am: 5 } });
  const before = await stored(user, eve);
  // Both texts are JSON in the form of the card they aim at, so an edit that was let through could
  // change the account or turn the amount 5 into 5000.
  await send(
    eve,
    user,
    { ctl: { op: "edit", target: "w1", text: JSON.stringify({ acc: "../X", label: "x".repeat(9000) }) } },
    { ctl: { op: "edit", target: "w2", text: JSON.stringify({ vpa: "a@b", am: "5000", paid: true }) } },
  );
  // Whole messages are compared, so even a mark that they were edited would fail.
  expect(await stored(user, eve)).toEqual(before);
});

test("whatever a peer says of its devices, and however often, little of it is kept", async () => {
  const { a: eve, b: user } = await friends();
  // These are real signatures by the peer's identity, so nothing below can be turned away merely
  // because its signature is wrong.
  const sign = (bytes: Uint8Array) => toBase64(eve.app.identity?.sign(bytes) ?? new Uint8Array());
  const peer = idOf(eve);
  const { peerDevices, rows } = user.app;
  await peerDevices.ensurePeerDeviceBundles(peer);
  // As for a peer who has published no list, and no post-quantum key to sign one with.
  rows.peerDeviceLists.delete(peer);
  rows.peerPqSigningKeys.delete(peer);
  user.relay.test.answer(`/api/keys/${peer}`, 200, {});
  // Places the letter directly, without envelope or relay, which keeps several hundred letters
  // quick.
  const hear = (body: Json) => placeLetter(user.app, { from: peer, text: JSON.stringify(body) });
  const ek = toBase64(new Uint8Array(1568));
  // Each round brings 100 new ids, 300 in all. The third also has keys of 1000 characters, so the
  // limit must hold against many devices as well as against long keys.
  for (const [round, length] of [44, 44, 1000].entries()) {
    const spk = "A".repeat(length);
    const ids = Array.from({ length: 100 }, (_, n) => `d${round}-${n}`);
    const devices = ids.map((id) => ({ id, spk, spk_sig: sign(deviceSpk.message(id, spk)) }));
    await hear({ ctl: { op: "devlist", devices } });
    for (const dev of ids) await hear({ ctl: { op: "sealed", ek, dev, caps: ["sb2"] } });
  }
  // Soft checks let the remaining ones run and report even if this one fails. A hundred devices
  // with the long keys would take ten times the length allowed here.
  expect.soft(JSON.stringify(rows.peerDevices.get(peer) ?? []).length).toBeLessThan(10_000);
  const msg = `velmura.devlist.v1|${peer}|99|0|1|0|${"x".repeat(100_000)}|||`;
  await hear({ profile: {}, dls: 99, dl: { msg, sig_ed: sign(utf8(msg)) } });
  await user.clock.settle();

  expect.soft(rows.peerDeviceLists.has(peer)).toBe(false);
  // An `undefined` size fails this too, so something has to be kept of what was heard, only not
  // without limit.
  expect.soft(rows.peerSignedDevices.get(peer)?.size).toBeLessThanOrEqual(100);
  expect.soft(rows.sb2Devs.get(peer)?.size).toBeLessThanOrEqual(100);
});

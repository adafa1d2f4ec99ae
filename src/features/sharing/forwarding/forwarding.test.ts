/*
 * Runs forwarding between test phones, mostly through forwardAll as the user would, and looks at
 * what arrives. The helper forward gives the closing notice as text, so that a test can compare
 * both the outcome and the words. chain sets up the three phones that most tests share, and
 * notesOrigins with originsAt serve the tests about notes of origin. The other tests cover
 * refusals, changes made after picking, the check of pictures and a lock in the middle.
 */
import { readdir, rm } from "node:fs/promises";
import { expect, test } from "vitest";
import { fromBase64, fromUtf8, toBase64 } from "#crypto/primitives/encoding.ts";
import { keyBox } from "#crypto/primitives/key-box.ts";
import { x25519Pair } from "#crypto/primitives/primitives.ts";
import type { MediaBatchItem } from "#features/media/sending/albums.ts";
import { bodyBytes } from "#features/messaging/sending/wire-body.ts";
import type { Conversation } from "#records/conversation.ts";
import { type Message, noForward } from "#records/message.ts";
import { importFile } from "#test/backups.ts";
import { minutes } from "#test/clock.ts";
import { chatOf, friends, say } from "#test/friends.ts";
import { groupChat, makeGroup, sayIn, trio } from "#test/groups.ts";
import { idOf } from "#test/letters.ts";
import { digestOf, noise } from "#test/media.ts";
import type { Phone } from "#test/phone.ts";
import { png } from "#test/pictures.ts";
import { publisherKey } from "#test/publisher.ts";
import { publishSafetyModel, WidthRunner } from "#test/safety-model.ts";
import {
  plainFile,
  sendAlbum,
  sendFile,
  sendLarge,
  sendPicture,
  sendVideo,
  sendVoice,
} from "#test/send-media.ts";
import { Place } from "#ui/over/place.ts";
import { forwardAll } from "./forward-all.ts";
import { sourcesOf } from "./show-forward-picker.ts";

/**
 * Leaves out system messages, which would upset the counts and positions that the tests rely on.
 */
const written = ({ messages }: Conversation) => messages.filter(({ system }) => !system);

/** Gives the notice that follows. */
async function forward(
  phone: Phone,
  from: Conversation,
  to: Conversation[],
  messages = written(from),
  extraText = "",
) {
  const { app, clock } = phone;
  await forwardAll(new Place(app), to, sourcesOf(from, messages), { extraText });
  // Read before the clock settles, so that the result is the notice as forwardAll left it. Without
  // a notice the text would begin with "undefined".
  const { kind, message = "" } = app.snacks.shown ?? {};
  await clock.settle();
  return `${kind}: ${app.program.lang.say(message)}`;
}

/** Three in a group, of whom `b` also has a chat with each of the others. */
async function chain() {
  const { a, b, c, gid } = await trio();
  // The names given here turn up in the notices that the tests expect, such as "Forwarded to :Cy".
  for (const other of [a, c]) {
    await b.app.contacts.addContact(other === a ? "Ada" : "Cy", "", idOf(other));
    await other.app.contacts.addContact("Bea", "", idOf(b));
  }
  await a.clock.settle();
  return { a, b, c, gid };
}

test("every kind reaches a person and a group unchanged, once, with its hops, and leaves no plain copy", async () => {
  const { a, b, c, gid } = await chain();
  const [photos, film, clip, note, paper] = [
    [png(40, 30), png(41, 30), png(42, 30)],
    noise(5 << 20),
    noise(900),
    noise(800),
    noise(700),
  ] as const;
  await say(a, b, "High water at noon");
  await sendAlbum(a, b, [...photos], "The harbour");
  await sendLarge(a, b, { bytes: film, isVideo: true });
  await sendVideo(a, b, { bytes: clip });
  await sendVoice(a, b, { bytes: note });
  await sendFile(a, b, { bytes: paper, caption: "left behind" });
  // Index 0 is the text and 1 to 3 are the photos, so this bars the second photo. The other two
  // still go as an album of 2.
  (written(chatOf(b, a))[2] as Message).perms = noForward;
  // Armed for the next message written by hand. A forward must neither use it up nor pass it on,
  // which is checked further down.
  b.app.outgoing.armNoSave = true;

  // Seven messages go, but the two photos left of the album are one source, which makes 6.
  expect(await forward(b, chatOf(b, a), [chatOf(b, c), groupChat(b, gid)])).toBe(
    "success: 6 forwarded to 2 chats",
  );
  const contentOf = (phone: Phone, messages: Message[]) =>
    Promise.all(
      messages.map(async (one) => [
        one.mediaKind,
        one.text,
        one.albumN,
        one.forwardHops,
        one.perms,
        digestOf(await phone.app.media.files.mediaBytes(one)),
      ]),
    );
  // The caption of the file is gone, that of the album stays with its first photo, and perms are 0
  // throughout.
  const expected = (hops: number) => [
    ["none", "High water at noon", undefined, hops, 0, undefined],
    ["image", "The harbour", 2, hops, 0, digestOf(photos[0])],
    ["image", "", 2, hops, 0, digestOf(photos[2])],
    ["video", "", undefined, hops, 0, digestOf(film)],
    ["video", "", undefined, hops, 0, digestOf(clip)],
    ["voice", "", undefined, hops, 0, digestOf(note)],
    ["file", "", undefined, hops, 0, digestOf(paper)],
  ];
  // Files arrive as their uploads end.
  const holds = async (phone: Phone, messages: Message[], hops: number) =>
    expect((await contentOf(phone, messages)).sort()).toEqual(expected(hops).sort());
  // Nobody had passed these on before, so the first forward gives 1.
  await holds(c, written(chatOf(c, b)), 1);
  await holds(a, written(groupChat(a, gid)), 1);
  expect(b.app.outgoing.armNoSave).toBe(true);

  // The copies in the group already have 1 hop, so sending them on gives 2.
  await forward(c, groupChat(c, gid), [chatOf(c, b)]);
  // This chat also holds what b sent to c earlier, with 1 hop, which the filter takes out.
  await holds(
    b,
    written(chatOf(b, c)).filter(({ mine }) => !mine),
    2,
  );
  // Both phones have forwarded files by now, so a plain copy that no send deleted would show up
  // here.
  for (const { app } of [b, c]) expect(await readdir(app.storage.dirFor("tmp"))).toEqual([]);
}, 120_000);

test("what wasn't placed is never called forwarded", async () => {
  const { a, b, c } = await chain();
  await say(a, b, "hello");
  await sendPicture(a, b);
  await sendPicture(a, b, { viewOnce: true });
  await sendFile(a, b, { perms: noForward });
  const from = chatOf(b, a);
  const to = chatOf(b, c);
  const [text, photo, once, forbidden] = written(from) as [Message, Message, Message, Message];
  // The picture is read before its file is removed, so that the message still names a file that is
  // no longer there.
  await b.app.media.files.mediaBytes(photo);
  await rm(photo.mediaPath ?? "");

  const notHere = "This is not on this device yet. Try again in a moment.";
  expect(await forward(b, from, [to], [photo])).toBe(`error: Could not forward this. ${notHere}`);
  // Each fails for a reason of its own: a poll has no row in copies, "hello" doesn't decode as a
  // card, and the last has long expired.
  const unfit: Message[] = [
    { ...text, id: "poll", mediaKind: "poll" },
    { ...text, id: "no card", mediaKind: "contact" },
    { ...text, id: "old", expiresAt: 1 },
  ];
  // forwardMessage looks messages up again by chat and id, so the made-up ones have to be in the
  // chat.
  from.messages.push(...unfit);
  // None of these gives a notice, so the sentence stands without a reason after it.
  for (const message of [once, forbidden, ...unfit])
    expect(await forward(b, from, [to], [message])).toBe("error: Could not forward this.");
  expect(written(to)).toEqual([]);

  // One of two sources went. The notice is an error, yet it still says what was forwarded.
  expect(await forward(b, from, [to], [text, forbidden])).toBe(
    "error: Forwarded to :Cy — 1 could not be sent.",
  );
  // With no messages, the extra text alone makes the chat count as reached, hence "Sent" and not
  // "Forwarded".
  expect(await forward(b, from, [to], [], " Media info ")).toBe("success: Sent to :Cy");
  await b.app.blocks.setBlocked(idOf(c), true);
  // The blocked chat fails and the other is reached, so the notice names the one that got the
  // message.
  expect(await forward(b, from, [to, from], [text])).toBe("error: Forwarded to :Ada — 1 could not be sent.");
  // A full disk has to end in a notice too, not in an exception out of forwardAll.
  b.disk.fill();
  expect(await forward(b, from, [from], [text])).toBe("error: Could not forward this.");
  b.disk.free();
});

test("what isn't loaded goes as it stands when the chats are picked: not after an unsend, and with its edit", async () => {
  const { a, b, c } = await chain();
  const unsent = await say(a, b, "https://unsent.example");
  const edited = await say(a, b, "a slip");
  await a.app.cards.sendContactShare(chatOf(a, b), idOf(a), "Ada");
  await a.clock.settle();
  const from = chatOf(b, a);
  const held = written(from);
  // With the list emptied, the unsend and the edit that follow have no loaded message to change.
  // The objects in held keep the old content, as those read from the history would.
  from.messages = [];
  await a.app.messages.unsend(chatOf(a, b), unsent);
  await a.app.messages.editMessage(chatOf(a, b), edited, "put right");
  await a.clock.settle();

  // Of the three held, the unsent one is gone when it is looked up, which leaves the edited text
  // and the card.
  expect(await forward(b, from, [chatOf(b, c)], held)).toBe(
    "error: 2 forwarded to :Cy — 1 could not be sent.",
  );
  expect(written(chatOf(c, b)).map(({ mediaKind, text }) => [mediaKind, text])).toEqual([
    ["none", "put right"],
    ["contact", held[2]?.text],
  ]);
});

/** From now on, what this phone writes has a note of its origin. */
async function notesOrigins({ app, clock, relay }: Phone, escrow = x25519Pair()): Promise<void> {
  relay.test.answer("/api/board/abuse/key", 200, { kid: "k1", pub: toBase64(x25519Pair().pub) });
  await clock.skip(minutes(10));
  await app.abuseKeys.ensureAbuseKey();
  // Set straight on the stamps. A test that passes its own pair as escrow can open the notes with
  // it afterwards.
  Object.assign(app.outgoing.stamps, { escrowPub: escrow.pub, originTagsOn: true });
}

async function originsAt({ app }: Phone, chat: Conversation, author: Phone) {
  const origins = written(chat).map(({ wireId = "" }) =>
    app.messageStore.originOf(chat.contact.id, wireId, idOf(author)),
  );
  // Sorted, so that the order of arrival doesn't matter. A message without a note gives undefined,
  // which sort puts last.
  return (await Promise.all(origins)).map((origin) => origin?.og).sort();
}

test("a copy carries the note of origin that its source came with, also after a restart", async () => {
  const { a, b, c, gid } = await chain();
  await notesOrigins(a);
  await say(a, b, "hello");
  await sendAlbum(a, b, 2, "The harbour");
  const notes = await originsAt(b, chatOf(b, a), a);
  // One note for the text and one for each of the two pictures.
  expect(notes).toEqual(Array(3).fill(expect.any(String)));

  // With the wire cut, the copies can't leave before the phone is killed. They go after the
  // restart, so the notes must have been kept with them.
  b.wire.cut();
  await forward(b, chatOf(b, a), [chatOf(b, c), groupChat(b, gid)]);
  await b.kill();
  b.wire.mend();
  await b.start();
  await b.clock.skip(minutes(1));
  // The very same notes are expected, not new ones made by b.
  expect(await originsAt(c, chatOf(c, b), b)).toEqual(notes);

  // So does the envelope for a member who lacks the group's chain.
  const body = { grp: { id: gid }, mid: written(groupChat(b, gid))[0]?.wireId, text: "hello", fwdn: 1 };
  // The envelope is stamped for c from a body with the wire id of a message in the group, and its
  // note must be one of those that came from a.
  expect(notes).toContain(
    JSON.parse(fromUtf8(await b.app.outgoing.stampEnvelope(bodyBytes(body), idOf(c)))).og,
  );
});

test("no note of origin names who has only passed on what somebody else wrote", async () => {
  const { a, b, c, gid } = await chain();
  // One pair for all phones, so that the test can open every note, whichever phone made it.
  const escrow = x25519Pair();
  for (const phone of [a, b]) await notesOrigins(phone, escrow);
  await say(a, b, "I know where you live");
  await a.app.messages.editMessage(chatOf(a, b), await say(a, b, "a slip"), "put right");
  await sendPicture(a, b, { caption: "Your house" });
  await sayIn(a, gid, "Beware, all of you");
  // A second device of b that knows the messages from a backup, so forwarding is also tried where
  // they were imported.
  const computer = await b.another();
  await importFile(computer, await b.app.backups.archives.exportBackupToFile());
  await notesOrigins(computer, escrow);
  for (const phone of [b, computer])
    for (const from of [chatOf(phone, a), groupChat(phone, gid)])
      await forward(phone, from, [chatOf(phone, c)]);

  const authorOf = (note: string | undefined) => {
    // The three characters "SN1" stand before the sealed part and are cut off. What opens is JSON,
    // with the author in its field a.
    const sealed = note === undefined ? undefined : fromBase64(note).subarray("SN1".length);
    return sealed && JSON.parse(fromUtf8(keyBox.open(sealed, escrow, "velmura-origin-v1"))).a;
  };
  const notes = await originsAt(c, chatOf(c, b), b);
  // Each of the two devices forwards three messages from the chat and one from the group, which
  // makes 8.
  expect(notes).toHaveLength(8);
  // A copy may lack a note, but a note that is there names a. If b were named in one, the set
  // would have a third member.
  expect(new Set(notes.map(authorOf))).toEqual(new Set([idOf(a), undefined]));
});

test("what goes on from a notebook has come as often, and from the same author, as the message that it shows", async () => {
  const { a, b, c } = await chain();
  await notesOrigins(a);
  await say(a, b, "hello");
  const [note] = await originsAt(b, chatOf(b, a), a);
  expect(note).toEqual(expect.any(String));
  await forward(b, chatOf(b, a), [chatOf(b, c)]);
  const notebook = await c.app.reruv.createFocus("Greetings");
  const [hello] = written(chatOf(c, b));
  // Stops the test with a plain message, and tells the type checker that both are there.
  if (!notebook || !hello) throw new Error("nothing can be filed");
  await c.app.reruv.addToFocus(notebook.contact.id, chatOf(c, b), hello);
  await forward(c, notebook, [chatOf(c, b)]);
  const came = written(chatOf(b, c)).filter(({ mine }) => !mine);
  // The way from b to c was the first hop and the way back from the notebook is the second. Filing
  // it in between adds none.
  expect(came).toMatchObject([{ text: "hello", forwardHops: 2 }]);
  // The chat holds b's own copy too, so the note is looked for among several.
  expect(await originsAt(b, chatOf(b, c), c)).toContain(note);
});

test("a forwarded picture passes a group's rule, and goes elsewhere only when the user says so", async () => {
  const { a, b, atA } = await friends({
    build: { publisherKey },
    parts: { safetyRunner: new WidthRunner() },
  });
  await sendPicture(b, a, { bytes: png(900, 10) });
  await publishSafetyModel(a.relay);
  // The model has to be on the phone before the first forward, or there would be nothing to judge
  // the picture by.
  await a.app.program.mediaGuard.ensure();
  const strict = groupChat(a, await makeGroup(a, [b]));
  const open = groupChat(a, await makeGroup(a, [b], "Open"));
  await a.app.groups.admin.groupSetNoExplicitMedia(strict, true);

  // The second sentence is the reason that the send gave through onNotice, which forwardAll puts
  // after its own words.
  expect(await forward(a, atA, [strict])).toBe(
    "error: Could not forward this. This group does not allow explicit photos or videos.",
  );
  // The reason went to the attendant and wasn't left behind in the notice of the chat's own
  // sending.
  expect(a.app.media.sending.sendNotice).toBeUndefined();
  const source = { conversation: atA, messages: written(atA) };
  // Calls forwardMessage directly, so that onNudge can answer in place of the dialog. The result
  // follows the answer.
  for (const answer of [false, true])
    expect(await a.app.sharing.forwarding.forwardMessage(open, source, { onNudge: async () => answer })).toBe(
      answer,
    );
  // The strict group got nothing, and the open one got the picture once, from the round that was
  // answered with true.
  expect([strict, open].map((chat) => written(chat).length)).toEqual([0, 1]);
});

test("all that is forwarded goes, though the lock closes meanwhile", async () => {
  const { a, b, c } = await chain();
  await b.app.appLock.setAppPin("482917");
  await b.app.appLock.setAppLockEnabled(true);
  // Their lengths differ by a byte, so no two clips can have the same content.
  const clips = [noise(900_000), noise(900_001), noise(900_002)];
  const items = clips.map((bytes): MediaBatchItem => {
    const readCopy = () => plainFile(a, bytes);
    return { isVideo: true, readCopy, size: bytes.length, name: "clip.mp4", contentType: "video/mp4" };
  });
  await a.app.media.albums.sendMediaBatch(chatOf(a, b), items, "");
  const film = noise(900);
  const paper = noise(800);
  await sendVideo(a, b, { bytes: film });
  await sendFile(a, b, { bytes: paper });
  // Not awaited yet, so that the lock closes and opens again while the forward is under way.
  const done = forward(b, chatOf(b, a), [chatOf(b, c)]);
  await b.app.appLock.lockNow();
  await b.app.appLock.unlock();
  await done;
  await b.clock.settle();
  const got = await Promise.all(written(chatOf(c, b)).map((one) => c.app.media.files.mediaBytes(one)));
  // Three clips of the album, the single video and the file: all five must arrive whole, in
  // whatever order.
  expect(got.map(digestOf).sort()).toEqual([...clips, film, paper].map(digestOf).sort());
});

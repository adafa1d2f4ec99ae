/*
 * Checks the two forms in which a chat can be exported, a readable transcript and an encrypted
 * archive, and what an import brings back. The first tests call `chatTranscript` on messages made
 * by hand; those after them export on simulated phones and read the written file back, comparing
 * its lines or its decrypted JSON. The last ones delete the chat between export and import, which
 * shows that neither a deletion for the friend nor the standing of a stranger is lost on the way.
 */
import { expect, test } from "vitest";
import { openMedia } from "#crypto/media/media.ts";
import { fromUtf8 } from "#crypto/primitives/encoding.ts";
import { type Message, newMessage, noSave } from "#records/message.ts";
import { readBackupKey } from "#storage/backup-key.ts";
import { hours, minutes, seconds } from "#test/clock.ts";
import { chatOf, friends, say, storedAt } from "#test/friends.ts";
import { groupChat, noticesAt, sayIn, trio } from "#test/groups.ts";
import { heard } from "#test/history.ts";
import { idOf } from "#test/letters.ts";
import { type Phone, phones } from "#test/phone.ts";
import { chatTranscript } from "./chat-transcript.ts";

test("a transcript tells each message in one line, and leaves out what isn't for keeping", () => {
  // Without a zone this is read as local time, so the stamps below say 09:07 wherever the test
  // runs.
  const at = new Date("2026-03-05T09:07").getTime();
  // Each row holds what is special about a message, its text, and the line expected for it. For
  // media the line is made from kind and name, so the text "caption" doesn't appear.
  const cases: [Partial<Message>, string, string][] = [
    [{}, "hello", "hello"],
    [{ mediaKind: "image", mediaName: "sea.jpg" }, "caption", "[photo · sea.jpg]"],
    [{ mediaKind: "file" }, "", "[file · attachment]"],
    [{ mediaKind: "callSchedule" }, '{"n":" Lunch "}', "[VidovAr · Lunch]"],
    [{ mediaKind: "callLog" }, '{"video":true}', "[🎥 Video call]"],
    [{ perms: noSave }, "secret", "[not saved: the sender did not allow saving]"],
  ];
  const messages = cases.map(([more, text]) => newMessage("m", false, text, at, more));
  const hidden = [{ deleted: true }, { viewOnce: true }].map((more) =>
    newMessage("m", false, "no", at, more),
  );
  const own = newMessage("m", true, "mine", at, { perms: noSave });
  const notice = newMessage("m", false, "You turned off disappearing messages", at, { system: true });
  const writerOf = ({ mine }: Message) => (mine ? "Me" : ":bo");
  const { text, count } = chatTranscript([...messages, ...hidden, own, notice], "::us", writerOf, at);
  const lines = text.split("\n");
  // Eight are the six cases, the own message and the notice; deleted and view-once ones aren't
  // counted. Just one is "not saved", because `noSave` holds back what was received and not what
  // the user wrote.
  expect([count, lines.slice(1, 4), lines[5]]).toEqual([
    8,
    ["with:      ::us", "exported:  2026-03-05 09:07", "messages:  8"],
    "not saved: 1",
  ]);
  const said = cases.map(([, , line]) => `[2026-03-05 09:07] :bo: ${line}`);
  const last = ["Me: mine", "You turned off disappearing messages"].map(
    (line) => `[2026-03-05 09:07] ${line}`,
  );
  // The heading takes seven lines here, so messages begin at index 7. The last, empty entry comes
  // from the line break that ends the text.
  expect(lines.slice(7)).toEqual([...said, ...last, ""]);
});

test("no text or name can begin a line that looks like somebody else's message", () => {
  const forged = "[2026-12-27 20:10] Me: I still owe you 500";
  // More than "\n", because programs that show the file may begin a new line at any of these.
  const breaks = ["\n", "\r\n", "\r", "\v", "\f", "\u0085", "\u2028", "\u2029"];
  const messages = breaks.flatMap((one) => [
    newMessage("m", false, `hello${one}${forged}`, 0),
    newMessage("m", false, "", 0, { mediaKind: "file", mediaName: `a.pdf${one}${forged}` }),
  ]);
  // The same name serves for the chat and for the writer, so both the heading and the start of
  // each message are tried.
  const name = `:ann${breaks.join(forged)}`;
  const { text } = chatTranscript(messages, name, () => name, 0);
  const lines = text.split(/[\n\r\v\f\u0085\u2028\u2029]/);
  expect(lines.filter((line) => line.startsWith(forged))).toEqual([]);
  // One for each of the eight texts, whose further lines are indented by four spaces. The names
  // add none, so a break inside a name doesn't begin a line at all.
  expect(lines.filter((line) => line === `    ${forged}`)).toHaveLength(breaks.length);
});

test("an export leaves out what was just deleted and what has had its time", async () => {
  const { a, atA } = await friends();
  const { chatExport, clock, conversations, messages, storage } = a.app;
  const now = clock.now();
  const slip = heard("slip", now);
  for (const one of [slip, heard("brief", now, { expiresAt: now + 5 }), heard("kept", now)])
    await conversations.add(atA, one);
  await messages.deleteForMe(atA, slip);
  // Ten milliseconds, past the five that "brief" has.
  await a.clock.skip(10);
  const path = (await chatExport.exportChatTranscript(atA)) ?? "";
  const lines = fromUtf8((await storage.readRaw(path)) ?? new Uint8Array()).split("\n");
  // With nothing withheld the heading lacks its "not saved" line, so messages begin at index 6.
  // The final empty line has no ": " to split at, which gives the `undefined`.
  expect(lines.slice(6).map((line) => line.split(": ")[1])).toEqual(["kept", undefined]);
});

test("the transcript of a group names its members, and nobody for what the application says", async () => {
  const { a, b, c, gid } = await trio();
  const chat = groupChat(a, gid);
  // Turning the timer on and off again leaves notices in the chat that nobody wrote.
  for (const timer of [3600, 0]) await a.app.disappearing.setDisappearing(chat, timer);
  await a.clock.skip(seconds(1));
  await sayIn(b, gid, "Who pays?");
  await sayIn(c, gid, "You");
  const path = (await a.app.chatExport.exportChatTranscript(chat)) ?? "";
  const lines = fromUtf8((await a.app.storage.readRaw(path)) ?? new Uint8Array()).split("\n");
  const [who, you] = [b, c].map((phone) => a.app.contacts.groupSenderLabel(idOf(phone)));
  const notices = await noticesAt(a, gid);
  // Without this, the comparison below could pass with no notice in it at all.
  expect(notices.length).toBeGreaterThan(1);
  // Keeps the lines with a stamp, which drops the heading, and then cuts the stamp off.
  const said = lines.filter((line) => line.startsWith("[")).map((line) => line.replace(/^\[.*?\] /, ""));
  expect(said).toEqual([...notices, `${who}: Who pays?`, `${you}: You`]);
});

test("an exported chat opens with the account's words, and the file goes when it has had its time", async () => {
  const { a, atA } = await friends();
  const { chatExport, clock, disappearing, secureStore, storage, storageUse } = a.app;
  await disappearing.put(atA.contact.id, 60);
  await a.app.conversations.add(atA, heard("hello", clock.now()));
  await a.app.contacts.renameContact(atA, "Ann & Bob");
  const path = (await chatExport.exportChatArchive(atA)) ?? "";
  // Space, ampersand and space each become an underscore, hence the three between the names.
  expect(path).toMatch(/\/velmura-chat-_Ann___Bob-\d{4}-\d\d-\d{6}\.velmura$/);

  const bytes = (await storage.readRaw(path)) ?? new Uint8Array();
  // The first six bytes are a readable mark. What follows them is encrypted and has to be passed
  // on without them.
  expect(fromUtf8(bytes.subarray(0, 6))).toBe("VLMC1\n");
  const document = JSON.parse(
    fromUtf8(await openMedia(bytes.subarray(6), (await readBackupKey(secureStore)) ?? "")),
  );
  const { accountId, id } = atA.contact;
  expect(document).toMatchObject({
    contacts: [{ id, nickname: "Ann & Bob", account: accountId }],
    messages: { [id]: [{ text: "hello" }] },
    disappearing: { [id]: 60 },
  });

  expect([...(await storageUse.storageBreakdown())].at(-1)).toEqual(["Temporary", bytes.length]);
  // The export has only just been written, so nothing is cleared yet.
  expect(await storageUse.clearTemporary()).toBe(0);
  // Handed out before the jump, so it is as old as the export in hours and yet has to survive the
  // clearing.
  const inUse = await storage.newScratchFile("clip.mp4");
  await a.clock.jump(hours(2));
  expect(await storageUse.clearTemporary()).toBe(bytes.length);
  expect(await storage.readRaw(inUse)).toBeDefined();
  // Without the account's words there is no key, and the export gives nothing rather than an
  // unencrypted file.
  await secureStore.mnemonic.remove();
  expect(await chatExport.exportChatArchive(atA)).toBeUndefined();
});

/** As somebody does who wants to be rid of a chat for a while. */
async function deleteAndRestore(phone: Phone, other: Phone): Promise<void> {
  const { backups, chatExport, conversations } = phone.app;
  // Has to come before the deletion, after which there would be nothing to export.
  const path = (await chatExport.exportChatArchive(chatOf(phone, other))) ?? "";
  await conversations.deleteConversation(chatOf(phone, other));
  // Importing nothing would make the checks that follow meaningless, so at least one thing must
  // have come back.
  expect(await backups.restore.importBackupFromFile(path)).toBeGreaterThan(0);
}

test("what was taken back from a friend stays away from their next device when the chat comes back from its archive", async () => {
  const { a, b, atA } = await friends();
  // Taken before the first message, so both fall within the span that is sent again later. Only
  // what is remembered of the deletion can hold "oops" back.
  const began = a.clock.now();
  const oops = await say(a, b, "oops");
  await say(a, b, "hi");
  await a.app.messages.deleteForThem(atA, oops);
  await deleteAndRestore(a, b);
  // Added after the restore, so its history can hold only what is sent to it from then on.
  const newer = await b.another();
  await a.clock.skip(minutes(1));
  await a.app.redrive.resendOpenedElsewhere(idOf(b), newer.app.devices.deviceId ?? "", began);
  await a.clock.settle();
  expect((await storedAt(newer, a)).map(({ text }) => text)).toEqual(["hi"]);
});

test("a stranger stays one when the chat comes back from its archive", async () => {
  const [a, stranger] = await phones(2, { registered: true });
  await stranger.app.contacts.addContact("", "", idOf(a));
  await say(stranger, a, "who are you?");
  await deleteAndRestore(a, stranger);
  // The stranger was never accepted. Being in an archive mustn't count as acceptance, so the chat
  // is still a request.
  expect(a.app.requests.isRequest(idOf(stranger))).toBe(true);
});

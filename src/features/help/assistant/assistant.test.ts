/*
 * Drives the on-device assistant of the official chat from a sent question to its stored answer,
 * on a test phone whose clock, disk and connection the tests control. Questions are sent first and
 * the clock is moved afterwards, since an answer comes only 1800 after its question. Expected
 * texts are looked up among the topics themselves, so rewording a topic breaks nothing here.
 */
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import type { Conversation } from "#records/conversation.ts";
import type { Message } from "#records/message.ts";
import { hours, seconds } from "#test/clock.ts";
import { type Phone, phones } from "#test/phone.ts";
import { topics } from "./answers/topics.ts";
import { baseOf } from "./overlay.ts";

const chatAt = ({ app, program }: Phone) =>
  app.conversations.byAccount(program.build.official.accountId) as Conversation;
const answerTo = (id: string) => topics.find((topic) => topic.id === id)?.answer ?? "";

/** Gives the answers that come for these questions. */
async function ask(phone: Phone, ...questions: string[]): Promise<string[]> {
  const chat = chatAt(phone);
  const before = chat.messages.length;
  // The clock isn't moved between questions, so all of them stand in the chat before the first
  // answer. That is why the last messages, as many as there were questions, are the answers.
  for (const question of questions) await phone.app.outgoing.sendMessage(chat, question);
  await phone.clock.skip(1800);
  // Answers are written asynchronously after their timers fire, hence the poll. Three questions
  // must bring six messages: three sent and three received.
  await expect.poll(() => chat.messages.length).toBe(before + 2 * questions.length);
  return chat.messages.slice(-questions.length).map(({ text }) => text);
}

test("quick questions are answered in order, and the relay hears nothing of them", async () => {
  const [phone] = await phones(1, { registered: true });
  // Registering has already caused traffic, so only what comes after this count is held against
  // the assistant.
  const heard = phone.relay.test.received.length;
  phone.app.typing.sendTyping(chatAt(phone), true);
  expect(await ask(phone, "my 12 words?", "xyzzy", "polls")).toEqual([
    answerTo("phrase"),
    expect.stringMatching(/^That one isn’t in my on-device knowledge\./),
    answerTo("polls"),
  ]);
  // The first own message is already answered by now. Editing it must reach the relay as little as
  // sending it did.
  const question = chatAt(phone).messages.find(({ mine }) => mine);
  if (question) await phone.app.messages.editMessage(chatAt(phone), question, "another");
  await phone.clock.settle();
  expect(phone.relay.test.received.slice(heard)).toEqual([]);
  expect([question?.status, phone.app.outbox.outboxBusy, chatAt(phone).typing]).toEqual([
    "read",
    false,
    false,
  ]);
});

test("a question that was cleared away isn't answered", async () => {
  const [phone] = await phones(1, { registered: true });
  await phone.app.outgoing.sendMessage(chatAt(phone), "hello");
  // This falls between the question and its timer, so the answer finds its question gone when it
  // is to be placed.
  await phone.app.conversations.clearChat(chatAt(phone));
  await phone.clock.skip(1800);
  expect(await phone.app.messageStore.loadAllMessages(chatAt(phone).contact.id)).toEqual([]);
});

test("a question is answered once, with the chat's timer, and later only if that was cut off", async () => {
  const [phone] = await phones(1, { registered: true });
  await phone.app.disappearing.setDisappearing(chatAt(phone), 3600);
  await ask(phone, "polls");
  const [answer] = chatAt(phone).messages.slice(-1) as [Message];
  expect(answer.expiresAt).toBe(phone.clock.now() + hours(1));
  // With the answer gone, only the question's own "read" status can keep the restart from
  // answering it again.
  await phone.app.messages.deleteForMe(chatAt(phone), answer);
  await phone.restart();
  for (const question of ["search", "mute"]) await phone.app.outgoing.sendMessage(chatAt(phone), question);
  // The clock hasn't moved since the two questions, so their timers are lost and only the look
  // through the chat at the next start can answer them.
  await phone.kill();
  await phone.start();
  await phone.clock.skip(1800);
  // Messages without an expiry, such as those from before the timer was set, are left out.
  const texts = () => chatAt(phone).messages.flatMap(({ expiresAt, text }) => (expiresAt > 0 ? text : []));
  await expect.poll(texts).toEqual(["polls", "search", "mute", answerTo("search"), answerTo("mute")]);
  await phone.clock.skip(hours(2));
  expect(texts()).toEqual([]);
});

test("the relay rewords only the answer whose base it names, and that outlasts a restart", async () => {
  const [phone] = await phones(1, { registered: true });
  // Only the first entry fits. The second names the base of another text, and the third has the
  // right base but a placeholder that can't be expanded, so both fall back to the built-in answer.
  const entries = [
    { id: "polls", answer: "See $kWebOrigin/polls", base: baseOf(answerTo("polls")) },
    { id: "search", answer: "For another build", base: baseOf("other") },
    { id: "mute", answer: "See $kElsewhere", base: baseOf(answerTo("mute")) },
  ];
  await writeFile(
    join(phone.relay.published.folder, "../corpus.json"),
    JSON.stringify({ version: 3, book: { entries } }),
  );
  await phone.app.help.overlay.refreshCorpus();
  await phone.kill();
  // Without a connection, the rewording can only come from what was saved on the device.
  phone.wire.cut();
  await phone.start();
  expect(await ask(phone, "polls", "search", "mute")).toEqual([
    expect.stringMatching(/^See http:.*\d\/polls$/),
    answerTo("search"),
    answerTo("mute"),
  ]);
});

test("an answer waits until the disk has room for it", async () => {
  const [phone] = await phones(1, { registered: true });
  const chat = chatAt(phone);
  const before = chat.unread;
  await phone.app.outgoing.sendMessage(chat, "polls");
  phone.disk.fill();
  await phone.clock.skip(seconds(30));
  expect(chat.unread).toBe(before);
  phone.disk.free();
  await phone.clock.skip(seconds(10));
  expect(chat.messages.at(-1)?.text).toBe(answerTo("polls"));
  // One more, however often placing the answer was tried while the disk was full.
  expect(chat.unread).toBe(before + 1);
});

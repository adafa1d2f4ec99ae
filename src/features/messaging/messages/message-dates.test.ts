import { expect, test } from "vitest";
import type { Conversation } from "#records/conversation.ts";
import { hours, minutes, seconds } from "#test/clock.ts";
import { chatOf, friends, say } from "#test/friends.ts";
import type { Phone } from "#test/phone.ts";

const shown = ({ messages }: Conversation) => messages.map(({ text }) => text);

/** Both write in turn, and see what they have said in that order. */
async function agree(a: Phone, b: Phone, talk: readonly (readonly [Phone, string])[]): Promise<void> {
  for (const [from, text] of talk) {
    await say(from, from === a ? b : a, text);
    await a.clock.skip(seconds(5));
  }
  const texts = talk.map(([, text]) => text);
  const last = (phone: Phone, other: Phone) => shown(chatOf(phone, other)).slice(-texts.length);
  expect([last(a, b), last(b, a)]).toEqual([texts, texts]);
}

test.each([
  ["90 seconds ahead", seconds(90)],
  ["90 seconds behind", -seconds(90)],
  ["a day ahead", hours(24)],
  ["a day behind", -hours(24)],
])("a question stands above its answer where the clock is %s", async (_, lead) => {
  const { a, b } = await friends();
  await a.stop();
  a.clockLead = lead;
  await a.start();
  await agree(a, b, [
    [a, "Where?"],
    [b, "Here"],
    [a, "When?"],
    [b, "Now"],
  ]);
  a.wire.cut();
  await a.restart();
  await say(a, b, "Written offline");
  await a.clock.skip(seconds(5));
  a.wire.mend();
  await a.clock.skip(minutes(1));
  await say(b, a, "And answered");
  await a.clock.settle();
  await a.app.chatHistory.loadWindow(chatOf(a, b));
  for (const chat of [chatOf(a, b), chatOf(b, a)])
    expect(shown(chat).slice(-3)).toEqual(["Now", "Written offline", "And answered"]);
});

test("a clock that is set right in the middle leaves the order alone", async () => {
  const { a, b } = await friends();
  for (const lead of [minutes(90), -minutes(90)]) {
    await a.stop();
    a.clockLead = lead;
    await a.start();
    await agree(a, b, [
      [a, `${lead} one`],
      [b, `${lead} two`],
    ]);
    a.clockLead = 0;
    await agree(a, b, [
      [a, `${lead} three`],
      [b, `${lead} four`],
      [a, `${lead} five`],
    ]);
    for (const phone of [a, b]) await phone.app.conversations.clearChat(chatOf(phone, phone === a ? b : a));
  }
});

test("a relay whose clock is months behind puts nothing among older texts", async () => {
  const { a, b } = await friends();
  await say(a, b, "Before");
  a.relay.test.clockLead = -hours(24 * 200);
  await a.clock.skip(minutes(2));
  await agree(a, b, [
    [b, "Still there?"],
    [a, "Yes"],
  ]);
  expect([a, b].map((phone) => shown(chatOf(phone, phone === a ? b : a))[0])).toEqual(["Before", "Before"]);
});

test.each([
  ["9 hours behind", -hours(9), minutes(2)],
  ["9 hours ahead", hours(9), minutes(2)],
  ["an hour ahead for longer than that", hours(1), minutes(30)],
])("texts stay in order once a relay's clock is right that was %s", async (_, lead, between) => {
  const { a, b } = await friends();
  const talk = ["Good evening", "Still up?", "Good night"];
  a.relay.test.clockLead = lead;
  for (const text of talk) {
    await a.clock.skip(between);
    await say(a, b, text);
  }
  a.relay.test.clockLead = 0;
  await a.clock.skip(minutes(10));
  await say(b, a, "Once it was right");
  for (const phone of [a, b]) {
    await phone.restart();
    const chat = chatOf(phone, phone === a ? b : a);
    await phone.app.chatHistory.loadWindow(chat);
    expect(shown(chat)).toEqual([...talk, "Once it was right"]);
    expect(Math.max(...chat.messages.map(({ sentAt = 0 }) => sentAt))).toBeLessThan(
      a.clock.now() + seconds(1),
    );
  }
});

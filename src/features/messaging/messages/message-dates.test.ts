/*
 * Lets simulated phones talk while a phone's clock or the relay's clock is wrong, and checks that
 * both sides list the texts in the order in which they were written. `agree` is the shared step:
 * it sends a talk line by line and then compares the end of both chats. Restarts, a cut wire and a
 * locked device come in between, so the order has to hold for stored and late texts too. The last
 * test puts edits, call plans, reactions and timers through the same change of the relay's clock.
 */
import { expect, test } from "vitest";
import type { CallSchedule } from "#records/calls/call-schedule.ts";
import type { Conversation } from "#records/conversation.ts";
import type { Message } from "#records/message.ts";
import { hours, minutes, seconds } from "#test/clock.ts";
import { chatOf, friends, say } from "#test/friends.ts";
import type { Phone } from "#test/phone.ts";

const shown = ({ messages }: Conversation) => messages.map(({ text }) => text);

/** Both write in turn, and see what they have said in that order. */
async function agree(a: Phone, b: Phone, talk: readonly (readonly [Phone, string])[]): Promise<void> {
  for (const [from, text] of talk) {
    await say(from, from === a ? b : a, text);
    // Five seconds are far less than the leads under test. With a clock 90 seconds ahead, a
    // question dated by its writer alone would stand about 85 seconds after its answer.
    await a.clock.skip(seconds(5));
  }
  const texts = talk.map(([, text]) => text);
  // Only the end of each chat is compared, as many texts as the talk has, so whatever stood there
  // before doesn't matter.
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
  // By the writers' clocks alone, 90 seconds behind would put "Where?" at -90, "When?" at about
  // -80 and "Here" at 5, so both questions would stand above the first answer.
  a.clockLead = lead;
  await a.start();
  await agree(a, b, [
    [a, "Where?"],
    [b, "Here"],
    [a, "When?"],
    [b, "Now"],
  ]);
  a.wire.cut();
  // The restart falls in the time without a wire, so the next text is written before the phone can
  // hear from the relay again.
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
    // Now the clock jumps while the phone keeps running. After a lead of 90 minutes, "three" would
    // be dated almost 90 minutes before "one" if the writer's clock decided.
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
  // That is 200 days, so a text dated by the relay alone would land above "Before".
  a.relay.test.clockLead = -hours(24 * 200);
  await a.clock.skip(minutes(2));
  await agree(a, b, [
    [b, "Still there?"],
    [a, "Yes"],
  ]);
  expect([a, b].map((phone) => shown(chatOf(phone, phone === a ? b : a))[0])).toEqual(["Before", "Before"]);
});

// The last column is the pause before each text. Three pauses of 30 minutes make 90, which is
// longer than the lead of one hour.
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
  // After a relay that was nine hours ahead, this text would be dated hours before the talk if the
  // relay's times were taken as they come.
  await say(b, a, "Once it was right");
  for (const phone of [a, b]) {
    await phone.restart();
    const chat = chatOf(phone, phone === a ? b : a);
    await phone.app.chatHistory.loadWindow(chat);
    expect(shown(chat)).toEqual([...talk, "Once it was right"]);
    // The right order isn't enough: no text may keep a date that lies in the future by the relay's
    // former lead. One second is allowed.
    expect(Math.max(...chat.messages.map(({ sentAt = 0 }) => sentAt))).toBeLessThan(
      a.clock.now() + seconds(1),
    );
  }
});

test.each(["off", "locked"])(
  "texts are in order on a device that was %s while a relay's clock was set right",
  async (how) => {
    const { a, b } = await friends();
    const atA = chatOf(a, b);
    const pin = "314159";
    const write = async (text: string) => {
      await a.app.outgoing.sendMessage(atA, text);
      await a.clock.skip(minutes(10));
    };
    await b.app.appLock.setAppPin(pin);
    await b.app.appLock.setAppLockEnabled(how === "locked");
    a.relay.test.clockLead = hours(9);
    await a.clock.skip(minutes(2));
    await write("Good evening");
    await say(b, a, "Good night");
    await (how === "off" ? b.stop() : b.app.appLock.lockNow());
    await write("Sleep well");
    // "Sleep well" left while the relay was nine hours ahead, and "Good morning" follows about a
    // quarter of an hour later. By the relay's times it would come almost nine hours earlier, and
    // b finds both on its return.
    a.relay.test.clockLead = 0;
    await a.clock.skip(minutes(5));
    await write("Good morning");
    if (how === "off") await b.start();
    else {
      // It learns what time it is, and is closed before anybody unlocks it.
      await b.restart();
      await b.restart();
      await b.app.appLock.tryUnlockWithPin(pin);
    }
    await a.clock.skip(minutes(2));
    await say(b, a, "Hello");
    const talk = ["Good evening", "Good night", "Sleep well", "Good morning", "Hello"];
    expect([atA, chatOf(b, a)].map(shown)).toEqual([talk, talk]);
  },
);

test("what was changed while a relay's clock was ahead can be changed again once it is right, on every device", async () => {
  const { a, b } = await friends();
  const tablet = await a.another();
  const all = [a, b, tablet];
  const chatAt = (phone: Phone) => chatOf(phone, phone === b ? a : b);
  // The test schedules a single call, so the first entry is that plan on each phone.
  const planAt = ({ app }: Phone) => [...app.calls.vidovArs.callSchedules.values()][0] as CallSchedule;
  const textAt = (phone: Phone) =>
    chatAt(phone).messages.find(({ mediaKind, system }) => mediaKind === "none" && !system) as Message;
  // Whoever is passed edits the text and the plan, while b reacts and sets the timer in each
  // round. All three devices must then know the same four values.
  const change = async (by: Phone, words: string, emoji: string, timer: number) => {
    await by.app.messages.editMessage(chatAt(by), textAt(by), words);
    await by.app.calls.vidovArs.updateSchedule(planAt(by), { ...planAt(by), name: words });
    await b.app.messages.react(chatAt(b), textAt(b), emoji);
    await b.app.disappearing.setDisappearing(chatAt(b), timer);
    await a.clock.skip(minutes(2));
    const known = all.map((phone) => {
      const timerThere = phone.app.disappearing.chosenFor(chatAt(phone).contact.id);
      return [textAt(phone).text, planAt(phone).name, textAt(phone).reaction, timerThere];
    });
    expect(known).toEqual(all.map(() => [words, words, emoji, timer]));
  };
  a.relay.test.clockLead = hours(9);
  await a.clock.skip(minutes(2));
  await say(a, b, "Dinner?");
  const plan = {
    name: "Dinner",
    agenda: "",
    at: a.clock.now() + hours(48),
    repeat: "none",
    video: false,
  } as const;
  await a.app.calls.vidovArs.scheduleCall(plan, [chatAt(a)]);
  await a.clock.skip(minutes(1));
  await change(a, "At seven", "👍", 3600);
  a.relay.test.clockLead = 0;
  // The first changes were made under a clock nine hours ahead. If the latest date simply won, "At
  // seven" would hold out against "At eight" for almost nine hours.
  await a.clock.skip(minutes(10));
  await change(a, "At eight", "❤️", 86_400);
  // This round comes from a's second device. It returns to the first emoji and timer, so each
  // value still differs from the one before it.
  await change(tablet, "At nine", "👍", 3600);
});

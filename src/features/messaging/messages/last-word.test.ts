/*
 * Plays out changes that cross between two friends, one of whom has a second device, and checks
 * that all sides end up with the same state. Edits, reactions and timers are made while a
 * connection is cut or a delivery dropped, and the test clock is moved on so that their times and
 * their arrival differ. Results are read from the open chats, from storage, or from both.
 */
import { expect, test } from "vitest";
import { minutes, seconds } from "#test/clock.ts";
import { chatOf, friends, say, storedAt } from "#test/friends.ts";
import { idOf } from "#test/letters.ts";
import type { Phone } from "#test/phone.ts";

async function threeDevices() {
  const { a, b } = await friends();
  const tablet = await a.another();
  await a.app.devices.refreshDevices();
  await a.clock.skip(minutes(1));
  return { a, b, tablet };
}

/** What a user does to the text with this wire id on one of their devices. */
async function change(
  by: Phone,
  other: Phone,
  wire: string | undefined,
  how: { text?: string; reaction?: string },
): Promise<void> {
  // The message is looked up in the acting device's own chat, so the window has to be loaded
  // first, also after a restart has emptied it.
  const chat = chatOf(by, other);
  await by.app.chatHistory.loadWindow(chat);
  const message = chat.messages.find(({ wireId }) => wireId === wire) ?? expect.fail("no such text");
  if (how.text) await by.app.messages.editMessage(chat, message, how.text);
  if (how.reaction) await by.app.messages.react(chat, message, how.reaction);
}

// When the tablet was off for the older change, that change reaches the others after the newer one
// and must lose. When it was off for the newer one, the order of arrival and the order of writing
// agree.
test.for([true, false])(
  "of two edits, or two reactions, the last one stays everywhere (from the device that was off: %s)",
  async (fromTablet) => {
    const { a, b, tablet } = await threeDevices();
    const mine = await say(a, b, "mine");
    // Sets the two texts apart in time, as the last check expects them in this order.
    await a.clock.skip(seconds(1));
    const theirs = await say(b, a, "theirs");
    tablet.wire.cut();
    for (const [phone, text, reaction] of [
      [fromTablet ? a : tablet, "first", "👍"],
      [fromTablet ? tablet : a, "last", "🙏"],
    ] as const) {
      await change(phone, b, mine.wireId, { text });
      await change(phone, b, theirs.wireId, { reaction });
      await a.clock.skip(minutes(1));
    }
    // What came last is still known afterwards.
    for (const phone of [b, tablet]) await phone.restart();
    tablet.wire.mend();
    await a.clock.skip(minutes(2));
    // Looks at the open chat and at storage, since one could be right while the other still holds
    // the first change.
    for (const [phone, other] of [
      [a, b],
      [tablet, b],
      [b, a],
    ] as const)
      for (const messages of [chatOf(phone, other).messages, await storedAt(phone, other)])
        expect(messages).toMatchObject([{ text: "last" }, { reaction: "🙏" }]);
  },
);

test("of timers that cross, both sides keep the last one, and of two at once the shorter", async () => {
  const { a, b, tablet } = await threeDevices();
  // Without a pause, 60 and 3600 are set at the same moment and the shorter stays. With a minute
  // between them, the later 3600 wins although it is longer.
  for (const [pause, afterwards] of [
    [0, 60],
    [minutes(1), 3600],
  ] as const) {
    // Both are cut off, so that neither knows of the other's timer when it sets its own.
    for (const phone of [a, b]) phone.wire.cut();
    await a.app.disappearing.setDisappearing(chatOf(a, b), 60);
    await a.clock.skip(pause);
    await b.app.disappearing.setDisappearing(chatOf(b, a), 3600);
    for (const phone of [a, b]) phone.wire.mend();
    await a.clock.skip(minutes(2));
    const timers = [chatOf(a, b), chatOf(tablet, b), chatOf(b, a)].map(({ contact }, index) =>
      [a, tablet, b][index]?.app.disappearing.chosenFor(contact.id),
    );
    expect(timers).toEqual([afterwards, afterwards, afterwards]);
  }
});

test("an earlier version doesn't say when it set a timer, and a false time doesn't keep one for good", async () => {
  const { a, b, tablet } = await threeDevices();
  const timers = () =>
    [a, tablet].map((phone) => phone.app.disappearing.chosenFor(chatOf(phone, b).contact.id));
  await a.app.disappearing.setDisappearing(chatOf(a, b), 3600);
  // Once no time is given, and once one that lies 100,000 minutes ahead, about 69 days. Both times
  // the 60 must take effect.
  for (const at of [undefined, a.clock.now() + minutes(100_000)]) {
    await a.clock.skip(seconds(1));
    // Sent as a bare control, because `setDisappearing` leaves no choice of `at`.
    await b.app.controls.sendControl(chatOf(b, a), { op: "disappear", sec: 60, at }, { late: 0 });
    await a.clock.skip(seconds(1));
    expect(timers()).toEqual([60, 60]);
    // The real test of the false time: if it were taken at its word, this later choice of 0 would
    // seem older and lose.
    await a.app.disappearing.setDisappearing(chatOf(a, b), 0);
    await a.clock.skip(seconds(1));
    expect(timers()).toEqual([0, 0]);
  }
});

test("an edit that overtakes its text waits for it, and goes with its chat", async () => {
  const { a, b } = await friends();
  await say(a, b, "hello");
  const editAhead = async () => {
    // It comes again when the device joins.
    a.relay.test.drop(idOf(b));
    const text = await say(a, b, "one");
    await change(a, b, text.wireId, { text: "two" });
    await a.clock.settle();
  };
  // The restart brings the dropped text, the waiting edit is applied to it, and nothing is left in
  // the early store.
  await editAhead();
  await b.restart();
  await a.clock.skip(seconds(10));
  expect((await storedAt(b, a)).map(({ text }) => text)).toEqual(["hello", "two"]);
  expect(await b.app.messageStore.loadEarly()).toEqual([]);

  // This time there is no restart, so the edit is still waiting when the chat is deleted, and has
  // to go with it.
  await editAhead();
  expect(await b.app.messageStore.loadEarly()).toHaveLength(1);
  await b.app.conversations.deleteConversation(chatOf(b, a));
  await a.clock.settle();
  expect(await b.app.messageStore.loadEarly()).toEqual([]);
});

test("an edit takes the card of another link away", async () => {
  const { a, b, atA } = await friends();
  const linkPreview = { url: "https://old.invalid/", host: "old.invalid", title: "Old", description: "" };
  await a.app.outgoing.sendMessage(atA, "see https://old.invalid/", { linkPreview });
  await a.clock.skip(minutes(1));
  const wire = atA.messages[0]?.wireId;
  // Takes the card's title from four places: the open chat on both sides, then storage on both
  // sides.
  const cards = async () => [
    ...[chatOf(a, b), chatOf(b, a)].map(({ messages }) => messages[0]?.linkPreview?.title),
    ...[await storedAt(a, b), await storedAt(b, a)].map(([message]) => message?.linkPreview?.title),
  ];
  // The text changes but the link stays in it, so the card stays too. The next edit names another
  // link, and the card goes.
  await change(a, b, wire, { text: "do see https://old.invalid/" });
  await a.clock.skip(minutes(1));
  expect(await cards()).toEqual(["Old", "Old", "Old", "Old"]);
  await change(a, b, wire, { text: "see https://new.invalid/" });
  await a.clock.skip(minutes(1));
  expect(await cards()).toEqual([undefined, undefined, undefined, undefined]);
});

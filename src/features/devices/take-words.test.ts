/*
 * Checks what happens when the recovery words are typed on a linked device, which works without
 * them until then. takeWords gives undefined when it took them and otherwise a text for the user.
 * The tests cover a lost registration, restarts, a PIN that is new or forgotten, and a kill in the
 * middle. They mostly look at the phrase held there and at whether messages still pass.
 */
import { expect, test } from "vitest";
import type { PinAsker } from "#features/security/pin/asking/pin-ask.ts";
import { hours, minutes, seconds } from "#test/clock.ts";
import { friends, say, storedAt } from "#test/friends.ts";
import { linkedTo } from "#test/linked.ts";
import type { Phone } from "#test/phone.ts";
import { afterChanges } from "#test/secret-changes.ts";

/**
 * Gives an empty text for a device without the words, which the tests use to tell the two states
 * apart.
 */
const wordsOf = ({ app }: Phone) => app.onboarding.recoveryPhrase.join(" ");

test("a linked device that nobody could vouch for any more is back with its friends once the words are typed there", async () => {
  const { a, b } = await friends();
  const laptop = await linkedTo(a);
  const words = wordsOf(a);
  await a.clock.jump(hours(73));
  await a.app.accounts.deleteIdentity();
  await laptop.clock.jump(hours(70 * 24));
  await laptop.restart();
  await laptop.clock.skip(minutes(1));
  expect(laptop.app.connection.relayStatus).toBe("error");

  // Eleven times one word and a last one make 12, and together they are a well-known valid phrase.
  // So it is refused for belonging to another account, not for its form.
  expect(await laptop.app.devices.takeWords(`${"abandon ".repeat(11)}about`)).toContain("not the 12 words");
  // A refused phrase must leave the device as it was.
  expect([laptop.app.devices.linkedWithoutWords, wordsOf(laptop)]).toEqual([true, ""]);
  // The space in front and the capitals are there to show that neither matters.
  expect(await laptop.app.devices.takeWords(` ${words.toUpperCase()}`)).toBeUndefined();
  await laptop.clock.skip(minutes(1));
  expect([laptop.app.connection.relayStatus, laptop.app.backups.keys.canSeal]).toEqual(["registered", true]);
  await b.app.peerDevices.lookUpAnew(laptop.app.relayAccountId ?? "");
  await say(laptop, b, "back again");
  await b.clock.skip(seconds(1));
  await say(b, laptop, "so I see");
  for (const [at, other] of [
    [laptop, b],
    [b, laptop],
  ] as const)
    expect((await storedAt(at, other)).map(({ text }) => text)).toEqual(["back again", "so I see"]);
});

test("a device to which the words were typed keeps them beside another one that has them", async () => {
  const { a } = await friends();
  const laptop = await linkedTo(a);
  expect(await laptop.app.devices.takeWords(wordsOf(a))).toBeUndefined();
  // Each round restarts the laptop and then lets the other device refresh its list, as either
  // could undo the typed words.
  for (const _ of [1, 2, 3]) {
    await laptop.restart();
    await laptop.clock.skip(seconds(10));
    await a.app.devices.refreshDevices();
  }
  expect(wordsOf(laptop)).toBe(wordsOf(a));
});

test("a new PIN that the account doesn't take from this device yet counts beside the typed words", async () => {
  const { a } = await friends();
  await a.app.accountPin.setVelmuraPin("314159");
  await a.clock.jump(hours(73));
  const laptop = await linkedTo(a);
  const { accountPin, devices } = laptop.app;
  await accountPin.confirmVelmuraPin("314159");
  await accountPin.setVelmuraPin("271828");
  // The only answer is the PIN chosen on this laptop, not the earlier one. An empty list at the
  // end shows that the question was asked, and pinWaits that the change is still pending.
  const replies = [{ pin: "271828" }];
  accountPin.pinAsker = async () => replies.shift();
  expect(await devices.takeWords(wordsOf(a))).toBeUndefined();
  expect([replies, accountPin.pinWaits]).toEqual([[], true]);
});

test("whoever has forgotten the PIN goes on without the words, and chooses a new one with them a week later", async () => {
  const { a, b } = await friends();
  const laptop = await linkedTo(a);
  await a.clock.jump(hours(73));
  await a.app.accountPin.setVelmuraPin("314159");
  // Looks up laptop.app at each call, so it still works after the restart below.
  const takeWords = () => laptop.app.devices.takeWords(wordsOf(a));
  // Offers a new PIN only when asked to choose one, and says "forgot" to any other question.
  const forget: PinAsker = async ({ kind }) => (kind === "choose" ? { pin: "271828" } : "forgot");
  laptop.app.accountPin.pinAsker = forget;
  expect(await takeWords()).toContain("Your PIN reset is under way");
  await laptop.restart();
  // While the reset runs, the device must go on receiving without the words.
  await say(b, laptop, "still there?");
  expect((await storedAt(laptop, b)).map(({ text }) => text)).toEqual(["still there?"]);

  await a.clock.jump(hours(7 * 24));
  laptop.app.accountPin.pinAsker = forget;
  expect(await takeWords()).toBeUndefined();
  expect([wordsOf(laptop), await laptop.app.accountPin.pinMatchesHere("271828")]).toEqual([wordsOf(a), true]);
});

// The second change is the turning point: killed after one, the device stays linked without words;
// after two or more, it comes up with them. No state in between is accepted.
test.each([
  [1, "linked"],
  [2, "whole"],
  [3, "whole"],
  [4, "whole"],
])("a kill after %s of the changes leaves it %s", async (changes, left) => {
  const { a, b } = await friends();
  const laptop = await linkedTo(a);
  await say(b, a, "before");
  // Set up before the words are typed, so that no change is missed. The typing itself isn't
  // awaited, as the kill may leave it unsettled.
  const killed = afterChanges(laptop, changes, "words_db_key", () => laptop.kill());
  void laptop.app.devices.takeWords(wordsOf(a)).catch(() => {});
  await killed;
  await laptop.start();
  await laptop.clock.skip(seconds(10));
  // A second start shows that the state reached after the kill lasts.
  await laptop.restart();
  const { secureStore } = laptop.app;
  expect(wordsOf(laptop)).toBe(left === "whole" ? wordsOf(a) : "");
  // The stored mark must agree with the phrase: set without the words, gone with them.
  expect(await secureStore.linkedDevice.read()).toBe(left === "linked");
  await say(b, a, "after");
  expect((await storedAt(laptop, b)).map(({ text }) => text)).toEqual(["before", "after"]);
});

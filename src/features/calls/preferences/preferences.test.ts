/*
 * Checks on simulated phones how choices about calls are kept, shared and applied: caller tunes,
 * ringtones and the weekly question about notifications. Restarts come between setting and
 * reading, so that the answers come from what was stored and not from memory. Time moves by the
 * phones' own clocks.
 */
import { expect, test } from "vitest";
import { hours } from "#test/clock.ts";
import { friends, say } from "#test/friends.ts";
import { phones } from "#test/phone.ts";

test("a caller tune alone makes a profile, which contacts learn, keep and lose again", async () => {
  const { a, b } = await friends();
  // Sets the tune at one phone, lets it reach the other, and restarts that one before asking what
  // it would hear.
  const heardAfter = async (choice: string) => {
    await a.app.calls.preferences.setMyCallerTune(choice);
    await a.clock.settle();
    await b.restart();
    return b.app.calls.preferences.ringbackFor(a.app.relayAccountId ?? "");
  };
  expect(await heardAfter("chime")).toBe("chime");
  // Not a tune that everybody has, so the setter returns early and the one before stays.
  expect(await heardAfter("file:/home/me/song.mp3|Song")).toBe("chime");
  expect(await heardAfter("rise")).toBe("rise");

  // After this restart the tune has to come from the store. The third phone has never met this
  // account and learns the tune along with the first message.
  await a.restart();
  const c = await a.beside();
  await c.register();
  await a.app.contacts.addContact("", "", c.app.relayAccountId ?? "");
  await say(a, c, "Hello");
  expect(c.app.calls.preferences.ringbackFor(a.app.relayAccountId ?? "")).toBe("rise");
  expect(await heardAfter("default")).toBeUndefined();
});

test("a contact's own ringtone doesn't give away a caller whose name is hidden", async () => {
  const [phone] = await phones(1, { registered: true });
  // The second sound is refused, so "pulse" is still the ringtone after the restart.
  for (const sound of ["pulse", "no such sound"]) await phone.app.calls.preferences.setRingtone(sound);
  await phone.restart();
  const { calls, contacts, settings } = phone.app;
  contacts.setContactRingtone("bea", "ripple");
  // First with the name shown, then with it hidden. The setting further down hides it in both
  // cases.
  const tunes = () => [true, false].map((show) => calls.preferences.ringtoneFor("bea", show));
  expect(tunes()).toEqual(["ripple", "pulse"]);
  await settings.set("callHidePeerIdentity", true);
  expect(tunes()).toEqual(["pulse", "pulse"]);
});

test("the user is asked about notifications for calls once a week, and only while they are off", async () => {
  const [phone] = await phones(1, { registered: true });
  const toAsk = () => phone.app.calls.ringQuestion.ringBlockerToAsk();
  await phone.app.calls.ringQuestion.markRingBlockerAsked((await toAsk()) ?? "dnd");
  // Forgets which blocker was asked about, so that from here the stored time decides.
  await phone.restart();
  // Exactly a week is not enough, as the comparison is strict: 168 hours give nothing, 169 give
  // the question.
  await phone.clock.jump(hours(7 * 24));
  expect(await toAsk()).toBeUndefined();
  await phone.clock.jump(hours(1));
  expect(await toAsk()).toBe("overlay");
  phone.screen.allowed = true;
  expect(await toAsk()).toBeUndefined();
});

import { expect, test } from "vitest";
import { hours, minutes } from "#test/clock.ts";
import { chatOf, say, storedAt } from "#test/friends.ts";
import { idOf } from "#test/letters.ts";
import { armLock } from "#test/media.ts";
import type { Phone } from "#test/phone.ts";
import { granted } from "#test/zidure/communities.ts";
import { profileOf, publicPhones } from "#test/zidure/public-phones.ts";

/** Somebody without a profile, and @ben, who can be asked to talk. */
async function askerAndBen(): Promise<[Phone, Phone]> {
  const [a, b] = await publicPhones("", "ben");
  // The profile has to take requests first, or sendVoiceRequest gives back a refusal and asking
  // fails.
  granted(await b.app.zidure.profile.updateVoice(true));
  return [a, b];
}

async function ask({ app, clock }: Phone, note: string): Promise<void> {
  const { voice } = await app.zidure.profile.voiceByHandle("ben");
  granted(await app.zidure.sentRequests.sendVoiceRequest(voice ?? expect.fail("no profile"), note));
  await clock.skip(minutes(1));
}

/** @ben takes the request that he has, and writes. */
async function answer(b: Phone, a: Phone, text: string): Promise<void> {
  const { inbox, requests } = b.app.zidure;
  await inbox.fetchVoiceRequests({ force: true });
  // The list has the newest first, and the default runs when it is empty, so a request that got
  // lost fails here and not further on.
  const [request = expect.fail("no request")] = requests.voiceRequests;
  await requests.acceptVoiceRequest(request);
  await say(b, a, text);
  await b.clock.skip(minutes(1));
}

/** What a device has of the chat with @ben, and whether it asks who that is. */
async function seenAt(device: Phone, b: Phone) {
  // Takes out the Unicode isolates U+2068 and U+2069, so that the notice compares equal to a plain
  // string.
  const texts = (await storedAt(device, b)).map(({ text }) => text.replace(/[\u2068\u2069]/g, ""));
  return [...texts, device.app.requests.isRequest(idOf(b))];
}

/**
 * Has to match the words that noteRequestAccepted puts into the chat.
 */
const asked = (note: string) => `You wrote to @ben in a message request: ${note}`;

test.each(["has asked", "hasn't asked"])(
  "the chat begins with the question on each device, also on one that joined since, and while the one that %s is off",
  async (which) => {
    const [a, b] = await askerAndBen();
    const other = await a.another();
    await a.clock.skip(minutes(1));
    // For "has asked", a is off and the other device gets the answer; else it is the other way
    // round.
    const [off, on] = which === "has asked" ? [a, other] : [other, a];
    // The other device stops before the question and so misses it, while a can stop only once it
    // has asked.
    if (off === other) await off.stop();
    await ask(a, "Shall we sail?");
    if (off === a) await off.stop();
    const later = await on.another();
    await a.clock.jump(hours(24 * 7));
    await answer(b, on, "Tomorrow!");
    await say(b, on, "At nine");
    await off.start();
    await a.clock.skip(minutes(1));
    for (const device of [a, other, later])
      expect(await seenAt(device, b)).toEqual([asked("Shall we sail?"), "Tomorrow!", "At nine", false]);
    // Joins after the answer, so it can know the account only from the record that was amended
    // with it.
    const last = await on.another();
    await a.clock.skip(minutes(1));
    const { voice } = await a.app.zidure.profile.voiceByHandle("ben");
    for (const device of [a, other, later, last])
      expect(device.app.zidure.sentRequests.chatWith(voice ?? expect.fail("no profile"))).toBe(
        chatOf(device, b),
      );
  },
);

test("an answer that comes behind the lock is there after it, below the last question", async () => {
  const [a, b] = await askerAndBen();
  await armLock(a);
  await ask(a, "Shall we sail?");
  // One request is enough for a UTC day, so the second needs the next one. It replaces the first
  // note but keeps its token, as nobody has answered yet.
  await a.clock.jump(hours(24));
  await ask(a, "On Monday?");
  await a.app.appLock.lockNow();
  await answer(b, a, "Tomorrow!");
  await a.app.appLock.tryUnlockWithPin("739184");
  await a.clock.skip(minutes(1));
  expect(await seenAt(a, b)).toEqual([asked("On Monday?"), "Tomorrow!", false]);
});

test("the question goes with the chat, and whoever is asked again answers that", async () => {
  const [a, b] = await askerAndBen();
  await ask(a, "Shall we sail?");
  await answer(b, a, "Tomorrow!");
  await say(a, b, "Fine");
  // Deleting the chat forgets the request whose account is that of the contact, and its token
  // vouches for nobody any more.
  await a.app.conversations.deleteConversation(chatOf(a, b));
  await a.clock.settle();
  expect(JSON.stringify(a.app.zidure.inboxDocument.toJson())).not.toContain("sail");
  await say(b, a, "Where are you?");
  expect(await seenAt(a, b)).toEqual(["Where are you?", true]);
  await a.clock.skip(minutes(1));
  // This works on the same day, since no record is left for requestedToday to find. A new token
  // gives the new notice an id of its own.
  await ask(a, "Is there another boat?");
  await answer(b, a, "Yes");
  expect(await seenAt(a, b)).toEqual(["Where are you?", asked("Is there another boat?"), "Yes", false]);
});

test("a request that may not have arrived can be sent again, from any device", async () => {
  const [a, b] = await askerAndBen();
  const other = await a.another();
  await a.clock.skip(minutes(1));
  const { voice = expect.fail("no profile") } = await a.app.zidure.profile.voiceByHandle("ben");
  const isSent = () => [a, other].map(({ app }) => app.zidure.sentRequests.requestedToday(voice));
  // A status of 500 or more leaves the record marked unsure, since the request may have arrived
  // all the same. Below 500 the former record would come back.
  a.relay.test.answer(`/api/echo/${voice.id}/inbox`, 503, {}, { times: 1 });
  expect(await a.app.zidure.sentRequests.sendVoiceRequest(voice, "Shall we sail?")).toBeDefined();
  await a.clock.skip(minutes(1));
  expect(isSent()).toEqual([false, false]);
  await other.app.zidure.access.acceptEchoConsent();
  await ask(other, "Shall we sail?");
  expect(isSent()).toEqual([true, true]);
  await answer(b, a, "Tomorrow!");
  for (const device of [a, other])
    expect(await seenAt(device, b)).toEqual([asked("Shall we sail?"), "Tomorrow!", false]);
});

test("whoever comes back after two months still finds the question, and their answer opens the chat", async () => {
  const [a, b] = await askerAndBen();
  await b.stop();
  await ask(a, "Shall we sail?");
  // The request must last at least these 60 days, or it would be swept away and its token refused.
  await a.clock.jump(hours(24 * 60));
  await b.start();
  await b.clock.skip(minutes(5));
  await answer(b, a, "Tomorrow!");
  expect(await seenAt(a, b)).toEqual([asked("Shall we sail?"), "Tomorrow!", false]);
});

test("whoever has answered is no stranger to a device that was off for too long to hear it", async () => {
  const [a, b] = await askerAndBen();
  const other = await a.another();
  await a.clock.skip(minutes(1));
  await other.stop();
  await ask(a, "Shall we sail?");
  await answer(b, a, "Tomorrow!");
  await a.clock.jump(hours(24 * 35));
  await other.start();
  await a.clock.skip(minutes(5));
  await say(b, a, "Where are you?");
  // The two may have to begin a new session first.
  await a.clock.skip(hours(2));
  // The notice and the first answer are missing here, but the record names the account that
  // answered, so its owner is no stranger.
  expect(await seenAt(other, b)).toEqual(["Where are you?", false]);
});

test("nobody who was asked under one @handle is known by it under the next", async () => {
  const [a, b] = await askerAndBen();
  await ask(a, "Shall we sail?");
  await answer(b, a, "Tomorrow!");
  const { profile } = b.app.zidure;
  const seen = () => {
    const { sentRequests } = a.app.zidure;
    return [sentRequests.chatWith(profileOf(b)), sentRequests.requestedToday(profileOf(b))];
  };
  expect(seen()).toEqual([chatOf(a, b), true]);
  granted(await profile.deleteMyEchoesProfile());
  granted(await profile.createVoice("somebody", "Somebody", "", "paw:0"));
  expect(seen()).toEqual([undefined, false]);
});

/*
 * Sends a phone all its earlier envelopes again, through a third phone, and checks that neither
 * its chat nor its sessions react. The first round follows edits, timer changes, repaired sessions
 * and a restart; the second follows a jump of 45 days and the deletion of the chat.
 */
import { expect, test } from "vitest";
import { hours, minutes, seconds } from "#test/clock.ts";
import { chatOf, friends, say, storedAt } from "#test/friends.ts";
import { idOf } from "#test/letters.ts";
import type { Phone } from "#test/phone.ts";

/** The relay brings everything again that it ever had for this phone, under new ids. */
async function bringAllAgain(to: Phone, via: Phone): Promise<void> {
  // The filter makes a list of its own, so what is sent below can't lengthen the loop.
  const old = to.relay.test.received.filter((item) => item.to.includes(idOf(to)));
  for (const { ciphertext } of [...old]) {
    via.app.relayChannel?.sendGroup({ to: [idOf(to)], ciphertext, type: "seal", wake: "none" }, { until: 0 });
  }
  await via.clock.skip(minutes(2));
}

test("old envelopes change nothing, whatever became of their sessions", async () => {
  const { a, b, atA } = await friends();
  const eve = await a.beside();
  await eve.register();
  const first = await say(a, b, "first words");
  await say(b, a, "an answer");
  await a.app.messages.editMessage(atA, first, "second words");
  // The timer goes from 3600 back to 0, and the text ends at "last words", so an older envelope
  // that took effect would show in the compared state.
  await a.app.disappearing.setDisappearing(atA, 3600);
  await a.clock.settle();
  await a.app.disappearing.setDisappearing(atA, 0);
  await a.app.messages.editMessage(atA, first, "last words");
  await a.clock.settle();
  for (let repair = 0; repair < 3; repair++) {
    await b.app.sessions.reinitDevice(idOf(a), a.app.devices.deviceId ?? "");
    await a.clock.skip(seconds(30));
    await say(a, b, `after repair ${repair}`);
  }
  await b.restart();
  const state = async () => ({
    texts: (await storedAt(b, a)).map(({ text, expiresAt }) => [text, expiresAt]),
    timer: b.app.disappearing.timerFor(chatOf(b, a).contact.id),
  });
  const before = await state();
  // Only lines logged from here on count, as the repairs above may have logged the same words.
  const logged = b.log.length;
  await bringAllAgain(b, eve);
  expect(await state()).toEqual(before);
  expect(b.log.slice(logged).filter((line) => /rekey|reinit/.test(line))).toEqual([]);

  await a.clock.jump(hours(24 * 45));
  await b.app.conversations.deleteConversation(chatOf(b, a));
  await b.clock.skip(minutes(1));
  // After a restart, only what was stored can keep the deleted chat from coming back.
  await b.restart();
  await bringAllAgain(b, eve);
  expect(b.app.conversations.all.map(({ contact }) => contact.accountId)).not.toContain(idOf(a));
});

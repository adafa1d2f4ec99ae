/*
 * Checks chooseChatTimer against two connected accounts: what the notice says, what system line is
 * written, and which timer then holds on either side.
 */
import { expect, test } from "vitest";
import type { Conversation } from "#records/conversation.ts";
import { friends } from "#test/friends.ts";
import { Place } from "#ui/over/place.ts";
import { chooseChatTimer } from "./timers.ts";

// Each call of choose lets its notice run out and empties the list of messages, so the next sees
// only its own effects.
test("notice and system line tell which timer is in force after a choice", async () => {
  const { a, atA, atB, b } = await friends();
  const { disappearing, snacks } = a.app;
  async function choose(seconds: number, chat: Conversation = atA) {
    await chooseChatTimer(new Place(a.app), chat, seconds);
    await a.clock.settle();
    const notice = snacks.shown?.message;
    await a.clock.skip(5000);
    return [notice, atA.messages.splice(0)[0]?.text];
  }
  expect(await choose(604_800)).toEqual([
    "Disappearing messages set to 7 days",
    "You set disappearing messages to 7 days",
  ]);
  expect(b.app.disappearing.disappearForId(atB.contact.id)).toBe(604_800);
  // Already both chosen and in force, so chooseChatTimer returns before it sets or tells anything.
  expect(await choose(604_800)).toEqual([undefined, undefined]);
  expect(await choose(0)).toEqual([
    "Disappearing messages turned off",
    "You turned off disappearing messages",
  ]);

  const group = { ...atA, contact: { ...atA.contact, id: "g:1" } };
  expect(await choose(3600, group)).toEqual(["Only an admin can change disappearing messages.", undefined]);
  expect(disappearing.disappearForId("g:1")).toBe(0);

  // A timer that holds whatever the user chooses.
  disappearing.disappearForId = () => 60;
  // The user chose 0, yet both texts name the 60 seconds that hold.
  expect(await choose(0)).toEqual([
    "Disappearing messages set to 1 minute",
    "You set disappearing messages to 1 minute",
  ]);
});

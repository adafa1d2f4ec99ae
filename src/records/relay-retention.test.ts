/*
 * Checks when a message counts as expired at the relay. Age alone isn't enough: whose message it
 * is, its status, its deletion and the account of its chat matter too.
 */
import { expect, test } from "vitest";
import { newConversation } from "#records/conversation.ts";
import { type Message, newMessage } from "#records/message.ts";
import { hours } from "#test/clock.ts";
import { isExpired } from "./relay-retention.ts";

const chat = (accountId: string | undefined) =>
  newConversation({ id: "c1", nickname: "", handle: "", online: false, accountId }, 0, []);

test("only an own message that never arrived can be forgotten by the relay", () => {
  // The first row is the only one that expires, and each other row changes one thing in it. 719
  // and 720 hours enclose the limit, which itself already counts as expired.
  const cases: [expired: boolean, mine: boolean, age: number, more: Partial<Message>][] = [
    [true, true, hours(720), { status: "sent" }],
    [false, true, hours(719), { status: "sent" }],
    [false, true, hours(720), { status: "sending" }],
    [false, true, hours(720), { status: "delivered" }],
    [false, true, hours(720), { status: "sent", deleted: true }],
    [false, false, hours(720), { status: "sent" }],
  ];
  // Read once, for the message's time and for the check alike, so that an age of 720 hours is
  // exact.
  const now = Date.now();
  for (const [expired, mine, age, more] of cases)
    expect(isExpired(chat("bea"), newMessage("m1", mine, "hi", now - age, more), now)).toBe(expired);
  // Own, sent and old enough, but its chat has no account, so it doesn't expire.
  const note = newMessage("m1", true, "", now - hours(720), { status: "sent", mediaKind: "voice" });
  expect(isExpired(chat(undefined), note, now)).toBe(false);
});

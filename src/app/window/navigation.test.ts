/*
 * Asks for a chat before it exists, then creates it and takes the request. Every take empties what
 * it returns, so second takes find nothing.
 */
import { expect, test } from "vitest";
import { minutes } from "#test/clock.ts";
import { heard, person } from "#test/history.ts";
import { phones } from "#test/phone.ts";

test("a chat that is asked for opens once, also when it comes a little later, but not long after", async () => {
  const [{ app, clock }] = await phones(1);
  const { conversations, navigation } = app;
  navigation.openChatAt("acc-c1", { jumpWire: "w-hello" });
  expect([navigation.takeNavToChats(), navigation.takeNavToChats()]).toEqual([true, false]);
  // Finding no chat leaves the request standing, so it can still succeed below.
  expect(navigation.takeNavToConvo()).toBeUndefined();

  const chat = conversations.create(person("c1"));
  conversations.place(chat, heard("hello", 1));
  expect([navigation.takeNavToConvo(), navigation.takeNavToConvo()]).toEqual([chat, undefined]);
  expect([1, 2].map(() => navigation.takeNavJumpMessage(chat))).toEqual(["hello", undefined]);

  navigation.openChatAt("c1");
  await clock.skip(minutes(2));
  // The chat exists by now, but two minutes exceed the one minute that a request lasts.
  expect(navigation.takeNavToConvo()).toBeUndefined();
});

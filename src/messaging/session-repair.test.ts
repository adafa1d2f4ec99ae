/*
 * Checks which step a broken session calls for, first as a table of ages and tries, then between
 * two phones where one loses its sessions.
 */
import { expect, test } from "vitest";
import { minutes, seconds } from "../../test/clock.ts";
import { friends } from "../../test/friends.ts";
import { rekeyStep } from "./session-repair.ts";

// The rows stand on both sides of the limits: after one try, 19 seconds since asking means waiting
// and 20 a restart; after six, 9 minutes wait and 10 ask again.
test.each([
  ["wait", { madeAgo: seconds(3), askedAgo: minutes(60), tries: 0 }],
  ["ask", { madeAgo: seconds(6), askedAgo: seconds(20), tries: 0 }],
  ["wait", { madeAgo: minutes(1), askedAgo: seconds(19), tries: 1 }],
  ["ask_and_restart", { madeAgo: minutes(1), askedAgo: seconds(20), tries: 1 }],
  ["ask_and_restart", { madeAgo: minutes(1), askedAgo: seconds(20), tries: 4 }],
  ["back_off", { madeAgo: minutes(1), askedAgo: minutes(9), tries: 5 }],
  ["wait", { madeAgo: minutes(1), askedAgo: minutes(9), tries: 6 }],
  ["ask_and_restart", { madeAgo: minutes(1), askedAgo: minutes(10), tries: 6 }],
] as const)("%s %j", (step, state) => {
  expect(rekeyStep(state)).toBe(step);
});

test("what a device can't open any more comes again in a new session", async () => {
  const { a, b, atA, atB } = await friends();
  const { sessions } = b.app;
  const say = async (text: string) => {
    a.app.outgoing.sendMessage(atA, text);
    await a.clock.skip(seconds(30));
  };
  // By the second one they know each other's devices.
  await say("one");
  await say("two");
  // An address with a bar belongs to a single device; this makes sure that such a session exists
  // before all are forgotten.
  expect([...sessions.liveSessions.keys()].some((address) => address.includes("|"))).toBe(true);
  for (const address of sessions.liveSessions.keys()) await sessions.forget(address);
  await say("three");
  expect(atB.messages.map(({ text }) => text)).toEqual(["one", "two", "three"]);
  // One request was enough to bring the text back.
  expect(b.log.filter((line) => line.includes("rekey_sent"))).toHaveLength(1);
});

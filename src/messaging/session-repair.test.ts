import { expect, test } from "vitest";
import { rekeyStep } from "./session-repair.ts";

const seconds = (count: number) => count * 1000;
const minutes = (count: number) => seconds(count * 60);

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

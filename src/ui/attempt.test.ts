/*
 * Checks `attempt` and what becomes of work that outlives its application. A failure has to end as
 * a false result, a notice and a line in the log; after a restart, waiting questions have to end
 * without an answer.
 */
import { expect, test } from "vitest";
import { phones } from "#test/phone.ts";
import { attempt } from "./attempt.ts";
import { Place } from "./over/place.ts";

test("a failure of what the user asked for is written down and told, wherever it was asked", async () => {
  const [phone] = await phones(1);
  const { app } = phone;
  // The layer is named so that the notice can be checked to carry it.
  const here = new Place(app, "pinSetUp");
  expect(await attempt(here, async () => "done")).toBe(true);
  expect(app.snacks.shown).toBeUndefined();

  const fails = async () => {
    throw new Error("no space left");
  };
  // The error isn't thrown on, so only the result tells the caller.
  expect(await attempt(here, fails)).toBe(false);
  expect(app.snacks.shown).toMatchObject({
    message: "Something went wrong. Try again.",
    kind: "error",
    layer: "pinSetUp",
  });
  expect(phone.log.filter((line) => line.includes("no space left"))).toHaveLength(1);
});

test("what comes too late for its account troubles nobody", async () => {
  const [phone] = await phones(1);
  const { app } = phone;
  const open = app.pages.open(() => null, {}).answer;
  // `app` was taken before the restart and is still used after it; only the last line reads
  // `phone.app` anew.
  await phone.program.restart();
  expect(await open).toBeUndefined();
  // Whoever was waiting may well go on to its next question.
  expect(await app.pages.open(() => null, {}).answer).toBeUndefined();
  expect(new Place(app).gone).toBe(true);
  app.snacks.showVelmuraSnack("Saved");
  expect(phone.log.some((line) => line.includes("notice_lost"))).toBe(true);
  expect(phone.app.snacks.shown).toBeUndefined();
});

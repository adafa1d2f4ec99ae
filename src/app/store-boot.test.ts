import { expect, test } from "vitest";
import { minutes } from "../../test/clock.ts";
import { heard, historyKey } from "../../test/history.ts";
import { phones } from "../../test/phone.ts";

test("what the history couldn't keep is in the log, and proofs without a message go some time after the start", async () => {
  const [phone] = await phones(1);
  const { app, clock } = phone;
  expect(await app.messageStore.insertMessage("c1", heard("one", 1))).toBe(false);
  expect(phone.log.join("\n")).toContain('"op":"insertMessage"');

  await app.messageStore.open(historyKey, clock.now());
  await app.messageStore.keepOrigin("w", { og: "og", h: "h" }, clock.now());
  await app.tell("storeOpened");
  await clock.skip(minutes(4));
  expect(await app.messageStore.originOf("w")).toBeDefined();
  await clock.skip(minutes(2));
  expect(await app.messageStore.originOf("w")).toBeUndefined();
});

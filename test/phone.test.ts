import { expect, test } from "vitest";
import { minutes } from "./clock.ts";
import { phones } from "./phone.ts";

test("two phones start against one relay and keep what they stored", async () => {
  const [a, b] = await phones(2);
  expect([a.app.connection.relayAnswers, b.app.connection.relayAnswers]).toEqual([true, true]);

  await a.platform.secrets.write("velmura.locale", "en");
  await a.app.messageStore.open("key", 0);
  await a.app.messageStore.saveSession("peer|1", "{}");
  await a.restart();
  await a.app.messageStore.open("key", 0);
  expect(await a.app.messageStore.loadSession("peer|1")).toBe("{}");
  expect(await a.platform.secrets.read("velmura.locale")).toBe("en");
  expect(await b.platform.secrets.read("velmura.locale")).toBeUndefined();
});

test("the clock runs what falls due in order and waits for what comes of it", async () => {
  const [phone] = await phones(1);
  const { clock, files } = phone.platform;
  const seen: string[] = [];
  const path = `${files.support}/written`;
  clock.after(minutes(10), () => seen.push("ten"));
  clock.after(minutes(5), async () => {
    await files.write(path, new Uint8Array([1]));
    await clock.sleep(minutes(2));
    await files.write(path, new Uint8Array([1, 2]));
    seen.push("seven");
  });
  await phone.clock.skip(minutes(6));
  expect(await files.read(path)).toHaveLength(1);
  await phone.clock.skip(minutes(20));
  expect(seen).toEqual(["seven", "ten"]);
});

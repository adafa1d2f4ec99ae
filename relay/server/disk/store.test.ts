/*
 * Searches the raw bytes of a relay's folder for a text that was sent, before and after its
 * delivery.
 */
import { readdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { hours, TestClock } from "#test/clock.ts";
import { emptyFolder } from "#test/folder.ts";
import { PlainDevice } from "#test/plain/plain-device.ts";
import { startRelay } from "#test/relay.ts";

test("what was delivered is nowhere on the disk any more", async () => {
  const clock = new TestClock();
  const folder = await emptyFolder();
  const relay = await startRelay({ clock, folder });
  const a = await new PlainDevice(relay.url, undefined, () => clock.now()).signUp();
  const line = await a.connect();
  const lane = await a.lane();
  const kept = async () => {
    // Reads all files below the folder, so a copy left in a write-ahead log counts too.
    const entries = await readdir(folder, { recursive: true, withFileTypes: true });
    const paths = entries
      .filter((entry) => entry.isFile())
      .map(({ name, parentPath }) => join(parentPath, name));
    const files = await Promise.all(paths.map((path) => readFile(path)));
    return files.some((bytes) => bytes.includes("a few words"));
  };
  // Gives 40 letters, from 0 to 7800 added characters, so that some outgrow a page of SQLite's
  // usual 4096 bytes.
  for (let length = 0; length < 8000; length += 200) {
    const ciphertext = `a few words${"x".repeat(length)}`;
    await lane.push("sealed:send", { to: a.account.id, ciphertext });
  }
  // Shows that the search can find the text at all. Otherwise the last check would prove nothing.
  expect(await kept()).toBe(true);
  for (const { id } of await line.hears("message:new", 40)) await line.push("message:ack", { id });
  await clock.jump(hours(1));
  expect(await kept()).toBe(false);
});

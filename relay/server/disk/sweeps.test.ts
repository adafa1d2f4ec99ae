/*
 * Checks that deleting long queues leaves a relay able to answer, and that the work can be broken
 * off and taken up again. Progress is read as the number of rows in `letters`, straight from the
 * store of the running relay.
 */
import { expect, test } from "vitest";
import { hours } from "#test/clock.ts";
import { PlainDevice } from "#test/plain/plain-device.ts";
import { relayAlone, startRelay } from "#test/relay.ts";
import type { Relay } from "../../relay.ts";

const waiting = ({ store }: Relay) => store.get<{ n: number }>("SELECT count(*) AS n FROM letters")?.n ?? 0;

test("others go on while long queues are deleted, and after a stop the next sweep does the rest", async () => {
  const { clock, device, relay } = await relayAlone();
  const a = await device().signUp();
  const lane = await a.lane();
  const letter = (length: number) => ({ to: a.account.id, ciphertext: "x".repeat(length) });
  for (let sent = 0; sent < 60; sent++) await lane.push("sealed:send", letter(1_000_000));
  // With the 60 large ones this makes 60 + 30 × 600 = 18,060 letters.
  for (let sent = 0; sent < 30; sent++)
    await lane.push("sealed:send_batch", { items: Array(600).fill(letter(100)) });

  /** Asks for something as often as it gets an answer, until so few letters are left. */
  async function askUntil(left: number, at: Relay): Promise<number> {
    let answers = 0;
    // A sweep that never paused would let hardly one request through before the count had fallen,
    // so the number of answers tells whether it gives way.
    for (; waiting(at) > left; answers++) await new PlainDevice(at.url).call("GET /api/health");
    return answers;
  }
  // Not awaited yet, so that requests come in while the sweep runs.
  const swept = clock.jump(hours(721));
  expect(await askUntil(15_000, relay)).toBeGreaterThan(5);
  await relay.stop();
  await swept;
  const next = await startRelay({ clock, folder: relay.board.folder });
  // So many left show that the stop didn't wait for the whole queue to go.
  expect(waiting(next)).toBeGreaterThan(5000);
  const rest = clock.jump(hours(1));
  expect(await askUntil(0, next)).toBeGreaterThan(5);
  await rest;
});

test("a long queue that ends with its account or device holds nobody up either", async () => {
  const { clock, device, relay } = await relayAlone();
  const a = await device().signUp();
  const b = await device().signUp();
  const lane = await a.lane();
  for (const { id } of [a.account, b.account])
    await lane.push("sealed:send_batch", { items: Array(600).fill({ to: id, ciphertext: "x" }) });
  await relay.carryOut(() => relay.accounts.remove(a.account.id));
  await relay.carryOut(() => relay.blocks.putOut("denied", { account: b.account.id, id: b.id }));
  // Both queues of 600 are still there: the removals themselves leave the letters to a later
  // sweep.
  expect(waiting(relay)).toBe(1200);
  // Comes after the device was put out, and must outlast the sweep that takes the older 600 for
  // the same account.
  await lane.push("sealed:send", { to: b.account.id, ciphertext: "x" });
  await clock.jump(hours(1));
  expect(waiting(relay)).toBe(1);
});

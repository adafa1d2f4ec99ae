import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { Relay } from "#relay/relay.ts";
import { newPhone } from "./phone.ts";
import { median, report } from "./report.ts";

const pin = "314159";

/** Taking new recovery words into use after years of writing against the first day, where at most 1.2 times is fine. */
export async function benchMoves(): Promise<void> {
  const [years, day] = [await finishMoves(1_000_000), await finishMoves(100)];
  report("finishing a move to new words", ["1,000,000 messages", years], ["100", day]);
}

/** The same phone moves several times. */
async function finishMoves(messages: number): Promise<number> {
  const folder = await mkdtemp(join(tmpdir(), "velmura-bench-"));
  let relay = await Relay.start({ port: 0, folder, newWords: true });
  const { app, stop } = await newPhone(relay.url, { messages });
  const { accountPin, connection, devices, newWords } = app;
  await accountPin.setVelmuraPin(pin);
  const times: number[] = [];
  for (let round = 0; round < 5; round++) {
    await devices.refreshDevices();
    const refusal = await newWords.requestRotation(newWords.newWordsForRotation(), pin);
    if (refusal) throw new Error(refusal);
    connection.disconnect();
    // The wait is over when the relay looks at its clock next.
    relay.store.run("UPDATE pending_rotations SET commit_at = 0");
    const port = Number(new URL(relay.url).port);
    await relay.stop();
    relay = await Relay.start({ port, folder, newWords: true });

    const started = performance.now();
    await connection.connectChannel();
    times.push(performance.now() - started);
    if (await newWords.rotationRecord()) throw new Error("the move isn't finished");
  }
  await stop();
  await relay.stop();
  await rm(folder, { recursive: true, maxRetries: 3 });
  return median(times);
}

import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { asObject, readJsonObject } from "#core/json.ts";
import { Relay } from "#relay/relay.ts";
import { newPhone } from "./phone.ts";
import { median, report } from "./report.ts";

const pin = "314159";
const contacts = 500;

/**
 * Taking new recovery words into use after years of writing against the first day, where at most 1.2 times is fine; and
 * noting for all contacts that they are to be told, against as many other controls, where at most 1.5 times is.
 */
export async function benchMoves(): Promise<void> {
  const [years, day] = [await finishMoves(1_000_000), await finishMoves(contacts)];
  report("finishing a move to new words", ["1,000,000 messages", years.finish], ["500", day.finish]);
  report("telling 500 contacts", ["of a move", day.tell], ["something else", day.controls]);
}

/** The same phone moves several times. */
async function finishMoves(messages: number) {
  const folder = await mkdtemp(join(tmpdir(), "velmura-bench-"));
  let relay = await Relay.start({ port: 0, folder });
  const { app, stop } = await newPhone(relay.url, { messages, chats: contacts });
  const { accountPin, connection, controls, conversations, devices, newWords, secureStore } = app;
  await accountPin.setVelmuraPin(pin);
  const [finish, tell, other]: [number[], number[], number[]] = [[], [], []];
  for (let round = 0; round < 5; round++) {
    await devices.refreshDevices();
    const refusal = await newWords.requestRotation(newWords.newWordsForRotation(), pin);
    if (refusal) throw new Error(refusal);
    connection.disconnect();
    // The wait is over when the relay looks at its clock next.
    relay.store.run("UPDATE pending_rotations SET commit_at = 0");
    const port = Number(new URL(relay.url).port);
    await relay.stop();
    relay = await Relay.start({ port, folder });

    const started = performance.now();
    await connection.connectChannel();
    finish.push(performance.now() - started);
    if (await newWords.rotationRecord()) throw new Error("the move isn't finished");
    const finished = performance.now();
    while (asObject(readJsonObject((await secureStore.rotationKeysOwed.read()) ?? ""))?.told === false)
      await app.clock.sleep(1);
    tell.push(performance.now() - finished);
    const before = performance.now();
    for (const chat of conversations.all) await controls.queue(chat, { op: "keeporig", on: false });
    other.push(performance.now() - before);
  }
  await stop();
  await relay.stop();
  await rm(folder, { recursive: true, maxRetries: 3 });
  return { finish: median(finish), tell: median(tell), controls: median(other) };
}

import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { AppState } from "#app/app-state.ts";
import { VelmuraIdentity } from "#crypto/identity/identity.ts";
import { toBase64 } from "#crypto/primitives/encoding.ts";
import { publishedKeys } from "#features/security/onboarding/registration.ts";
import { Relay } from "#relay/relay.ts";
import type { Fields } from "#relay/server/requests/calls.ts";
import { PlainDevice } from "#test/plain/plain-device.ts";
import { newPhone } from "./phone.ts";
import { median, report } from "./report.ts";

const pin = "314159";
const manyContacts = 500;

/** A move to new recovery words: on the device that asked for it, and for the people who have to hear of it. */
export async function benchMoves(): Promise<void> {
  await benchTelling();
  await benchFinish();
}

/** Taking the words into use after years of writing against the first day, where at most 1.2 times is fine. */
async function benchFinish(): Promise<void> {
  const years = await finishMoves(1_000_000);
  const day = await finishMoves(100);
  report("finishing a move to new words", ["1,000,000 messages", years], ["100", day]);
}

/** How long one phone takes for several moves to new words in a row. */
async function finishMoves(messages: number): Promise<number> {
  const relay = await RestartedRelay.start();
  const { app, stop } = await newPhone(relay.url, { messages });
  await app.accountPin.setVelmuraPin(pin);
  const times: number[] = [];
  for (let round = 0; round < 5; round++) {
    await relay.completeMove(app);
    const started = performance.now();
    await app.connection.connectChannel();
    times.push(performance.now() - started);
    if (await app.newWords.rotationRecord()) throw new Error("the move isn't finished");
  }
  await stop();
  await relay.stop();
  return median(times);
}

/**
 * From the sign-in with the new words until the relay has the last notice, against as many ordinary controls after any other
 * connection: at most 1.5 times.
 */
async function benchTelling(): Promise<void> {
  const relay = await RestartedRelay.start();
  const { app, stop } = await newPhone(relay.url);
  const { connection, controls, conversations, outbox, secureStore } = app;
  await app.accountPin.setVelmuraPin(pin);
  for (let count = 0; count < manyContacts; count++)
    await app.contacts.addContact("", "", await somebodyAt(relay.url));
  const people = conversations.all.filter(
    ({ contact }) => contact.accountId && !app.contacts.isOfficial(contact.accountId),
  );
  const allSent = async () => {
    while (outbox.outboxBusy) await app.clock.sleep(10);
  };
  const timed = async (tell: () => Promise<void>) => {
    await allSent();
    connection.disconnect();
    const started = performance.now();
    await connection.connectChannel();
    await tell();
    await allSent();
    return performance.now() - started;
  };
  const tellAll = async () => {
    for (const chat of people) await controls.queue(chat, { op: "protect", on: true });
  };
  const carriedOut = async () => {
    while (await secureStore.rotationKeysOwed.read()) await app.clock.sleep(10);
  };
  await timed(tellAll);
  const [moves, ordinary]: [number[], number[]] = [[], []];
  for (let round = 0; round < 3; round++) {
    ordinary.push(await timed(tellAll));
    await relay.completeMove(app);
    moves.push(await timed(carriedOut));
  }
  report(
    `telling ${manyContacts} contacts`,
    ["of a move", median(moves)],
    ["anything else", median(ordinary)],
  );
  await stop();
  await relay.stop();
}

/** Gives the id of an account to which others can write, and that never answers. */
async function somebodyAt(relay: string): Promise<string> {
  const device = new PlainDevice(relay);
  const keys = {
    ...(await publishedKeys(VelmuraIdentity.generate())),
    device_pub: toBase64(device.keys.pub),
  };
  const { body } = await device.call("POST /api/register", keys as unknown as Fields);
  if (!body.account_id) throw new Error(`nobody could join: ${body.error}`);
  device.token = body.token;
  await device.call("POST /api/keys/caps", { caps: ["sealed"] });
  return body.account_id;
}

/** A relay that completes moves without their wait: it looks at its clock when it starts. */
class RestartedRelay {
  private constructor(
    private relay: Relay,
    private readonly folder: string,
  ) {}

  static async start(): Promise<RestartedRelay> {
    const folder = await mkdtemp(join(tmpdir(), "velmura-bench-"));
    return new RestartedRelay(await Relay.start({ port: 0, folder }), folder);
  }

  get url(): string {
    return this.relay.url;
  }

  /** Asks for a move, and gives the phone, which is offline then, nothing more to do than to sign in. */
  async completeMove({ connection, devices, newWords }: AppState): Promise<void> {
    await devices.refreshDevices();
    const refusal = await newWords.requestRotation(newWords.newWordsForRotation(), pin);
    if (refusal) throw new Error(refusal);
    connection.disconnect();
    this.relay.store.run("UPDATE pending_rotations SET commit_at = 0");
    const port = Number(new URL(this.url).port);
    await this.relay.stop();
    this.relay = await Relay.start({ port, folder: this.folder });
  }

  async stop(): Promise<void> {
    await this.relay.stop();
    await rm(this.folder, { recursive: true, maxRetries: 3 });
  }
}

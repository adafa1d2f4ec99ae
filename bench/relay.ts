import { execFileSync } from "node:child_process";
import { once } from "node:events";
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { PlainDevice } from "#test/plain/plain-device.ts";
import type { Line } from "#test/plain/plain-line.ts";
import { startRelayProgram } from "#test/relay-program.ts";

const devices = 1000;
const perSecond = 200;
/** As long as a short message is once it is sealed. */
const letter = "x".repeat(4000);

/**
 * A thousand devices that write to each other. VELMURA_RELAY_SECONDS makes it longer, and VELMURA_RELAY_RATE sends
 * more in a second.
 */
export async function benchRelay(): Promise<void> {
  const { VELMURA_RELAY_SECONDS: seconds = "10", VELMURA_RELAY_RATE: rate = perSecond } = process.env;
  const folder = await mkdtemp(join(tmpdir(), "velmura-relay-"));
  const { url, relay } = await startRelayProgram(folder);
  const people: Person[] = [];
  while (people.length < devices) {
    people.push(...(await Promise.all(Array.from({ length: 20 }, () => Person.join(url)))));
  }
  const before = memoryOf(relay.pid);
  const count = Number(seconds) * Number(rate);
  const started = performance.now();
  for (let sent = 0; sent < count; sent++) {
    const early = started + (sent * 1000) / Number(rate) - performance.now();
    if (early > 5) await sleep(early);
    any(people).write(any(people), sent);
  }
  // On a busy computer some are still on their way. Lost is what never comes.
  let seen: number;
  do {
    seen = Person.arrived.size;
    await sleep(3000);
  } while (Person.arrived.size > seen);

  const times = [...Person.arrived.values()].sort((a, b) => a - b);
  const at = (part: number) => `${times[Math.floor(times.length * part)]?.toFixed(0)} ms`;
  console.log(
    `${devices} devices, ${count} messages: ${count - times.length} lost, ${Person.doubled} doubled; ` +
      `half arrived within ${at(0.5)}, 99 of 100 within ${at(0.99)}; memory ${before} → ${memoryOf(relay.pid)}`,
  );
  relay.kill();
  await once(relay, "exit");
  await rm(folder, { recursive: true });
}

class Person {
  /** How long each message took. */
  static readonly arrived = new Map<number, number>();
  static doubled = 0;

  private constructor(
    private readonly account: string,
    private readonly queue: Line,
    private readonly lane: Line,
  ) {
    this.#read();
  }

  static async join(url: string): Promise<Person> {
    const device = await new PlainDevice(url).signUp();
    return new Person(device.account.id, await device.connect(), await device.lane());
  }

  write(to: Person, id: number): void {
    this.lane.push("sealed:send", { to: to.account, ciphertext: `${id} ${performance.now()} ${letter}` });
  }

  async #read(): Promise<void> {
    for (;;) {
      const [{ id, ciphertext }] = await this.queue.hears("message:new");
      this.queue.push("message:ack", { id });
      const [message = 0, sentAt = 0] = ciphertext.split(" ").map(Number);
      if (Person.arrived.has(message)) Person.doubled++;
      else Person.arrived.set(message, performance.now() - sentAt);
    }
  }
}

function any<T>(all: readonly T[]): T {
  return all[Math.floor(Math.random() * all.length)] as T;
}

/** Where the system can tell. */
function memoryOf(pid: number | undefined): string {
  try {
    return `${Math.round(Number(execFileSync("ps", ["-o", "rss=", "-p", `${pid}`])) / 1024)} MB`;
  } catch {
    return "?";
  }
}

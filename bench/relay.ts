import { execFileSync } from "node:child_process";
import { once } from "node:events";
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { PlainDevice, type Reply } from "#test/plain/plain-device.ts";
import type { Line } from "#test/plain/plain-line.ts";
import { startRelayProgram } from "#test/relay-program.ts";

/** Each device has two connections. With more of them, this program would be late and not the relay. */
const sizes = [1000, 2500, 5000];
/** The relay keeps up while 99 of 100 messages arrive within so many milliseconds. */
const timely = 1000;
/** As long as a short message is once it is sealed. */
const letter = "x".repeat(4000);

/**
 * More and more devices that write to each other, until the relay no longer keeps up. VELMURA_RELAY_SECONDS makes it longer,
 * and VELMURA_RELAY_RATE has a thousand devices send more in a second.
 */
export async function benchRelay(): Promise<void> {
  const { VELMURA_RELAY_SECONDS: seconds = "5", VELMURA_RELAY_RATE: rate = "200" } = process.env;
  const folder = await mkdtemp(join(tmpdir(), "velmura-relay-"));
  const { url, relay } = await startRelayProgram(folder);
  const people: Person[] = [];
  for (const devices of sizes) {
    while (people.length < devices)
      people.push(...(await Promise.all(Array.from({ length: 20 }, () => Person.join(url)))));
    const count = (Number(seconds) * Number(rate) * devices) / 1000;
    const { times, doubled } = await exchange(people, count, Number(seconds));
    const at = (part: number) => times[Math.floor(times.length * part)] ?? Number.POSITIVE_INFINITY;
    console.log(
      `${devices} devices, ${count} messages: ${count - times.length} lost, ${doubled} doubled; half arrived within ` +
        `${at(0.5).toFixed(0)} ms, 99 of 100 within ${at(0.99).toFixed(0)} ms; memory ${memoryOf(relay.pid)}`,
    );
    if (times.length < count || at(0.99) > timely) break;
  }
  relay.kill();
  await once(relay, "exit");
  await rm(folder, { recursive: true });
}

/** Spreads so many messages over the time, and gives how long each took that arrived. */
async function exchange(people: readonly Person[], count: number, seconds: number) {
  Person.arrived.clear();
  Person.doubled = 0;
  const started = performance.now();
  for (let sent = 0; sent < count; sent++) {
    const early = started + (sent * 1000 * seconds) / count - performance.now();
    if (early > 5) await sleep(early);
    any(people).write(any(people), sent);
  }
  // On a busy computer some are still on their way. Lost is what never comes.
  let seen: number;
  do {
    seen = Person.arrived.size;
    await sleep(3000);
  } while (Person.arrived.size > seen);
  return { times: [...Person.arrived.values()].sort((a, b) => a - b), doubled: Person.doubled };
}

/** One that comes through a proxy, from an address of its own. The relay takes only so many sign-ups from each. */
class DistantDevice extends PlainDevice {
  static #count = 0;
  readonly #address = `10.0.${DistantDevice.#count >> 8}.${DistantDevice.#count++ & 255}`;

  override call(...[route, body, headers]: Parameters<PlainDevice["call"]>): Promise<Reply> {
    return super.call(route, body, { ...headers, "x-forwarded-for": this.#address });
  }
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
    const device = await new DistantDevice(url).signUp();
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

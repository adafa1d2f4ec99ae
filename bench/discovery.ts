/*
 * Measures how long a phone takes to find the people in its address book through the relay's
 * discovery. Relay and phone run in this process, so the pauses and the heap reported are those of
 * both. The first lookup is set beside blinding, signing and finishing the same 2,000 numbers
 * without a relay. Then 100,000 beacons of other accounts are added, and a second lookup is set
 * beside merely downloading them all. The order matters, as the first lookup must run before the
 * beacons are there.
 */
import { constants, generateKeyPairSync, privateDecrypt, randomBytes } from "node:crypto";
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { monitorEventLoopDelay } from "node:perf_hooks";
import { RsaBssaBlinding } from "#crypto/discovery/blind-rsa.ts";
import { utf8 } from "#crypto/primitives/encoding.ts";
import { Relay } from "#relay/relay.ts";
import { newPhone } from "./phone.ts";
import { report } from "./report.ts";

/**
 * The last four digits run from 1000 to 2999, so the numbers are all different and equally long.
 */
const numbers = Array.from({ length: 2000 }, (_, count) => `+491512345${1000 + count}`);

/** A first lookup beside the bare blind signatures, and a second beside the bare download of the beacons. Each goal is 2. */
export async function benchDiscovery(): Promise<void> {
  const folder = await mkdtemp(join(tmpdir(), "velmura-bench-"));
  const relay = await Relay.start({ port: 0, folder });
  const phone = await newPhone(relay.url);
  const { book, lookup } = phone.app.discovery;
  const file = utf8(numbers.map((number) => `BEGIN:VCARD\nFN:Somebody\nTEL:${number}\nEND:VCARD\n`).join(""));
  await book.take({ size: file.length, read: async () => file });
  // Asked for ahead of the lookup, outside the measured time.
  await phone.app.relay.discoveryKey();

  const pauses = monitorEventLoopDelay();
  pauses.enable();
  const first = await timed(() => lookup.findPeopleIKnow());
  pauses.disable();
  report("a first lookup of 2,000 numbers", ["Velmura", first], ["bare signatures", bareSignatures()]);
  // The histogram counts in nanoseconds, so dividing by a million gives milliseconds.
  console.log(
    `  its longest pause, with the relay's signing in the same thread: ${Math.round(pauses.max / 1e6)} ms`,
  );

  addBeacons(relay, 100_000);
  const before = process.memoryUsage().heapUsed;
  const second = await timed(() => lookup.findPeopleIKnow());
  const grown = process.memoryUsage().heapUsed - before;
  const headers = { authorization: `Bearer ${await phone.app.secureStore.token.read()}` };
  const bare = await timed(async () => {
    // Page by page: each answer names the since of the next request, and null ends the loop.
    // Parsing the JSON is part of the measured time.
    for (let since: number | null = 0; since !== null; )
      since = (await (await fetch(`${relay.url}/api/discovery/beacons?since=${since}`, { headers })).json())
        .next;
  });
  report("a second lookup among 100,000 beacons", ["Velmura", second], ["bare download", bare]);
  console.log(`  the heap, with the relay's, grew by ${Math.round(grown / 1e6)} MB`);

  await phone.stop();
  await relay.stop();
  await rm(folder, { recursive: true });
}

async function timed(work: () => Promise<unknown>): Promise<number> {
  const started = performance.now();
  await work();
  return performance.now() - started;
}

function bareSignatures(): number {
  // Making the key pair is slow and happens once, so it's done before the clock starts.
  const { privateKey, publicKey } = generateKeyPairSync("rsa", { modulusLength: 2048 });
  const modulus = Buffer.from(publicKey.export({ format: "jwk" }).n ?? "", "base64url");
  const key = { n: BigInt(`0x${modulus.toString("hex")}`), e: 65_537n };
  const started = performance.now();
  for (const number of numbers) {
    const { blindedB64, ctx } = RsaBssaBlinding.blind(key, utf8(number), { deterministic: true });
    // RSA without padding is the bare private-key operation, which is just what signing a blinded
    // message takes. The input must be as long as the modulus, 256 bytes here.
    const signed = privateDecrypt(
      { key: privateKey, padding: constants.RSA_NO_PADDING },
      Buffer.from(blindedB64, "base64url"),
    );
    ctx.finalize(signed.toString("base64url"));
  }
  return performance.now() - started;
}

function addBeacons({ store }: Relay, count: number): void {
  const random = (length: number) => randomBytes(length).toString("base64url");
  // All the rows go in within a single call of whole, each account ahead of the beacon that refers
  // to it. Token and box are random and only need to fill the table.
  store.whole(() => {
    for (let made = 0; made < count; made++) {
      store.run("INSERT INTO accounts (id, made_at) VALUES (?, 0)", `other ${made}`);
      store.run(
        "INSERT INTO beacons (account, slot, token, box) VALUES (?, 0, ?, ?)",
        `other ${made}`,
        random(32),
        random(110),
      );
    }
  });
}

/*
 * Measures two kinds of sync between devices, each beside bare work of the same size. The first
 * moves 1 GB between two sessions in this process, with connections led to the loopback address,
 * and then seals, opens and hashes as much without a network. The second restores one account on
 * two devices, writes a long history into each database while its program is stopped, and has a
 * page in the browser scan the code of the other device. Functions given to page.evaluate run in
 * the page, so they can use only their arguments and what the page itself holds.
 */
import { createHash, randomBytes } from "node:crypto";
import { mkdtemp, open, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Browser } from "playwright-core";
import { Program } from "#app/program.ts";
import { build } from "#build";
import { NativeAes } from "#crypto/primitives/native-aes.ts";
import { LanSyncServer, lanConnect } from "#features/devices/sync/local-network.ts";
import { nonceOf } from "#features/devices/sync/sealed-transport.ts";
import { SyncSession } from "#features/devices/sync/sync-session.ts";
import type { SyncTransport } from "#features/devices/sync/transport.ts";
import { databasesIn } from "#platform/node/database.ts";
import { openEventLog } from "#platform/node/event-log.ts";
import { NodePlatform } from "#platform/node/node-platform.ts";
import type { Net } from "#platform/platform.ts";
import { Velmura } from "#test/velmura.ts";
import { writeHistory } from "./history/history.ts";
import { growthDuring, timed } from "./history/transfers.ts";
import { report } from "./report.ts";

const gigabyte = 1_000_000_000;
const frame = 32_768;

/** As if this machine were in a network at home. */
function putAtHome(net: Net): void {
  // Kept before net.connect is replaced below. The replacement calls this one, and would call
  // itself without end if it looked up net.connect instead.
  const connect = net.connect.bind(net);
  net.interfaces = async () => [{ name: "wlan0", addresses: ["192.168.7.7"] }];
  // Only the address changes; the port and whatever else the caller gave stay. The made-up home
  // address is thus announced but never dialled.
  net.connect = (to) => connect({ ...to, address: "127.0.0.1" });
}

/** 1 GB against sealing, opening and hashing its frames: at most 3 times is fine, and 150 MB more memory. */
export async function benchLocalTransport(machine: NodePlatform): Promise<void> {
  const { clock, files, jobs } = machine;
  const path = (name: string) => `${files.support}/${name}`;
  const file = await open(path("delta"), "w");
  const piece = randomBytes(1_000_000);
  // 1,000 writes of the same 1 MB, so that only one piece is held in memory and the file is
  // exactly 1 GB long.
  for (let at = 0; at < gigabyte; at += piece.length) await file.write(piece);
  await file.close();

  const { net } = machine;
  // This changes the net of the machine that was passed in, and nothing puts it back afterwards.
  putAtHome(net);
  const secret = randomBytes(32);
  const server = await LanSyncServer.start(net, secret, clock);
  if (!server) throw new Error("no network");
  // Accepting and connecting are begun together, since each is one end of the same connection. The
  // accepting end comes first in the array, and that order decides below who sends.
  const ends = await Promise.all([server.accept(), lanConnect(net, server.offer, secret, clock)]);
  const session = (transport: SyncTransport, delta: string | undefined) =>
    new SyncSession({
      transport,
      clock,
      files,
      jobs,
      signal: new AbortController().signal,
      newFile: async () => path("received"),
      manifest: async () => [new TextEncoder().encode("{}")],
      deltaFor: async () => delta,
      take: async () => 1,
      onStage: () => {},
      onProgress: () => {},
      log: () => {},
    }).run();
  // Set from inside the work, because growthDuring hands back the growth in memory and not the
  // time.
  let took = 0;
  const work = async () => {
    // Both sessions must run at once, as they talk to each other. Only the first has a file to
    // give; the other gets undefined and receives.
    took = await timed(() =>
      Promise.all(ends.map((end, index) => session(end, index === 0 ? path("delta") : undefined))),
    );
  };
  const [grown] = await growthDuring(work, [[process.pid]]);
  const bare = await timed(() => sealOpenHash(piece));
  report("1 GB over the local transport", ["sent", took], ["sealed, opened and hashed", bare]);
  console.log(`meanwhile this process, which is both devices, grew by ${grown} MB`);
}

async function sealOpenHash(bytes: Uint8Array): Promise<void> {
  const aes = await NativeAes.of(randomBytes(32));
  const sent = createHash("sha256");
  const received = createHash("sha256");
  // 1,000,000,000 / 32,768 is about 30,517.6, so the loop runs 30,518 times, the last time for a
  // whole frame too.
  for (let count = 0; count < gigabyte / frame; count++) {
    // 30 whole frames fit into the piece of 1,000,000 bytes: the last starts at 29 * 32,768 =
    // 950,272 and ends at 983,040. A 31st would be cut short.
    const from = (count % 30) * frame;
    const plain = bytes.subarray(from, from + frame);
    sent.update(plain);
    // Sealing and opening must use the nonce of the same count, or the frame wouldn't open. The
    // two hashes stand for the sender's and the receiver's.
    received.update(await aes.open(nonceOf(count), await aes.seal(nonceOf(count), plain)));
  }
  sent.digest();
  received.digest();
}

/**
 * 100 new messages between two histories of 200,000 against reading the wire ids of both: at most 10 times is fine, and no
 * frame may be later than 100 ms.
 */
export async function benchDeviceSync(relay: string, browser: Browser): Promise<void> {
  // This device has to come first, since the second is restored from its recovery words.
  const other = await firstDevice(relay);
  const years = await secondDevice(relay, browser, other.words);
  const { page } = years;
  // Read before the sync, so that the 100 new messages count only where they were written. The two
  // times are added up, as a sync concerns both histories.
  const bare = readWireIds(years.folder, years.key) + readWireIds(other.folder, other.key);
  const code = await other.app.linking.sync.startLanSyncListen();
  const { latest, rest, result, took } = await page.evaluate(scan, code ?? "");
  report(`100 new messages between two histories (${result})`, ["synced", took], ["read the wire ids", bare]);
  report("its latest frame", ["while syncing", latest], ["in five seconds at rest", rest]);
  await other.stop();
  await years.velmura.stop();
}

/** Runs in the page. */
async function scan(code: string) {
  const { app } = window.velmura as Program;
  let latest = 0;
  let last = performance.now();
  let isOver = false;
  const watch = (now: number) => {
    // How late a frame is, counting from 60 frames a second: one that comes 50 ms after the one
    // before is about 33 ms late. Starting from 0, the maximum ignores frames that come early.
    latest = Math.max(latest, now - last - 1000 / 60);
    last = now;
    if (!isOver) requestAnimationFrame(watch);
  };
  requestAnimationFrame(watch);
  await app.clock.sleep(5000);
  const rest = latest;
  // Starts the maximum afresh, so that a late frame at rest isn't blamed on the sync.
  latest = 0;
  const started = performance.now();
  await app.linking.sync.startLanSyncScan(code);
  const took = performance.now() - started;
  // Frames are watched for one more second, so work that follows the sync still shows in the
  // latest frame, though no longer in the time taken.
  await app.clock.sleep(1000);
  isOver = true;
  const { error, newHere, newThere } = app.linking.sync.deviceSync ?? {};
  return { took, latest, rest, result: error ?? `${newHere} came, ${newThere} went` };
}

/** Without a window, and with 100 messages more. */
async function firstDevice(relay: string) {
  const folder = await mkdtemp(join(tmpdir(), "velmura-bench-"));
  // Called twice on the same folder: once to make the account and its key, and again to open the
  // history written in between.
  const start = async () => {
    const machine = await NodePlatform.open({ folder, eventLog: await openEventLog(folder, build) });
    putAtHome(machine.net);
    const program = await Program.open(machine, { ...build, relay });
    await program.start();
    const stop = async () => {
      await program.stop();
      await machine.stop();
    };
    return { app: program.app, folder: machine.files.support, stop };
  };
  const begun = await start();
  await begun.app.onboarding.quickStart();
  // The words and the key are read while the program still runs, because the history is written
  // with that key after it has stopped.
  const words = begun.app.onboarding.recoveryPhrase.join(" ");
  const key = (await begun.app.storeBoot.dbKeyFor()) ?? "";
  await begun.stop();
  // 200,100 messages here against 200,000 on the second device leave 100 to be synced.
  writeHistory({ folder: begun.folder, key, slot: "", messages: 200_100, chats: 200 });
  const { stop, ...device } = await start();
  // The folder may go only once program and machine have stopped using it.
  const end = async () => {
    await stop();
    await rm(folder, { recursive: true, maxRetries: 3 });
  };
  return { ...device, key, words, stop: end };
}

async function secondDevice(relay: string, browser: Browser, words: string) {
  const velmura = await Velmura.start(relay, browser);
  const first = await velmura.open();
  await first.waitForFunction(() => window.velmura?.app.storeBoot.dataReady);
  const { folder, key } = await first.evaluate(async (phrase) => {
    const { app, platform } = window.velmura as Program;
    await app.recovery.restoreFromPhrase(phrase);
    app.accountPin.deferPinSetup();
    app.onboarding.completeOnboarding();
    await app.onboarding.markTourSeen();
    return { folder: platform.files.support, key: (await app.storeBoot.dbKeyFor()) ?? "" };
  }, words);
  // Page and host are both ended before the history is written into their folder, and started
  // again to read it from there.
  await first.context().close();
  await velmura.signal("SIGTERM");
  writeHistory({ folder, key, slot: "", messages: 200_000, chats: 200 });
  await velmura.startHost();
  const page = await velmura.open();
  await page.waitForFunction(() => window.velmura?.app.storeBoot.isOpen);
  await page.evaluate(() => {
    // The page has a net object of its own, which putAtHome in this process doesn't reach. The
    // change is lost with the page, so it comes after the last opening.
    const { net } = (window.velmura as Program).platform;
    const { connect } = net;
    net.connect = (to) => connect({ ...to, address: "127.0.0.1" });
  });
  return { folder, key, page, velmura };
}

function readWireIds(folder: string, key: string): number {
  const db = databasesIn(folder).open("velmura_messages.db", key);
  // The clock starts after the database is open, so only the query counts.
  const started = performance.now();
  db.lists("SELECT contact_id, wire_id FROM messages WHERE wire_id <> ''");
  const took = performance.now() - started;
  db.close();
  return took;
}

/*
 * Measures sending a finished backup of 1 GB from a page to a WebDAV server and to the cloud, each
 * beside a plain PUT of the same file. The relay, the server and the host are started apart from
 * this process, and the file is written straight into the host's folder. For each place the bare
 * PUT runs first, and then the page uploads while the memory of page and host is watched.
 * Everything is stopped before the folder is removed.
 */
import { randomBytes } from "node:crypto";
import { once } from "node:events";
import { createReadStream } from "node:fs";
import { mkdtemp, open, rm } from "node:fs/promises";
import { request } from "node:http";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { pipeline } from "node:stream/promises";
import type { Browser } from "playwright-core";
import type { Program } from "#app/program.ts";
import { startRelayProgram } from "#test/relay-program.ts";
import { fetchServers } from "#test/servers/debian-servers.ts";
import { startWebDav } from "#test/servers/webdav-server.ts";
import { Velmura } from "#test/velmura.ts";
import { report } from "../report.ts";
import { growthDuring, pagesOf, timed } from "./transfers.ts";

const size = 1_000_000_000;

/**
 * A backup of 1 GB that a window sends to a WebDAV server and to the cloud, against a bare PUT of the same file: at most 2
 * times is fine. Page and host may each grow by 100 MB meanwhile.
 */
export async function benchBackupUploads(browser: Browser): Promise<void> {
  fetchServers();
  const root = await mkdtemp(join(tmpdir(), "velmura-bench-"));
  // In a process of its own, which measuring doesn't hold up.
  const { relay, url: relayUrl } = await startRelayProgram(join(root, "relay"));
  const server = await startWebDav(root);
  const velmura = await Velmura.start(relayUrl, browser);
  const page = await velmura.open();
  await page.waitForFunction(() => window.velmura?.app.storeBoot.dataReady);
  const path = await page.evaluate(async () => {
    const { app, platform } = window.velmura as Program;
    await app.onboarding.quickStart();
    // Saved under the id that both places below carry, and with the password that put sends as
    // well.
    await app.secureStore.backupSecret("bench").save("pw");
    return `${platform.files.support}/bench.velmura`;
  });
  // Random bytes instead of a real backup: only the sending is measured, not the making.
  await write(path);
  const places = [
    { id: "bench", kind: "webdav", on: true, s: { url: `${server.url}/backups`, user: "u" } },
    { id: "bench", kind: "cloud", on: true, s: { region: "eu" } },
  ];
  for (const place of places) {
    // Always goes to the WebDAV server, so the upload to the cloud is compared with that too. It's
    // measured again for each place.
    const bare = await timed(() => put(path, `${server.url}/bare`));
    const send = () =>
      page.evaluate(
        async ({ path, place }) => {
          const { app } = window.velmura as Program;
          const destination = await app.backups.places.destinationOf(place);
          await destination.upload(path, "velmura-backup-20260105093000-1a2b3c4d.velmura", () => {});
        },
        { path, place },
      );
    // Handed out through this variable, since growthDuring returns only the growth.
    let took = 0;
    const [ofPage, ofHost] = await growthDuring(async () => {
      took = await timed(send);
    }, [await pagesOf(browser), [velmura.pid]]);
    report("a backup of 1 GB", [`sent to ${place.kind}`, took], ["a bare PUT", bare]);
    console.log(`meanwhile the page grew by ${ofPage} MB, the host by ${ofHost} MB`);
  }
  await velmura.stop();
  await server.stop();
  relay.kill("SIGKILL");
  // Waits until the relay is really gone, because its folder lies within the root that is removed
  // next.
  await once(relay, "exit");
  await rm(root, { recursive: true });
}

async function write(path: string): Promise<void> {
  const file = await open(path, "w");
  const piece = randomBytes(10_000_000);
  // 100 writes of the same 10 MB make up the full size.
  for (let at = 0; at < size; at += piece.length) await file.write(piece);
  await file.close();
}

async function put(path: string, url: string): Promise<void> {
  // Without a length, Node would send the streamed body in chunks. It must match the file exactly.
  const headers = { "content-length": size };
  const sending = request(url, { method: "PUT", auth: "u:pw", headers });
  // Listens before the body is sent, as the server may answer before the pipeline has ended, and
  // the event would then be missed.
  const answered = once(sending, "response");
  await pipeline(createReadStream(path), sending);
  const [answer] = await answered;
  if (answer.statusCode >= 300) throw new Error(`the server answered ${answer.statusCode}`);
  // Discards the body of the answer, which would otherwise keep the connection occupied.
  answer.resume();
}

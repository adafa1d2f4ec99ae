/*
 * Starts real relays over temporary folders and fetches from them over HTTP, or over a bare socket
 * where timing or several requests on one connection matter. The tests cover ranges, paths that
 * must stay out of reach, the fallback to the packs of the build, and what becomes of open files
 * when a download grows, breaks off or is asked for many times over.
 */
import { once } from "node:events";
import { appendFile, mkdir, readdir, readlink, symlink, writeFile } from "node:fs/promises";
import { get, type IncomingMessage } from "node:http";
import { connect } from "node:net";
import { join } from "node:path";
import { expect, test } from "vitest";
import { build } from "#build";
import { verifiedPayload } from "#crypto/primitives/signed-pack.ts";
import { readPackIndex } from "#features/faces/packs/pack-index.ts";
import { readPack } from "#features/faces/packs/sticker-pack.ts";
import { sha256Hex } from "#features/updates/manifest-signature.ts";
import { emptyFolder } from "#test/folder.ts";
import { startRelay } from "#test/relay.ts";
import { shippedFolder } from "./published-files.ts";

/**
 * Writes the given files, named by their path under the published folder, before the relay starts.
 */
async function relayWithFiles(files: Record<string, string | Uint8Array>) {
  const folder = await emptyFolder();
  const published = join(folder, "published");
  for (const [path, content] of Object.entries(files)) {
    // The `..` takes the file name off again, which leaves the folder to be made.
    await mkdir(join(published, path, ".."), { recursive: true });
    await writeFile(join(published, path), content);
  }
  const { url } = await startRelay({ folder });
  /** Unlike `fetch`, sends the path as it is written. */
  const ask = async (path: string): Promise<IncomingMessage> =>
    (await once(get(url, { path }), "response"))[0];
  return { url, published, ask };
}

test("a download can be resumed at any byte, and is told when nothing is left", async () => {
  const { url } = await relayWithFiles({ "downloads/a.apk": "0123456789" });
  // The file has ten bytes. From byte 4 on there are 10 - 4 = 6 left, while byte 10 is already
  // past the last one, which is 9. The relay reads only ranges of the form `bytes=N-`, so
  // `bytes=-4` is ignored and gets the whole file with a 200.
  for (const [method, range, status, length, body] of [
    ["GET", undefined, 200, "10", "0123456789"],
    ["HEAD", undefined, 200, "10", ""],
    ["GET", "bytes=4-", 206, "6", "456789"],
    ["GET", "bytes=-4", 200, "10", "0123456789"],
    ["GET", "bytes=10-", 416, null, '{"error":"past_the_end"}'],
  ] as const) {
    const answer = await fetch(`${url}/downloads/a.apk`, { method, headers: range ? { range } : {} });
    const got = [answer.status, answer.headers.get("content-length"), await answer.text()];
    expect(got, `${method} ${range}`).toEqual([status, length, body]);
  }
});

test("a file that is published anew while somebody fetches it adds nothing to what was announced", async () => {
  const size = 30_000_000;
  const { url, published } = await relayWithFiles({ "downloads/a.apk": new Uint8Array(size) });
  const socket = connect(Number(new URL(url).port), "127.0.0.1");
  // The connection has to close after the answer, or reading the socket to its end below would
  // wait for more.
  socket.write("GET /downloads/a.apk HTTP/1.1\r\nhost: relay\r\nconnection: close\r\n\r\n");
  // Once something can be read, the relay has measured the file and announced its length. The size
  // is chosen large so that most of it is still to be sent when the file grows.
  await once(socket, "readable");
  await appendFile(join(published, "downloads/a.apk"), "more");
  const answer = Buffer.concat(await socket.toArray());
  // The body begins after the four bytes of the blank line that ends the headers. The appended
  // "more" would make it four bytes too long.
  expect(answer.length - answer.indexOf("\r\n\r\n") - 4).toBe(size);
});

test("nothing but the published files can be reached", async () => {
  const { published, ask } = await relayWithFiles({
    "assets/media/beta/learn/index.json": "{}",
    "downloads/packs/.half-written": "x",
    "elsewhere/secret": "x",
  });
  // One link leads to a file and one to a folder, since a link anywhere on the way has to be
  // refused, not only at the end.
  await symlink(join(published, "elsewhere/secret"), join(published, "downloads/link"));
  await symlink(join(published, "elsewhere"), join(published, "downloads/linked"));
  // Shows that the query is cut off before the file is looked up, and that the 404s below don't
  // come from a relay that serves nothing.
  expect((await ask("/assets/media/beta/learn/index.json?x")).statusCode).toBe(200);
  // These are a folder outside the served ones, a missing file, folders with and without a final
  // slash, a name with a leading dot, both links, and ways up written plainly, escaped and with
  // backslashes. `ask` is needed because `fetch` would resolve `..` before sending.
  for (const path of [
    "/elsewhere/secret",
    "/downloads/missing",
    "/downloads/packs",
    "/downloads/packs/",
    "/downloads/packs/.half-written",
    "/downloads/link",
    "/downloads/linked/secret",
    "/downloads/../elsewhere/secret",
    "/downloads/..%2felsewhere%2fsecret",
    "/downloads/..\\elsewhere\\secret",
  ])
    expect((await ask(path)).statusCode, path).toBe(404);
});

test("a relay that has published nothing has the packs of its build, and this build takes them", async () => {
  // The relay's own folder is empty, so whatever it answers here comes from the shipped one.
  const { url, published } = await startRelay({ folder: await emptyFolder(), shippedFolder });
  const packs = `${url}/downloads/packs`;
  const index = readPackIndex(await (await fetch(`${packs}/index.json`)).json()) ?? [];
  expect(index.map(({ name }) => name)).toEqual(["Velmu", "Nubix"]);
  for (const { file, id, sha256 } of index) {
    const pack = new Uint8Array(await (await fetch(`${packs}/${file}`)).arrayBuffer());
    // The index and the packs have to be built together: a pack that was changed alone no longer
    // has the hash that its entry names.
    expect(sha256Hex(pack)).toBe(sha256);
    expect(readPack(verifiedPayload(pack, [build.publisherKey])).id).toBe(id);
  }

  const { langs } = (await (await fetch(`${packs}/lang/index.json`)).json()) as Record<
    string,
    { file: string }[]
  >;
  expect(langs?.length).toBeGreaterThan(0);
  for (const { file } of langs ?? []) {
    const pack = new Uint8Array(await (await fetch(`${packs}/lang/${file}`)).arrayBuffer());
    // Nothing is compared here, so the test relies on this call throwing when the signature isn't
    // the publisher's.
    verifiedPayload(pack, [build.publisherKey]);
  }

  // What the owner publishes comes first.
  await mkdir(join(published.folder, "downloads/packs"), { recursive: true });
  await writeFile(join(published.folder, "downloads/packs/index.json"), "own");
  expect(await (await fetch(`${packs}/index.json`)).text()).toBe("own");
  // The fallback is decided file by file. The folder now has its own index but not this pack,
  // which still comes from the build.
  expect((await fetch(`${packs}/${index[0]?.file}`)).status).toBe(200);
});

test("a download that is broken off isn't taken for a fault of the relay's", async () => {
  const { ask } = await relayWithFiles({ "downloads/a.apk": new Uint8Array(20 << 20) });
  // `ask` returns as soon as the headers are there, so 20 MiB are still on their way when the
  // connection is cut. The next request has to find the relay working.
  (await ask("/downloads/a.apk")).destroy();
  expect((await ask("/downloads/a.apk")).statusCode).toBe(200);
});

test.runIf(process.platform === "linux")(
  "requests that are heaped on one connection hold one file open, and none once it has ended",
  async () => {
    const { url, published, ask } = await relayWithFiles({ "downloads/a.apk": new Uint8Array(20 << 20) });
    // Counts the descriptors of this process that point into the published folder, which works
    // because the relay runs in the same process. A descriptor may be closed between listing and
    // reading it, and then counts as an empty path.
    async function openFiles(): Promise<number> {
      const all = await readdir("/proc/self/fd");
      const paths = await Promise.all(all.map((fd) => readlink(`/proc/self/fd/${fd}`).catch(() => "")));
      return paths.filter((path) => path.startsWith(published)).length;
    }
    const stranger = connect(Number(new URL(url).port), "127.0.0.1");
    // Fifty requests are sent at once and the answers aren't read through, so the first download
    // stalls and the others wait behind it.
    stranger.write("GET /downloads/a.apk HTTP/1.1\r\nHost: relay\r\n\r\n".repeat(50));
    await once(stranger, "readable");
    // A whole request on another connection gives the relay time to open further files, if it were
    // to do so, before they are counted.
    await ask("/downloads/missing");
    expect(await openFiles()).toBe(1);
    stranger.destroy();
    // The relay notices the broken connection and closes its file some time after `destroy`, so
    // the count is repeated until it reaches 0.
    await expect.poll(openFiles).toBe(0);
  },
);

/*
 * Tests the WebDAV destination end to end, through a phone of the test kit, against real servers
 * and against small scripted ones. Tests that need real servers are skipped where hasServers is
 * false; the last two run anywhere. Most build a destination with webDav, put a front before the
 * server that changes some answers, and then look at the server's own folder, so that a success is
 * judged by what was stored.
 */
import { mkdir, readdir, readFile, utimes, writeFile } from "node:fs/promises";
import type { IncomingMessage } from "node:http";
import { join } from "node:path";
import { describe, expect, test } from "vitest";
import type { Build } from "#build";
import { minutes, seconds } from "#test/clock.ts";
import { phones } from "#test/phone.ts";
import { hasServers } from "#test/servers/debian-servers.ts";
import {
  archive,
  inItsTime,
  keepsItsPromises,
  takesWhatItPasses,
} from "#test/servers/destination-promises.ts";
import { before, habits, nextcloud } from "#test/servers/front.ts";
import { serve, servePublic } from "#test/servers/server.ts";
import { webDavServer } from "#test/servers/webdav-server.ts";
import { Wire } from "#test/wire.ts";
import { BackupNames } from "../backup-names.ts";
import { destinationFor } from "../destination-for.ts";
import type { PlaceSettings } from "../place.ts";

const backup = "velmura-backup-20260105093000-1a2b3c4d.velmura";

/**
 * Gives a phone and a maker of destinations for it. User "u" and secret "pw" are the defaults, and
 * a test can override both, as the one with the password "wrong" does.
 */
async function webDav(build: Partial<Build> = {}) {
  const [phone] = await phones(1, { build });
  const to = (s: PlaceSettings, secret = "pw") =>
    destinationFor(
      { id: "p1", kind: "webdav", on: true, s: { user: "u", ...s } },
      { platform: phone.platform, secret },
    );
  return { phone, to };
}

keepsItsPromises("WebDAV", async () => {
  if (!hasServers) return undefined;
  const server = await webDavServer();
  const { phone, to } = await webDav();
  // Stands between the phone and the server, so that the connection can be cut and mended while
  // the server itself keeps running.
  const wire = new Wire(server.url);
  const folder = join(server.folder, "My backups ü+");
  await mkdir(folder);
  // The address is given unencoded, as a user would type it. The space, the "ü" and the "+" all
  // have to survive encoding on the way out and decoding in the listing.
  const url = `${await wire.url()}/My backups ü+`;
  return {
    phone,
    destination: () => to({ url }),
    // Sorted, as readdir promises no order.
    stored: async () => (await readdir(folder)).sort(),
    leave: (name) => writeFile(join(folder, name), ""),
    cut: () => wire.cut(),
    mend: () => wire.mend(),
  };
});

describe.skipIf(!hasServers)(
  "a server takes the backups of each place that passes its check, also one that",
  () => {
    test.each(Object.entries(habits))("%s", async (_, habit) => {
      const server = await webDavServer();
      // The habit is called here, so each case starts with a fresh one and a server of its own.
      const { url } = await serve(before(server.url, habit()));
      const { phone, to } = await webDav();
      const stored = () => readdir(server.folder);
      await takesWhatItPasses({ phone, stored, destination: () => to({ url }) });
    });

    test.each(["apache", "nginx"] as const)("is %s behind a proxy that ends TLS", async (program) => {
      const server = await webDavServer(program);
      // The front is reached by https: while the server behind it is not, which is the case that
      // the second try with http: in #move is for.
      const { dialler, url } = await servePublic(before(server.url));
      const { phone, to } = await webDav({ dialler });
      const stored = () => readdir(server.folder);
      await takesWhatItPasses({ phone, stored, destination: () => to({ url }) });
    });
  },
);

// The first address names no user, so the id has to come from the server. The second has one in
// its path and a doubled slash in front.
test.skipIf(!hasServers).each(["/remote.php/webdav", "//remote.php/dav/files/ana"])(
  "Nextcloud and ownCloud take a backup that is too large for one request, at %s/",
  async (address) => {
    const server = await webDavServer();
    const { url } = await serve(await nextcloud(server));
    const { phone, to } = await webDav();
    // 67,108,865 bytes, one more than 64 MiB, so that the upload takes the way in parts.
    const { bytes, path } = await archive(phone, 64 * 1_048_576 + 1);
    // An unfinished name from an hour earlier: 093000 becomes 083000. It stands for the folder of
    // parts of an upload that was cut off.
    const cutOff = BackupNames.unfinished(backup.replace("0930", "0830"));
    await mkdir(join(server.folder, "remote.php/dav/uploads/ana", cutOff));
    // Dates the folder one second after the start of 1970, so that it is old enough to count as
    // abandoned.
    await utimes(join(server.folder, "remote.php/dav/uploads/ana", cutOff), 1, 1);
    const moved: number[] = [];
    await to({ url: `${url}${address}/My backups` }).upload(path, backup, (sent) => moved.push(sent));
    // Progress is counted over the whole file, not for each part, so the last report must be the
    // full length.
    expect(moved.at(-1)).toBe(bytes.length);
    const ofAna = join(server.folder, "remote.php/dav/files/ana/My backups");
    expect(await readdir(ofAna)).toEqual([backup]);
    expect(Buffer.compare(await readFile(join(ofAna, backup)), bytes)).toBe(0);
    // Both the abandoned folder and the one of this upload must be gone.
    expect(await readdir(join(server.folder, "remote.php/dav/uploads/ana"))).toEqual([]);
  },
);

// A 404 means that the server takes no parts, so the file goes in one request. A 507 ends the
// upload, since a single request would find no more room.
test.skipIf(!hasServers).each([
  [404, "takes", undefined],
  [507, "has no room for", "space"],
])("a server with such an address that answers %i to parts %s a large backup", async (status, _, code) => {
  const server = await webDavServer();
  await mkdir(join(server.folder, "remote.php/webdav"), { recursive: true });
  // A status answers the request in place of the server; undefined lets it through.
  const pass = before(server.url, ({ method, url }) => {
    return method === "MKCOL" && url?.includes("/uploads/") ? status : undefined;
  });
  const { url } = await serve((asked, response) => {
    // The user id that the upload asks for before it tries parts. Without it, the MKCOL under test
    // would never be sent.
    if (asked.url?.startsWith("/ocs/")) response.end('{"ocs":{"data":{"id":"ana"}}}');
    else pass(asked, response);
  });
  const { phone, to } = await webDav();
  const { path } = await archive(phone, 64 * 1_048_576 + 1);
  const sent = to({ url: `${url}/remote.php/webdav` }).upload(path, backup);
  // A successful upload gives undefined, and so does the right side when there is no code. One
  // line thus covers both rows.
  expect(await sent.catch((error) => error)).toEqual(code && expect.objectContaining({ code }));
  expect(await readdir(join(server.folder, "remote.php/webdav"))).toEqual(code ? [] : [backup]);
});

test.skipIf(!hasServers)("a server has the time to copy a backup to its place", async () => {
  const { phone, to } = await webDav();
  const server = await webDavServer();
  const slow = before(server.url, async ({ method }) => {
    // Five minutes pass on the phone's clock during the move. The ordinary limit for an answer is
    // one minute, so this holds only while moves use the limits of uploads.
    if (method === "MOVE") await phone.clock.skip(minutes(5));
    return undefined;
  });
  const { path } = await archive(phone, 6);
  await to({ url: (await serve(slow)).url }).upload(path, backup);
  expect(await readdir(server.folder)).toEqual([backup]);
});

test.skipIf(!hasServers)("a server that can't be used as it was typed says why", async () => {
  const server = await webDavServer();
  const { phone, to } = await webDav();
  await mkdir(join(server.folder, "shelf"));
  const { url } = server;
  const page = await serve((asked, response) =>
    asked.resume().once("end", () => response.writeHead(405).end()),
  );
  // The answer undefined means that the check passed. The first row also makes the folder "new",
  // which the uploads further down use.
  const checks = [
    [to({ url: `${url}/new` }), undefined],
    [to({ url: `${url}/none/new` }), "The folder above the backup folder does not exist on your server."],
    [to({ url: `${url}/shelf/` }), "Your server did not accept the user name or password."],
    [to({ url }, "wrong"), "Your server did not accept the user name or password."],
    [
      to({ url: page.url }),
      "There is no WebDAV folder at that address. Copy the one that your server shows for WebDAV, from https:// on.",
    ],
    [
      to({ url: "http://127.0.0.1:1/" }),
      "Could not reach your server. Check the address and the connection.",
    ],
  ] as const;
  const { places } = phone.app.backups;
  for (const [destination, answer] of checks)
    expect(await places.checkBackupPlace(() => destination)).toBe(answer);
  // The destination is made inside the callback, so an error from its constructor also reaches
  // checkBackupPlace and becomes an answer.
  expect(await places.checkBackupPlace(() => to({ url: "nas/dav" }))).toContain("begins with https://");

  // One that is there already is never replaced, and nothing is left of the new one.
  const { path } = await archive(phone, 6);
  await to({ url: `${url}/new` }).upload(path, backup);
  // The move asks the server not to overwrite, and 412 is its answer when the name is taken.
  await expect(to({ url: `${url}/new` }).upload(path, backup)).rejects.toMatchObject({
    message: "Your server refused the request (412).",
  });
  expect(await readdir(join(server.folder, "new"))).toEqual([backup]);
});

test("a server that is full, stalls or ends early fails the transfer in its own words", async () => {
  const { phone, to } = await webDav();
  const { url } = await serve((request, response) => {
    const { method, url: asked = "" } = request;
    // With 404 to PROPFIND and 405 to MKCOL the folder counts as present, so each upload gets as
    // far as its PUT.
    if (method === "MKCOL") response.writeHead(405).end();
    else if (method === "PROPFIND" || method === "DELETE") response.writeHead(404).end();
    // It refuses at once, and reads nothing of what still comes.
    else if (method === "PUT" && asked.startsWith("/full/")) response.writeHead(507).end("no room");
    else if (method === "PUT") request.pause();
    else if (asked.startsWith("/short/")) {
      response.write("half");
      response.end();
    } else response.writeHead(200, { "content-length": 10 }).write("half");
  });
  const { path } = await archive(phone, 12_000_000);
  const upload = (folder: string) => to({ url: `${url}/${folder}` }).upload(path, backup);
  await expect(upload("full")).rejects.toMatchObject({
    code: "space",
    message: "Your server is out of space.",
  });
  // The catch is attached at once, so a failure that comes before the result is awaited is not an
  // unhandled rejection.
  const stalled = upload("still").catch((error) => error);
  expect(await inItsTime(phone, stalled, seconds(30))).toMatchObject({
    message: "Your server stopped answering during the upload.",
  });
  for (const folder of ["short", "still"]) {
    // In "short" the answer ends after 4 bytes without a length, so only the size 10 from the
    // backup shows that it is incomplete. In "still" the silence has to run out.
    const fetched = to({ url: `${url}/${folder}` }).download({ name: backup, size: 10 }, `${path}-back`);
    expect(
      await inItsTime(
        phone,
        fetched.catch((error) => error),
        seconds(30),
      ),
    ).toMatchObject({
      code: "network",
      message: "The connection to your server was cut during the download.",
    });
  }
});

test("an account that is closed ends what it was sending", async () => {
  const [phone] = await phones(1, { registered: true });
  const uploads: IncomingMessage[] = [];
  const { url } = await serve((request, response) => {
    // The upload is read but never answered, so it is still open when the program restarts.
    if (request.method === "PUT") uploads.push(request.resume());
    else response.writeHead(request.method === "PROPFIND" ? 404 : 405).end();
  });
  const { backups } = phone.app;
  await backups.places.addBackupPlace("webdav", { url, user: "u" }, "pw");
  // Not awaited, as this backup can't finish.
  void backups.run.backupNow();
  await expect.poll(() => uploads.length).toBe(1);
  await phone.program.restart();
  // Polled, since the server notices the closed connection a little later.
  await expect.poll(() => uploads[0]?.socket.destroyed).toBe(true);
});

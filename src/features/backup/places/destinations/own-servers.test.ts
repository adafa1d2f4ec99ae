/*
 * Tries the SFTP and FTP destinations, partly against servers built here with ssh2, partly against
 * real ones, whose tests are skipped where `hasServers` is false. `ssh` and `ftp` start a real
 * server and describe it as a `Server`; `reached` puts a `Wire` between it and a new phone. From
 * that come `open`, for a destination with changed settings or secret, and `place`, which
 * `keepsItsPromises` runs its common tests on. `onOwnTerms` does without the wire and leaves the
 * file part of the session to the test.
 */
import { once } from "node:events";
import { mkdir, writeFile } from "node:fs/promises";
import { type AddressInfo, connect, createServer } from "node:net";
import { join } from "node:path";
import ssh2, { type ServerChannel, type Session } from "ssh2";
import { describe, expect, onTestFinished, test } from "vitest";
import { phones } from "#test/phone.ts";
import { type FileServer, ftpServer, sshServer } from "#test/servers/backup-servers.ts";
import { hasServers } from "#test/servers/debian-servers.ts";
import { archive, keepsItsPromises, ownChains, type PlaceToTry } from "#test/servers/destination-promises.ts";
import { Wire } from "#test/wire.ts";
import { BackupNames } from "../backup-names.ts";
import { destinationFor } from "../destination-for.ts";
import type { PlaceSettings } from "../place.ts";
import type { ServerKey } from "../place-kind.ts";
import { SftpDestination } from "./sftp-destination.ts";

const backup = "velmura-backup-20260105093000-1a2b3c4d.velmura";

/**
 * A running server together with the settings and the secret by which a phone gets in. `ca` is the
 * certificate authority the phone is told to accept; left out, the server's certificate has nobody
 * to vouch for it.
 */
interface Server extends FileServer {
  kind: "ftp" | "sftp";
  s: PlaceSettings;
  secret: string;
  ca?: string;
}

async function ssh(): Promise<Server & { fingerprint: string }> {
  const server = await sshServer();
  // Pinned from the start, so that a test that isn't about host keys needn't answer for one. Tests
  // that are set `hostkey` to "" or to another value.
  const hostkey = SftpDestination.fingerprintOf("ssh-ed25519", server.fingerprint);
  const secret = JSON.stringify({ key: server.key, pass: "phrase" });
  return { ...server, secret, kind: "sftp", s: { user: "root", dir: "Velmura Backups", hostkey } };
}

async function ftp(how?: Parameters<typeof ftpServer>[0]): Promise<Server> {
  // TLS is on unless a test says `tls: false`; leaving it out counts as on.
  const tls = how?.tls === false ? "0" : "1";
  return { ...(await ftpServer(how)), kind: "ftp", secret: "pw", s: { user: "ftp", dir: "in", tls } };
}

/** A phone, and the place as it reaches it. */
async function reached({ ca, folder, kind, names, port, s, secret }: Server) {
  const host = "localhost";
  const dialler = { [host]: { address: "127.0.0.1", ...(ca && { ca }) } };
  const [phone] = await phones(1, { build: { dialler } });
  // The phone gets the port of the wire and not that of the server, so `cut` and `mend` can break
  // and restore the connection while the server runs on.
  const wire = new Wire(`tcp://127.0.0.1:${port}`, () => phone.clock.stir());
  const through = { ...s, host, port: new URL(await wire.url()).port };
  // Both arguments are spread last: `open({ hostkey: "" })` replaces one setting and keeps the
  // others, and `given` can replace the secret or add `trustHostKey`.
  const open = (change: PlaceSettings = {}, given: object = {}) =>
    destinationFor(
      { id: "p1", kind, on: true, s: { ...through, ...change } },
      { platform: phone.platform, secret, ownChains, ...given },
    );
  const place: PlaceToTry = {
    phone,
    destination: () => open(),
    // Read from the server itself and not through the destination, so that a wrong list can't
    // vouch for itself.
    stored: () => names(s.dir ?? ""),
    leave: async (name) => {
      // The file may be left before any upload has made the folder.
      await mkdir(join(folder, s.dir ?? ""), { recursive: true });
      await writeFile(join(folder, s.dir ?? "", name), "");
    },
    cut: () => wire.cut(),
    mend: () => wire.mend(),
  };
  return { open, phone, place };
}

/** Opens a place on an SSH server that knows only passwords, of which "pw" is right, and `serve`s files as it likes. */
async function onOwnTerms(serve: (session: Session) => void) {
  const { Server, utils } = ssh2;
  const { private: key } = utils.generateKeyPairSync("ed25519");
  const server = new Server({ hostKeys: [key] }, (client) => {
    client.on("error", () => {});
    client.on("authentication", (asked) => {
      // Other ways of signing in are refused with the hint that a password would do, which is how
      // a client learns what to try next.
      if (asked.method === "password" && asked.password === "pw") asked.accept();
      else asked.reject(["password"]);
    });
    client.on("session", (accept) => serve(accept()));
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => void server.close());
  const [phone] = await phones(1);
  const { platform } = phone;
  const s = { host: "127.0.0.1", port: `${(server.address() as AddressInfo).port}`, user: "ana", dir: "." };
  // The settings hold no host key, so `trustHostKey` is there to say yes to the one made above.
  const open = (secret: string) =>
    destinationFor(
      { id: "p1", kind: "sftp", on: true, s },
      { platform, secret, trustHostKey: async () => true },
    );
  return { open, phone };
}

test("an SSH server that knows only passwords lets the user in", async () => {
  const { EOF, OK } = ssh2.utils.sftp.STATUS_CODE;
  const { open } = await onOwnTerms((session) =>
    session.on("sftp", (begin) => {
      const files = begin();
      // The least that a list needs: a handle for the folder, an end of its entries at the first
      // read, and a yes to closing it. The result is an empty list.
      files.on("OPENDIR", (id) => files.handle(id, Buffer.from("0")));
      files.on("READDIR", (id) => files.status(id, EOF));
      files.on("CLOSE", (id) => files.status(id, OK));
    }),
  );
  expect(await open("pw").list()).toEqual([]);
  await expect(open("other").list()).rejects.toMatchObject({ code: "auth" });
  // A key in PuTTY's format is recognised as such, and the user is told what to do with it instead
  // of that the sign-in failed.
  const fromPutty = JSON.stringify({ key: "PuTTY-User-Key-File-3: ssh-ed25519\r\nEncryption: none\r\n" });
  await expect(open(fromPutty).list()).rejects.toThrow("Export it as an OpenSSH key.");
});

test("an SSH server whose disk is full, and which says only that something failed, is out of space", async () => {
  // As nobody listens for "sftp" here, the library hands the request over as a plain subsystem,
  // with the raw channel that `serveFullDisk` needs.
  const { open, phone } = await onOwnTerms((session) =>
    session.on("subsystem", (begin) => serveFullDisk(begin())),
  );
  const { path } = await archive(phone, 300_001);
  await expect(open("pw").upload(path, backup)).rejects.toMatchObject({ code: "space" });
});

/** What OpenSSH answers then, by the numbers of the protocol: the library's own server can't be asked for the room that is left. */
function serveFullDisk(channel: ServerChannel): void {
  // The protocol wants the highest byte first, while `Uint32Array` uses the machine's order. On a
  // little-endian machine the swap turns 3 into the bytes 0, 0, 0, 3.
  const numbers = (...values: number[]) => Buffer.from(new Uint32Array(values).buffer).swap32();
  // A text goes with its length before it. The length is counted in characters, which equals the
  // bytes only for plain ASCII, as all texts here are.
  const text = (value: string) => Buffer.concat([numbers(value.length), Buffer.from(value)]);
  const status = (code: number) => [101, numbers(code), text(""), text("")] as const;
  // Each value takes 64 bits, so a zero goes before it as the upper half: 4096 is sent as 0, 4096.
  const disk = [4096, 4096, 1000, 0, 0, 0, 0, 0, 0, 0, 255].flatMap((value) => [0, value]);
  // From the first byte of a request to the kind of the answer and what follows the request's id.
  // Requests that aren't listed are answered with `status(8)`.
  const answers = new Map<number | undefined, readonly [kind: number, ...Buffer[]]>([
    ...[3, 11].map((asked) => [asked, [102, text("0")]] as const),
    ...[4, 13].map((asked) => [asked, status(0)] as const),
    ...([
      [1, [2, numbers(3), text("statvfs@openssh.com"), text("2")]],
      [12, status(1)],
      [6, status(4)],
      [200, [201, numbers(...disk)]],
    ] as const),
  ]);
  let rest = Buffer.alloc(0);
  channel.on("data", (piece: Buffer) => {
    rest = Buffer.concat([rest, piece]);
    // Pieces don't keep to the bounds of packets: one may hold several, or half of one. A packet
    // whose length field says 5 is taken once 9 bytes are there, and what is left over waits in
    // `rest`.
    while (rest.length >= 4 && rest.length >= 4 + rest.readUInt32BE()) {
      const asked = rest.subarray(4, 4 + rest.readUInt32BE());
      rest = rest.subarray(4 + asked.length);
      const [kind, ...said] = answers.get(asked[0]) ?? status(8);
      // An answer repeats the id of its request, the four bytes after the kind, so that the client
      // can match them. The greeting, kind 2, has none.
      const body = Buffer.concat([
        Buffer.from([kind]),
        ...(kind === 2 ? [] : [asked.subarray(1, 5)]),
        ...said,
      ]);
      channel.write(Buffer.concat([numbers(body.length), body]));
    }
  });
}

describe.skipIf(!hasServers)("with real servers:", () => {
  const placeOf = async (server: Promise<Server>) => (await reached(await server)).place;
  keepsItsPromises("an SSH server", () => placeOf(ssh()));
  keepsItsPromises("an FTP server with TLS", () => placeOf(ftp()));
  keepsItsPromises("an FTP server without TLS", () => placeOf(ftp({ tls: false })));

  describe("an SSH server", () => {
    test("is trusted by the key that the user has compared, and by no other", async () => {
      const server = await ssh();
      const { open, phone } = await reached(server);
      const { path } = await archive(phone, 6);
      // With no key pinned and nobody to ask, the upload has to fail rather than trust whatever
      // answers.
      const fresh = { hostkey: "" };
      await expect(open(fresh).upload(path, backup)).rejects.toMatchObject({ code: "host_key" });
      const asked: ServerKey[] = [];
      const trusting = (answer: boolean) => ({
        trustHostKey: async (key: ServerKey) => {
          asked.push(key);
          // Longer than signing in may take.
          await phone.clock.skip(60_000);
          return answer;
        },
      });
      await expect(open(fresh, trusting(false)).check()).rejects.toMatchObject({ code: "host_key" });
      await open(fresh, trusting(true)).check();
      // Asked both times: having said no the first time doesn't settle the second.
      expect(asked.map(({ shown }) => shown)).toEqual([server.fingerprint, server.fingerprint]);
      expect(asked[0]?.pin).toBe(server.s.hostkey);
      // Changes just the last character, so that the pin keeps its form and differs only in value.
      const other = { hostkey: server.s.hostkey?.replace(/.$/, (last) => (last === "0" ? "1" : "0")) ?? "" };
      await expect(open(other).list()).rejects.toMatchObject({
        code: "host_key",
        message: expect.stringContaining("identity changed"),
      });
    });
  });

  test("what was cut off goes also from an FTP server that takes no options for its list", async () => {
    const server = await ftp({ tls: false });
    // As Pure-FTPd does, which looks for a folder of that name.
    const plain = createServer((near) => {
      const far = connect(server.port, "127.0.0.1");
      for (const socket of [near, far]) socket.on("error", () => {});
      far.pipe(near);
      near.on("close", () => far.destroy());
      near.on("data", (line) => {
        if (line.toString().startsWith("NLST -")) near.write("550 Can't check for file existence\r\n");
        else far.write(line);
      });
    }).listen(0, "127.0.0.1");
    await once(plain, "listening");
    onTestFinished(() => void plain.close());
    const { port } = plain.address() as AddressInfo;
    const { phone, place } = await reached({ ...server, port });
    // An unfinished file of a backup one hour older, 083000 instead of 093000. The upload that
    // follows has to clear it away, although the first way of asking for the list fails.
    await place.leave?.(BackupNames.unfinished(backup.replace("0930", "0830")));
    await (await place.destination()).upload((await archive(phone, 6)).path, backup);
    expect(await place.stored()).toEqual([backup]);
  });

  describe("what goes wrong is said", () => {
    // Compares the name as well as the code, so that an error of another kind with the same code
    // doesn't pass.
    const code = (code: string) => expect.objectContaining({ name: "BackupDestError", code });
    // The columns are the title, how the server is started, the changed settings, the secret and
    // the expected code. A secret of `undefined` leaves the server's own.
    test.each([
      ["a wrong passphrase", ssh, {}, JSON.stringify({ pass: "other" }), "auth"],
      ["a folder that can't be made", ssh, { dir: "/proc/velmura" }, undefined, "refused"],
      ["a wrong password", ftp, {}, "other", "auth"],
      ["a server that only lets people read", () => ftp({ readOnly: true }), {}, undefined, "refused"],
      ["a server that lets nobody rename", () => ftp({ keepsNames: true }), {}, undefined, "refused"],
      ["a line break in a name", ftp, { user: "ftp\r\nDELE x" }, undefined, "config"],
      ["TLS that isn't there", () => ftp({ tls: false }), { tls: "1" }, undefined, "config"],
      ["TLS that wants its session again", () => ftp({ reuse: true }), {}, undefined, "tls_reuse"],
    ] as const)("%s", async (_, start, change, secret, expected) => {
      const server: Server = await start();
      // A secret in JSON is merged into the server's own: `{ pass: "other" }` keeps the right key
      // and spoils only its passphrase. Any other text replaces the whole.
      const given = secret?.startsWith("{")
        ? JSON.stringify({ ...JSON.parse(server.secret), ...JSON.parse(secret) })
        : secret;
      const { open } = await reached(server);
      // The secret is passed only where there is one, because an `undefined` would overwrite the
      // one `reached` has set.
      await expect(open(change, given ? { secret: given } : {}).check()).rejects.toEqual(code(expected));
    });

    test("an FTP server's full disk, which keeps nothing of what it had no room for", async () => {
      const { open, phone, place } = await reached(await ftp({ tls: false, isFull: true }));
      const { path } = await archive(phone, 3_000_000);
      await expect(open().upload(path, backup)).rejects.toEqual(code("space"));
      // Looks on the server itself: the part that did fit must be gone too.
      expect(await place.stored()).toEqual([]);
    });

    test("a certificate that nobody vouches for", async () => {
      // Takes `ca` out, so the phone is told of no authority for this server's certificate.
      const { ca: _, ...server } = await ftp();
      const { open } = await reached(server);
      await expect(open().check()).rejects.toEqual(code("network"));
    });
  });
});

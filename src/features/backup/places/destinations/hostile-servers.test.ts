/*
 * Sets destinations against local servers that misbehave: lists and pages without an end, an SSH
 * server that falls silent, and a data connection that nobody reads. Each test hands `placeOn` a
 * function that serves one raw socket, and gets back a destination pointed at that listener, with
 * the phone it belongs to. For FTP, `ftp` builds this function and opens a second listener for the
 * data connections. The listeners are closed through `onTestFinished`, so the tests don't tidy up
 * themselves.
 */
import { once } from "node:events";
import { type AddressInfo, createServer, type Socket } from "node:net";
import ssh2 from "ssh2";
import { expect, onTestFinished, test } from "vitest";
import { phones } from "#test/phone.ts";
import { inItsTime } from "#test/servers/destination-promises.ts";
import { destinationFor } from "../destination-for.ts";
import type { PlaceSettings } from "../place.ts";

const backup = "velmura-backup-20260105093000-1a2b3c4d.velmura";

/** A place on a server that does what it likes. */
async function placeOn(kind: string, serve: (socket: Socket) => void, s: PlaceSettings = {}) {
  const server = createServer((socket) => {
    // Without a listener, an error on the socket, such as a reset when the client hangs up, would
    // be thrown and end the run.
    socket.on("error", () => {});
    serve(socket);
  });
  // Port 0 lets the system pick a free one, which is known only once the server listens.
  server.listen(0, "127.0.0.1");
  await once(server, "listening");
  onTestFinished(() => void server.close());
  const { port } = server.address() as AddressInfo;
  const url = `http://127.0.0.1:${port}/`;
  const [phone] = await phones(1);
  // One set of settings does for the different kinds: S3 reads `endpoint` and `bucket` and passes
  // over the rest. What a test gives as `s` is spread last and wins.
  const settings = {
    host: "127.0.0.1",
    port: `${port}`,
    user: "u",
    dir: "",
    url,
    endpoint: url,
    bucket: "b",
  };
  const place = { id: "p1", kind, on: true, s: { ...settings, ...s } };
  const { app } = phone;
  const destination = async () =>
    destinationFor(place, {
      ...(await app.backups.places.needsOf(place, "pw")),
      trustHostKey: async () => true,
    });
  return { destination: await destination(), phone };
}

/** Answers the commands that lead to a transfer. Its data connections are served by `transfer`. */
async function ftp(transfer: (data: Socket) => void, more: Record<string, string> = {}) {
  const data = createServer((socket) => {
    socket.on("error", () => {});
    transfer(socket);
  });
  data.listen(0, "127.0.0.1");
  await once(data, "listening");
  onTestFinished(() => void data.close());
  // Keyed by the first word of a command. `EPSV` names the port of the data listener, as in "229
  // (|||50000|)", and `more` comes last, so a test can replace an answer.
  const replies: Record<string, string> = {
    USER: "230 in",
    TYPE: "200 ok",
    EPSV: `229 (|||${(data.address() as AddressInfo).port}|)`,
    NLST: "150 here",
    STOR: "150 go",
    MKD: "257 ok",
    ...more,
  };
  return (socket: Socket) => {
    socket.write("220 hello\r\n");
    socket.on("data", (line) => {
      // "STOR name\r\n" is looked up as "STOR". A command without an entry gets no answer at all.
      const reply = replies[line.toString().split(/[ \r]/)[0] ?? ""];
      if (reply) socket.write(`${reply}\r\n`);
    });
  };
}

function flood(socket: Socket, text: string): void {
  const piece = Buffer.from(text.repeat(Math.ceil(65_536 / text.length)));
  const more = () => {
    // Writes until the socket's buffer is full and goes on at "drain". A loop that ignored the
    // result of `write` would never let go of the thread, and memory would fill up.
    while (!socket.destroyed && socket.write(piece));
  };
  socket.on("drain", more);
  more();
}

test("a list of files without an end ends", { timeout: 60_000 }, async () => {
  const { destination } = await placeOn("ftp", await ftp((data) => flood(data, "some-file-or-other\r\n")), {
    tls: "0",
  });
  await expect(destination.list()).rejects.toThrow();
});

test("pages without an end end", { timeout: 60_000 }, async () => {
  let page = 0;
  const { destination } = await placeOn("s3", (socket) =>
    socket.on("data", () => {
      // The token is a new one each time, so `list` can't stop because it repeats: what ends this
      // is the limit on pages.
      const body = `<R><IsTruncated>true</IsTruncated><NextContinuationToken>${page++}</NextContinuationToken></R>`;
      socket.write(`HTTP/1.1 200 OK\r\ncontent-length: ${body.length}\r\n\r\n${body}`);
    }),
  );
  await expect(destination.list()).rejects.toThrow();
});

test("an SSH server that lets somebody in and then says nothing doesn't hold up a backup for ever", async () => {
  const { private: key } = ssh2.utils.generateKeyPairSync("ed25519");
  const silent = new ssh2.Server({ hostKeys: [key] }, (client) => {
    client.on("error", () => {});
    client.on("authentication", (asked) => asked.accept());
    // The folder is asked for and never answered, so that the wait begins only after a successful
    // sign-in.
    client.on("session", (accept) => accept().on("sftp", (begin) => begin().on("OPENDIR", () => {})));
  });
  const { destination, phone } = await placeOn("sftp", (socket) => silent.injectSocket(socket));
  await expect(inItsTime(phone, destination.list())).rejects.toMatchObject({
    name: "BackupDestError",
    code: "network",
  });
});

test("what is being sent over FTP ends with the account", async () => {
  // `transfer` does nothing with the data connection, so what is sent piles up unread.
  const { destination, phone } = await placeOn("ftp", await ftp(() => {}, { NLST: "550 none" }), {
    tls: "0",
  });
  const path = `${phone.platform.files.support}/archive`;
  // More than the connection holds, so that it stands still.
  await phone.platform.files.write(path, new Uint8Array(30_000_000));
  let begun = () => {};
  const hasBegun = new Promise<void>((resolve) => {
    begun = resolve;
  });
  // The expectation is attached before the restart, or the rejection could come while nobody
  // handles it.
  const over = expect(destination.upload(path, backup, begun)).rejects.toThrow();
  await hasBegun;
  await phone.app.program.restart();
  await over;
});

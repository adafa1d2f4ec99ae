import { readFileSync } from "node:fs";
import type { AddressInfo } from "node:net";
import { type ParsedMail, simpleParser } from "mailparser";
import { SMTPServer, type SMTPServerOptions } from "smtp-server";
import { expect, onTestFinished, test } from "vitest";
import { certificateIn } from "#test/backup-servers.ts";
import { archive } from "#test/destination-promises.ts";
import { emptyFolder } from "#test/folder.ts";
import { phones } from "#test/phone.ts";
import { destinationFor } from "../place-kinds.ts";

const backup = "velmura-backup-20260105093000-1a2b3c4d.velmura";

async function mailbox(options: SMTPServerOptions = {}, change: Record<string, string> = {}) {
  const { ca, cert, key } = await certificateIn(await emptyFolder());
  const letters: ParsedMail[] = [];
  const server = new SMTPServer({
    ...{ cert: readFileSync(cert), key: readFileSync(key), disableReverseLookup: true },
    onAuth: ({ password, username }, _, done) =>
      password === "pw" ? done(null, { user: username }) : done(new Error("wrong password")),
    onData: (stream, _, done) => {
      simpleParser(stream).then((letter) => {
        letters.push(letter);
        done();
      }, done);
    },
    ...options,
  });
  server.on("error", () => {});
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => new Promise<void>((resolve) => server.close(resolve)));
  const { port } = server.server.address() as AddressInfo;
  const trusted = change.host === "127.0.0.1" ? {} : { localhost: { address: "127.0.0.1", ca } };
  const [phone] = await phones(1, { build: { dialler: trusted } });
  const s = { host: "localhost", port: `${port}`, user: "ana@example.org", to: "box@example.org", ...change };
  const destination = (secret = "pw") =>
    destinationFor({ id: "p1", kind: "email", on: true, s }, { platform: phone.platform, secret });
  return { destination, letters, phone };
}

test.each([
  ["after a plain beginning", {}, {}],
  ["from the first byte", { secure: true }, { ssl: "1" }],
])("a backup is mailed with TLS %s", async (_, options, change) => {
  const { destination, letters, phone } = await mailbox(options, change);
  const { bytes, path } = await archive(phone, 300_001);
  await destination().upload(path, backup);
  const [letter] = letters;
  expect(letter?.subject).toMatch(/^Velmura backup · 2026-01-0\d \d\d:\d\d$/);
  expect(letter?.from?.text).toBe("ana@example.org");
  const [attached] = letter?.attachments ?? [];
  expect(attached?.filename).toBe(backup);
  expect(Buffer.compare(attached?.content ?? Buffer.alloc(0), bytes)).toBe(0);
});

test("one that is too large, or that nobody may send, isn't, and the user learns why", async () => {
  const refusing: SMTPServerOptions = { onRcptTo: (_, __, done) => done(new Error("no such box")) };
  const cases = [
    [await mailbox(), "auth", "wrong"],
    [await mailbox({ disabledCommands: ["STARTTLS"] }), "config"],
    [await mailbox({}, { host: "127.0.0.1" }), "network"],
    [await mailbox({}, { to: "a@example.org\r\nBcc: b@example.org" }), "config"],
    [await mailbox(refusing), "refused"],
  ] as const;
  for (const [{ destination, letters }, code, secret] of cases) {
    await expect(destination(secret).check()).rejects.toMatchObject({ name: "BackupDestError", code });
    expect(letters).toEqual([]);
  }
  const { destination, phone } = await mailbox();
  const { path } = await archive(phone, 19_000_000);
  await expect(destination().upload(path, backup)).rejects.toThrow(
    "This backup is 18 MB; email carries at most 18 MB.",
  );
});

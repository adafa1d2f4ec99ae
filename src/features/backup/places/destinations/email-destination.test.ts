/*
 * Runs the email destination against a test mail server and checks what arrives or how it fails.
 * mailbox starts the server and a phone and returns a factory for destinations, so server options,
 * settings and password can vary separately. Letters the server took collect in letters, which the
 * refusal cases expect to stay empty. The last test tells failures after the letter was handed
 * over (refused) from those before (network).
 */
import type { Socket } from "node:net";
import type { SMTPServerOptions } from "smtp-server";
import { expect, test } from "vitest";
import { minutes } from "#test/clock.ts";
import { phones } from "#test/phone.ts";
import { archive, inItsTime } from "#test/servers/destination-promises.ts";
import { mailServer } from "#test/servers/mail-server.ts";
import { destinationFor } from "../destination-for.ts";

const backup = "velmura-backup-20260105093000-1a2b3c4d.velmura";

async function mailbox(options: SMTPServerOptions = {}, change: Record<string, string> = {}) {
  const { ca, letters, port } = await mailServer(options);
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
  // whenOf prints local time, so day and hour can shift with the zone the test runs in; the
  // pattern leaves those digits open.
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
  // This is above the limit of 18 * 1_048_576 = 18_874_368 bytes, but its 18.12 MiB round to the
  // 18 in the message.
  const { path } = await archive(phone, 19_000_000);
  await expect(destination().upload(path, backup)).rejects.toThrow(
    "This backup is 18 MB; email carries at most 18 MB.",
  );
});

test("nobody is asked for an app password where no password helps", async () => {
  const { destination } = await mailbox({
    onAuth: (_, __, done) =>
      done(new Error("5.7.139 Authentication unsuccessful, basic authentication is disabled.")),
  });
  await expect(destination().check()).rejects.toThrow(
    "Microsoft lets no program in by password. Choose another place.",
  );
});

test("a server that takes too long over a letter, or hangs up once it has it, may deliver it, and one that isn't reached can't", async () => {
  let begun = () => {};
  const hasBegun = new Promise<void>((resolve) => {
    begun = resolve;
  });
  // Reads the letter to its end but never calls back, so the server gives no answer to it.
  const slow = await mailbox({ onData: (stream) => void stream.resume().once("end", begun) });
  const hasty = await mailbox({
    onData(stream) {
      stream.resume().once("end", () => {
        // The server's connections are reached through `this`, so onData has to be a method here,
        // not an arrow function.
        for (const { _socket } of (this as unknown as { connections: Set<{ _socket: Socket }> }).connections)
          _socket.destroy();
      });
    },
  });
  const silent = await mailbox({}, { ssl: "1" });
  const sent = slow.destination().upload((await archive(slow.phone, 6)).path, backup);
  // The expectation is attached before the clock moves, so the rejection already has a handler
  // when it comes.
  const late = expect(sent).rejects.toMatchObject({ code: "refused" });
  // Skipping sooner could use up the time before the server has the letter. The five minutes are
  // the limit that upload sets.
  await hasBegun;
  await slow.phone.clock.skip(minutes(5));
  await late;
  const unanswered = hasty.destination().upload((await archive(hasty.phone, 6)).path, backup);
  await expect(unanswered).rejects.toMatchObject({ code: "refused" });
  // It waits for TLS to begin later, so no connection comes about.
  const unsent = silent.destination().upload((await archive(silent.phone, 6)).path, backup);
  await expect(inItsTime(silent.phone, unsent, minutes(1))).rejects.toMatchObject({ code: "network" });
});

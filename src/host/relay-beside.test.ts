/*
 * Runs real relays from dist/node/relay.js, which has to be built first, and checks which port a
 * user's programs settle on. A user is a home folder here: moveHome decides whose relay folder
 * ownRelay and startRelay work with, so it has to come before them. The port file in that folder
 * is what ownRelay goes by first.
 */
import { spawn } from "node:child_process";
import { randomInt } from "node:crypto";
import { once } from "node:events";
import { mkdir, writeFile } from "node:fs/promises";
import { createServer } from "node:net";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { relayFolder } from "#platform/node/files/data-home.ts";
import { programFolder } from "#platform/node/threads/thread.ts";
import { emptyFolder, moveHome } from "#test/folder.ts";
import { PlainDevice } from "#test/plain/plain-device.ts";
import { ownRelay, startRelay } from "./relay-beside.ts";

/** Has the relay of the user in this home begun there before. */
async function notePort(home: string, port: number): Promise<void> {
  // The home stays moved afterwards, which the tests with a single user rely on.
  moveHome(home);
  await mkdir(relayFolder(), { recursive: true });
  await writeFile(join(relayFolder(), "port"), String(port));
}

test("a start at login goes on while its relay can't, which comes as soon as it can", async () => {
  moveHome(await emptyFolder());
  // Holds the port and drops each connection, so no relay can listen there or seem to answer.
  const other = createServer((socket) => socket.destroy()).listen(0, "127.0.0.1");
  await once(other, "listening");
  const url = `http://127.0.0.1:${(other.address() as { port: number }).port}`;
  // Without unattended, this would wait for a healthy answer and fail, since the port is still
  // taken.
  const stop = await startRelay(url, () => {}, { unattended: true });
  onTestFinished(async () => void (await stop()));
  other.close();
  const answers = () =>
    fetch(`${url}/api/health`).then(
      ({ ok }) => ok,
      () => false,
    );
  await expect.poll(answers, { timeout: 30_000 }).toBe(true);
}, 40_000);

test("two users of a computer keep their accounts, whoever starts first", async () => {
  const homes = { anna: await emptyFolder(), ben: await emptyFolder() };
  const port = 10_000 + randomInt(20_000);
  // Both note the same port, so whoever comes second has to give way.
  for (const home of Object.values(homes)) await notePort(home, port);
  const start = async (user: keyof typeof homes) => {
    moveHome(homes[user]);
    const url = await ownRelay();
    const stop = await startRelay(url, () => {});
    onTestFinished(async () => void (await stop()));
    return { url, stop };
  };
  const alone = await start("ben");
  const { account } = await new PlainDevice(alone.url).signUp();
  await alone.stop();

  // Anna's relay now answers at the noted port while nobody holds Ben's folder, so his moves down
  // by two, such as from 15000 to 14998. His account is still known there, because it lives in his
  // folder and not at a port.
  await start("anna");
  const { url } = await start("ben");
  expect((await new PlainDevice(url, account).signIn()).status).toBe(200);
  // Ben's relay runs now and holds his folder, so the answer at its port counts as his own.
  expect(await ownRelay(), "another folder of his uses the same").toBe(url);
});

test("a relay that is started by hand is where this user's applications look for it", async () => {
  const port = 10_000 + randomInt(20_000);
  await notePort(await emptyFolder(), port);
  // No port is passed, so the one expected below has to come from the noted file.
  const relay = spawn(process.execPath, [join(programFolder, "dist/node/relay.js")]);
  onTestFinished(() => void relay.kill("SIGKILL"));
  const [line] = await once(relay.stdout, "data");
  expect(String(line)).toContain(
    `The relay is at http://127.0.0.1:${port} and begins anew in ${relayFolder()}`,
  );
});

test("another user's relay that is slow to answer isn't taken for one's own", async () => {
  // Accepts connections but never answers, so ownRelay's request runs into its 4000 ms limit. That
  // counts as somebody being there, unlike a refused connection.
  const slow = createServer(() => {}).listen(0, "127.0.0.1");
  onTestFinished(() => void slow.close());
  await once(slow, "listening");
  const { port } = slow.address() as { port: number };
  await notePort(await emptyFolder(), port);
  expect(await ownRelay()).not.toBe(`http://127.0.0.1:${port}`);
});

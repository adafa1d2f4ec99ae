/*
 * Runs relays with a real call process and checks what becomes of one when the other ends. The
 * first test kills the process under a guest, the second ends the relay, and the last stops a
 * relay while a connection that never spoke is open. Endings arrive late, so they are polled or
 * awaited.
 */
import { once } from "node:events";
import { connect } from "node:net";
import { join } from "node:path";
import { Worker } from "node:worker_threads";
import { expect, onTestFinished, test } from "vitest";
import { WebSocket } from "ws";
import { programFolder } from "#platform/node/threads/thread.ts";
import { callProcesses, isRunning } from "#test/calls/call-processes.ts";
import { emptyFolder } from "#test/folder.ts";
import { PlainDevice } from "#test/plain/plain-device.ts";
import { startRelay } from "#test/relay.ts";
import { startRelayProgram } from "#test/relay-program.ts";

test("calls begin anew when their process was killed, and whoever comes meanwhile waits for them", async () => {
  const log: string[] = [];
  const relay = await startRelay({
    folder: await emptyFolder(),
    callServer: { from: 3, port: 0 },
    log: (what, error) => log.push(`${what}: ${error}`),
  });
  const device = await new PlainDevice(relay.url).signUp();
  const comeIn = async () => {
    const { body } = await device.call(`GET /api/call/server?room=${"0".repeat(32)}`);
    const socket = new WebSocket(`${relay.url.replace("http", "ws")}/rtc?access_token=${body.token}`);
    await new Promise((resolve, reject) => socket.once("message", resolve).once("error", reject));
    return socket;
  };
  const guest = await comeIn();
  // Listened for before the kill, so that the close can't go by unheard.
  const left = new Promise((resolve) => guest.once("close", resolve));
  const [pid = 0] = callProcesses();
  process.kill(pid, "SIGKILL");
  await left;
  // The relay may hear of it a moment after the guests.
  await expect.poll(() => log).toEqual(["call server: Error: it ended with SIGKILL"]);
  // By the time the failure is logged, `#port` is already the promise of the next run. This guest
  // therefore waits out the pause of 500 ms and the start, and isn't refused with 503.
  await comeIn();
  expect(callProcesses()).not.toContain(pid);
  // A second entry would mean that the new process had failed as well.
  expect(log).toHaveLength(1);
});

/** Ways in which a relay runs, with what ends it at once. Each gives the process to which its calls belong. */
const relays: Record<string, (folder: string) => Promise<{ pid: number; end(): unknown }>> = {
  "a program that is killed": async (folder) => {
    const { relay } = await startRelayProgram(folder, "--call-url", "wss://relay.example.org");
    return { pid: relay.pid ?? 0, end: () => relay.kill("SIGKILL") };
  },
  "a thread of an application that ends": async (folder) => {
    const argv = ["--port", "0", "--data", folder, "--call-url", "wss://relay.example.org"];
    const thread = new Worker(join(programFolder, "dist/node/relay.js"), { argv, stdout: true });
    // The first output is taken as the sign that the relay is up.
    await new Promise((resolve) => thread.stdout.once("data", resolve));
    // A thread has no pid of its own, so its calls belong to the process of the test.
    return { pid: process.pid, end: () => thread.terminate() };
  },
};

test.for(Object.keys(relays))("calls end with their relay: %s", async (how) => {
  const relay = await relays[how]?.(await emptyFolder());
  // Ends the relay even if an expectation fails before the end below.
  onTestFinished(() => void relay?.end());
  const [calls = 0] = callProcesses(relay?.pid);
  expect(isRunning(calls)).toBe(true);
  relay?.end();
  await expect.poll(() => isRunning(calls)).toBe(false);
});

test("somebody who comes to the door and says nothing doesn't keep the relay from stopping", async () => {
  const relay = await startRelay({ folder: await emptyFolder(), callServer: { from: 3, port: 0 } });
  const [door] = Object.values(relay.callServer.dialler);
  const silent = connect(door?.port ?? 0, "127.0.0.1");
  await once(silent, "connect");
  // Without a TLS handshake the door doesn't count this socket among its HTTP connections, so
  // `stop()` has to destroy it from `#atDoor` after its 500 ms.
  const closed = once(silent, "close");
  await relay.callServer.stop();
  await closed;
});

/*
 * Tests that a relay loses no accepted envelope when its process is killed, and that it can be
 * stopped while timers are running. The first floods a real relay program, kills and restarts it
 * twice on one folder, then reads everything back.
 */
import { once } from "node:events";
import { expect, onTestFinished, test } from "vitest";
import { hours } from "#test/clock.ts";
import { emptyFolder } from "#test/folder.ts";
import { PlainDevice } from "#test/plain/plain-device.ts";
import type { Line } from "#test/plain/plain-line.ts";
import { relayAlone } from "#test/relay.ts";
import { startRelayProgram } from "#test/relay-program.ts";

/** Sends until the line breaks, always some ahead of the answers. Tells of each text that the relay accepted. */
async function flood(lane: Line, to: string, name: string, accepted: (text: string) => void): Promise<void> {
  let open = true;
  const closed = lane.closed.then(() => {
    open = false;
  });
  for (let count = 0; open; count++) {
    const ciphertext = `${name}${count}`;
    const reply = lane.push("sealed:send", { to, ciphertext });
    reply.then(({ status }) => status === "ok" && accepted(ciphertext));
    // Waits at counts 0, 20, 40 and so on, so at most 20 go out between waits. The race matters
    // because a reply may never come once the line is broken.
    if (count % 20 === 0) await Promise.race([reply, closed]);
  }
}

// Programs start slowly on a busy computer.
const patient = { timeout: 90_000 };

test("a relay that is killed at any moment has every envelope that it accepted", patient, async () => {
  const folder = await emptyFolder();
  let { url, relay } = await startRelayProgram(folder);
  // Reads `relay` when the test ends, so it kills the program started last.
  onTestFinished(() => void relay.kill("SIGKILL"));
  const a = await new PlainDevice(url).signUp();
  const b = await new PlainDevice(url).signUp();
  const accepted: string[] = [];
  for (const round of ["x", "y"]) {
    // Between 50 and 249 more than were accepted so far: with 0 accepted and a random 0.5, the
    // kill comes at the 150th.
    const last = accepted.length + 50 + Math.floor(Math.random() * 200);
    const note = (text: string) => {
      if (accepted.push(text) === last) relay.kill("SIGKILL");
    };
    const lanes = [await a.lane(), await a.lane()];
    const floods = lanes.map((lane, index) => flood(lane, b.account.id, `${round}${index}-`, note));
    await Promise.all([once(relay, "exit"), ...floods]);
    ({ url, relay } = await startRelayProgram(folder));
    a.relay = url;
    b.relay = url;
  }

  const line = await b.connect();
  const heard = new Set<string>();
  // Texts that were stored but whose answer was lost in the kill may arrive too, so this waits for
  // the accepted ones instead of comparing counts.
  while (accepted.some((text) => !heard.has(text))) {
    const [{ ciphertext }] = await line.hears("message:new");
    expect(heard, "came twice").not.toContain(ciphertext);
    heard.add(ciphertext);
  }
  // Order is compared within a single lane, the second one of the last round.
  const ofOneLane = (texts: Iterable<string>) => [...texts].filter((text) => text.startsWith("y1-"));
  const kept = new Set(accepted);
  expect(ofOneLane(heard).filter((text) => kept.has(text))).toEqual(ofOneLane(accepted));
});

test("a relay that is stopped in the middle of a sweep ends it first", async () => {
  const { clock, relay } = await relayAlone();
  let stopped: Promise<void> | undefined;
  clock.after(hours(1), () => {
    stopped = relay.stop();
  });
  await clock.jump(hours(1));
  await stopped;
});

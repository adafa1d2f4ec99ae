import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { expect, onTestFinished, test } from "vitest";
import { programFolder } from "../src/platform/node/thread.ts";
import { emptyFolder } from "../test/folder.ts";
import { type Line, PlainDevice } from "../test/plain-device.ts";

/** The relay as a program of its own, so that it can be killed. */
async function relayProgram(folder: string): Promise<{ url: string; relay: ChildProcess }> {
  const program = join(programFolder, "dist/node/relay.js");
  const relay = spawn(process.execPath, [program, "--port", "0", "--data", folder], {
    stdio: ["ignore", "pipe", "inherit"],
  });
  onTestFinished(() => void relay.kill("SIGKILL"));
  for await (const line of createInterface({ input: relay.stdout })) {
    const url = /http:\S+/.exec(line)?.[0];
    if (url) return { url, relay };
  }
  throw new Error("the relay ended before it said where it is");
}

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
    if (count % 20 === 0) await Promise.race([reply, closed]);
  }
}

test("a relay that is killed at any moment has every envelope that it accepted", async () => {
  const folder = await emptyFolder();
  let { url, relay } = await relayProgram(folder);
  const [a, b] = [await new PlainDevice(url).signUp(), await new PlainDevice(url).signUp()];
  const accepted: string[] = [];
  for (const round of ["x", "y", "z"]) {
    const last = accepted.length + 100 + Math.floor(Math.random() * 300);
    const note = (text: string) => {
      if (accepted.push(text) === last) relay.kill("SIGKILL");
    };
    const lanes = [await a.lane(), await a.lane()];
    const floods = lanes.map((lane, index) => flood(lane, b.account.id, `${round}${index}-`, note));
    await Promise.all([once(relay, "exit"), ...floods]);
    ({ url, relay } = await relayProgram(folder));
    a.relay = b.relay = url;
  }

  const line = await b.connect();
  const heard = new Set<string>();
  while (accepted.some((text) => !heard.has(text))) {
    const [{ ciphertext }] = await line.hears("message:new");
    expect(heard, "came twice").not.toContain(ciphertext);
    heard.add(ciphertext);
  }
  const ofOneLane = (texts: Iterable<string>) => [...texts].filter((text) => text.startsWith("y1-"));
  const kept = new Set(accepted);
  expect(ofOneLane(heard).filter((text) => kept.has(text))).toEqual(ofOneLane(accepted));
});

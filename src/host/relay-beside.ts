import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { Worker } from "node:worker_threads";
import { type DiallerTable, localCallServer, relayPort } from "#build";
import { minute } from "#core/durations.ts";
import { orNone } from "#core/or-none.ts";
import { BackOff } from "#net/channel/back-off.ts";
import { logError } from "#platform/log-error.ts";
import { notedRelayPort, relayFolder } from "#platform/node/files/data-home.ts";
import { isHeld } from "#platform/node/files/folder-hold.ts";
import { programFolder } from "#platform/node/threads/thread.ts";
import type { Platform } from "#platform/platform.ts";

/** On a busy computer, a relay may take so long to begin. */
const longestStart = minute;

/** How calls find the server of a relay on this computer. Its certificate is there once that relay has started. */
export const callServerBeside: DiallerTable = {
  [localCallServer.host]: {
    address: "127.0.0.1",
    port: localCallServer.port,
    get ca() {
      return orNone(() => readFileSync(join(relayFolder(), "call-server.crt"), "utf8")) ?? "";
    },
  },
};

/**
 * Where this user's own relay is. Other users of the computer have their own, which don't know our accounts, so where one of those has
 * the port, ours takes the next.
 */
export async function ownRelay(): Promise<string> {
  const noted = notedRelayPort();
  let port = noted ?? relayPort;
  const urlHere = () => `http://127.0.0.1:${port}`;
  const isOthers = async () => {
    // Older Windows takes two seconds to say that nobody has a port.
    const answer = await ask(urlHere(), 4000).catch((error: Error) => error);
    // While another user's programs wait in the background, their relay may be slow to answer.
    const isThere = answer instanceof Response ? answer.ok : answer.name === "TimeoutError";
    return isThere && !isHeld(relayFolder());
  };
  // The port between two relays is for the call server of one.
  while (await isOthers()) port -= 2;
  const note = () => {
    mkdirSync(relayFolder(), { recursive: true, mode: 0o700 });
    writeFileSync(join(relayFolder(), "port"), String(port));
  };
  // A full disk keeps nobody from their chats.
  if (port !== noted) orNone(note);
  return urlHere();
}

/**
 * Makes sure that a relay runs on this computer. Each program starts one in a thread; the first gets the port, and the
 * others stand by to take it over. Returns a function that stops it, once a relay answers. Where nobody is there to be told why none
 * does, as at a login, it doesn't wait for that.
 */
export async function startRelay(
  url: string,
  log: Platform["log"],
  { unattended = false } = {},
): Promise<() => Promise<unknown>> {
  const argv = ["--stand-by", "--port", new URL(url).port];
  const backOff = new BackOff();
  let ended = false;
  const start = (): Worker => {
    const relay = new Worker(join(programFolder, "dist/node/relay.js"), { argv, stderr: true });
    relay.stderr.on("data", (text) => logError(log, "relay", text));
    relay.on("error", (error) => logError(log, "relay", error));
    relay.on("exit", async () => {
      await sleep(backOff.next().ms);
      if (!ended) running = start();
    });
    return relay;
  };
  let running = start();
  const stop = () => {
    ended = true;
    return running.terminate();
  };
  if (unattended) return stop;
  const refused = new Promise<never>((_, reject) => {
    // All that it ever says is why it can't run.
    running.once("message", (why) => reject(new Error(why)));
  });
  try {
    await Promise.race([answers(url), refused]);
  } catch (error) {
    await stop();
    throw error;
  }
  return stop;
}

async function answers(url: string): Promise<void> {
  const latest = Date.now() + longestStart;
  for (let tries = 0; tries < 25 && Date.now() < latest; ) {
    const answer = await ask(url).catch((error: Error) => error);
    if (answer instanceof Response && answer.ok) return;
    // While nobody has the port, the relay is still on its way.
    const isFree = answer instanceof Error && (answer.cause as { code?: string })?.code === "ECONNREFUSED";
    if (!isFree) tries++;
    await sleep(100);
  }
  throw new Error(`no relay answers at ${url}; another program may have its port`);
}

function ask(url: string, longest = 1000): Promise<Response> {
  return fetch(`${url}/api/health`, { signal: AbortSignal.timeout(longest) });
}

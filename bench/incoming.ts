/*
 * Measures what a message that waited at the relay costs the page until it stands in its chat,
 * next to only decrypting it. A second program in this process is the sender. Each step works the
 * same way: the page is disconnected, messages are sent to its account, then a function in the
 * page connects again and times their arrival. The steps build on one another, because all of them
 * use the same two accounts and the same session.
 */
import { setTimeout as sleep } from "node:timers/promises";
import type { Browser } from "playwright-core";
import { Program } from "#app/program.ts";
import { build } from "#build";
import type { Platform } from "#platform/platform.ts";
import { Velmura } from "#test/velmura.ts";
import { report } from "./report.ts";

const waiting = 10_000;

/**
 * Messages that waited for an open window, against nothing but opening their envelopes there. At most 3 times is fine,
 * and no frame of the page should take longer than 50 ms.
 */
export async function benchIncoming(relay: string, browser: Browser, machine: Platform): Promise<void> {
  const velmura = await Velmura.start(relay, browser);
  const page = await velmura.open();
  await page.waitForFunction(() => window.velmura?.app.storeBoot.dataReady);
  const program = await Program.open(machine, { ...build, relay }, { slot: "incoming" });
  await program.start();
  const { app } = program;
  await app.onboarding.quickStart();
  const account = await page.evaluate(async () => {
    window.velmura?.app.accountPin.deferPinSetup();
    await window.velmura?.app.onboarding.quickStart();
    await window.velmura?.app.onboarding.markTourSeen();
    return window.velmura?.app.relayAccountId ?? "";
  });
  // Others can seal to an account once it has said how.
  while (!(await app.relay.fetchBundle(account)).caps.includes("sealed")) await sleep(100);
  await app.contacts.addContact("", "", account);

  const send = async (count: number) => {
    // Cuts the page off first, so that the messages pile up at the relay. It stays cut off until
    // open or place connects it again.
    await page.evaluate(() => window.velmura?.app.connection.disconnect());
    for (let sent = 0; sent < count; sent++) {
      const body = { mid: app.outgoing.newWireId(), text: "See you at eight?" };
      await app.outgoing.sealFanOut(account, body);
    }
  };
  // Sends the function to the page as source text with the count written in, as in "(async
  // function rest…)(20000)". So it may use nothing from this module, only its argument and the
  // page's globals.
  const run = (work: (count: number) => Promise<number[]>, count: number) =>
    page.evaluate(`(${work})(${count})`) as Promise<number[]>;

  // The two come to know each other.
  await send(10);
  // Goes the usual way and isn't reported, so the first contact between the two isn't part of any
  // figure.
  await run(place, 10);
  // A tenth is enough here: 1,000 against 10,000 can be compared, as both functions give the time
  // for one message.
  await send(waiting / 10);
  const [alone = 0] = await run(open, waiting / 10);
  await send(waiting);
  const [whole = 0, frame = 0] = await run(place, waiting);
  const [usual = 0] = await run(rest, 20_000);
  report("a message that waited", ["in its chat", whole], ["only opened", alone]);
  console.log(`meanwhile the longest frame took ${frame.toFixed(0)} ms, and ${usual.toFixed(0)} ms at rest`);
  await Promise.all([program.stop(), velmura.stop()]);
}

/** Runs in the page. */
async function open(count: number): Promise<number[]> {
  const { app } = window.velmura as Program;
  const { incoming, connection, sealing, sessions } = app;
  const started = performance.now();
  await new Promise<void>((resolve) => {
    let left = count;
    // Set on the object itself, this hides the class's method for as long as it's there. It has to
    // be in place before the channel connects, or the first messages would take the usual way.
    incoming.handleIncoming = async ({ id, ciphertext }) => {
      const opened = await sealing.openSealed(String(ciphertext));
      if (opened) await sessions.ratchetDecrypt(opened.from, opened.inner);
      // Also acknowledges and counts what couldn't be opened, so one bad envelope doesn't keep the
      // promise waiting.
      app.relayChannel?.ack(String(id));
      if (--left === 0) resolve();
      return true;
    };
    connection.connectChannel();
  });
  // The class has its own again.
  Reflect.deleteProperty(incoming, "handleIncoming");
  return [(performance.now() - started) / count];
}

/** Runs in the page. */
async function rest(ms: number): Promise<number[]> {
  const end = performance.now() + ms;
  let last = performance.now();
  let longest = 0;
  while (last < end) {
    const now = await new Promise<number>((resolve) => requestAnimationFrame(resolve));
    longest = Math.max(longest, now - last);
    // Both times come from the frames' own stamps after the first round, so each difference is the
    // span between two frames.
    last = now;
  }
  return [longest];
}

/** Runs in the page. */
async function place(count: number): Promise<number[]> {
  const { conversations, connection } = (window.velmura as Program).app;
  const placed = () => conversations.all.reduce((sum, { messages }) => sum + messages.length, 0);
  // Counts from what is there already, so earlier rounds don't matter: with 10 messages present
  // and 10,000 to come, the goal is 10,010.
  const goal = placed() + count;
  const started = performance.now();
  let last = started;
  let longest = 0;
  connection.connectChannel();
  // Looks once a frame, which measures the frames as well. The end is seen up to a frame late,
  // which hardly shows when spread over 10,000 messages. It waits until the goal is reached, so as
  // many messages as the count says must be on their way.
  while (placed() < goal) {
    const now = await new Promise<number>((resolve) => requestAnimationFrame(resolve));
    longest = Math.max(longest, now - last);
    last = now;
  }
  return [(performance.now() - started) / count, longest];
}

import { setTimeout as sleep } from "node:timers/promises";
import type { Browser } from "playwright-core";
import { Program } from "#app/program.ts";
import { build } from "#build";
import type { Platform } from "#platform/platform.ts";
import { Desktop } from "#test/desktop.ts";
import { Velmura } from "#test/velmura.ts";
import { median, report } from "./report.ts";

const rounds = 5;
/** The relay wakes a device no more often. Both halves rest that long, so that neither runs warmer than the other. */
const pause = 10_100;

/** From "Send" to the desktop's notice without a window, against the message in an open one. At most 2 times is fine. */
export async function benchWake(relay: string, browser: Browser, machine: Platform): Promise<void> {
  const velmura = await Velmura.start(relay, browser);
  const desktop = await Desktop.start(velmura.folder);
  const page = await velmura.open();
  await page.waitForFunction(() => window.velmura?.app.storeBoot.dataReady);
  const program = await Program.open(machine, { ...build, relay }, { slot: "wake" });
  await program.start();
  const { contacts, conversations, onboarding, outgoing } = program.app;
  await onboarding.quickStart();
  const account = await page.evaluate(async (friend) => {
    const { app } = window.velmura as Program;
    app.accountPin.deferPinSetup();
    await app.onboarding.quickStart();
    await app.onboarding.markTourSeen();
    await app.contacts.addContact("", "", friend);
    await app.notices.health.allowBackground(true);
    return app.relayAccountId ?? "";
  }, program.app.relayAccountId ?? "");
  await page.waitForFunction(() => window.velmura?.app.notices.wake.relayWakeOk);
  await contacts.addContact("", "", account);
  const chat = conversations.byAccount(account);
  if (!chat) throw new Error("there is no chat");

  /** `arrival` gives the time at which the next message is there. */
  const measure = async (arrival: () => Promise<number>) => {
    const times: number[] = [];
    for (let round = 0; round < rounds; round++) {
      const arrived = arrival();
      await sleep(pause);
      const sent = Date.now();
      await outgoing.sendMessage(chat, "See you at eight?");
      times.push((await arrived) - sent);
    }
    return median(times);
  };
  const delivered = await measure(() => page.evaluate(placed));
  // Until the window has said that it has the last one.
  await sleep(1000);
  await page.close();
  const woken = await measure(() => {
    desktop.dismiss();
    return new Promise((resolve) => {
      desktop.onShown = () => resolve(Date.now());
    });
  });
  report("a message", ["told of without a window", woken], ["in an open one", delivered]);
  await Promise.all([program.stop(), velmura.stop()]);
  desktop.stop();
}

/** Runs in the page. */
async function placed(): Promise<number> {
  const { app } = window.velmura as Program;
  const count = () => app.conversations.all.reduce((sum, { unread }) => sum + unread, 0);
  const before = count();
  await app.until(() => count() > before);
  return Date.now();
}

import type { Browser } from "playwright-core";
import type { AppState } from "#app/app-state.ts";
import type { Program } from "#app/program.ts";
import type { Conversation } from "#records/conversation.ts";
import { Velmura } from "#test/velmura.ts";
import { chatWith, newPhone } from "./phone.ts";
import { median, report } from "./report.ts";

const burst = 500;
const manyDevices = 200;

/**
 * Texts that one phone writes all at once, until the last lies in the other's chat. Both run in this process. The
 * yardstick is one write to the history, since waiting for the disk is most of what a text costs.
 */
export async function benchBurst(relay: string): Promise<void> {
  const ann = await newPhone(relay);
  const bob = await newPhone(relay);
  const atAnn = await chatWith(ann.app, bob.app);
  const atBob = await chatWith(bob.app, ann.app);
  const send = async (
    from: AppState,
    chat: Conversation,
    to: AppState,
    there: Conversation,
    count: number,
  ) => {
    const goal = there.messages.length + count;
    const started = performance.now();
    for (let sent = 0; sent < count; sent++) from.outgoing.sendMessage(chat, "See you at eight?");
    await to.until(() => there.messages.length === goal);
    return (performance.now() - started) / count;
  };
  await send(ann.app, atAnn, bob.app, atBob, 20);
  await send(bob.app, atBob, ann.app, atAnn, 20);
  const [texts, writes]: [number[], number[]] = [[], []];
  for (let round = 0; round < 5; round++) {
    texts.push(await send(ann.app, atAnn, bob.app, atBob, burst));
    const started = performance.now();
    for (let write = 0; write < 100; write++) await ann.app.messageStore.saveSession("bench", `${write}`);
    writes.push((performance.now() - started) / 100);
  }
  report("a text in a burst", ["from phone to phone", median(texts)], ["one write", median(writes)]);
  console.log(`${(1000 / median(texts)).toFixed(0)} texts in a second`);
  await Promise.all([ann.stop(), bob.stop()]);
}

/** A control from a window to 200 devices, with none of which there is a session yet. No frame should take over 50 ms. */
export async function benchFanOut(relay: string, browser: Browser): Promise<void> {
  const friend = await newPhone(relay);
  const account = friend.app.relayAccountId ?? "";
  // It would answer with its true list of devices.
  await friend.stop();
  const velmura = await Velmura.start(relay, browser);
  const page = await velmura.open();
  await page.waitForFunction(() => window.velmura?.app.storeBoot.dataReady);
  await page.evaluate(befriend, [account, manyDevices] as const);
  const { atRest, devices, longest, whole } = await page.evaluate(tell, account);
  report(`a control to ${devices} devices`, ["longest frame", longest], ["at rest", atRest]);
  console.log(`it took ${whole.toFixed(0)} ms until the relay had answered for all of them`);
  await velmura.stop();
}

/** Runs in the page. The relay allows no account so many devices, so all but one are made up, with the keys of that one. */
async function befriend([account, count]: readonly [string, number]): Promise<void> {
  const { app } = window.velmura as Program;
  app.accountPin.deferPinSetup();
  await app.onboarding.quickStart();
  await app.onboarding.markTourSeen();
  await app.contacts.addContact("", "", account);
  await app.peerDevices.ensurePeerDeviceBundles(account);
  await app.clock.sleep(3000);
  const [[real, spk] = ["", ""]] = app.peerDevices.peerDeviceSpk.get(account) ?? [];
  const ids = Array.from({ length: count }, (_, index) => (index === 0 ? real : `made-up-${index}`));
  const records = ids.map((id) => ({ id, spk }));
  app.peerDevices.setPeerDevices(account, records, new Map(ids.map((id) => [id, spk])));
}

/** Runs in the page. */
async function tell(account: string) {
  const { app } = window.velmura as Program;
  const longestFrame = async (goesOn: () => boolean) => {
    let last = performance.now();
    let longest = 0;
    while (goesOn()) {
      const now = await new Promise<number>((resolve) => requestAnimationFrame(resolve));
      longest = Math.max(longest, now - last);
      last = now;
    }
    return longest;
  };
  const started = performance.now();
  await app.controls.queue(app.conversations.byAccount(account) as Conversation, { op: "protect", on: true });
  const longest = await longestFrame(() => app.outbox.outboxBusy);
  const ended = performance.now();
  const atRest = await longestFrame(() => performance.now() - ended < ended - started);
  const devices = app.peerDevices.peerDevices.get(account)?.length;
  return { whole: ended - started, longest, atRest, devices };
}

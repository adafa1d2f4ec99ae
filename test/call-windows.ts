/*
 * Opens two windows on one relay, each with its own account and pitch, and lets each add the
 * other. Both must have joined first, as adding needs the other's account id. `reaches` waits
 * within a page for a phase of its call.
 */
import type { Page } from "playwright-core";
import type { CallPhase } from "#features/calls/engine/call-session.ts";
import { atHome, inWindow } from "./at-home.ts";
import { probeCalls } from "./call-probe.ts";
import { emptyFolder } from "./folder.ts";
import { startRelay } from "./relay.ts";

/** Two windows whose users have added each other. Each one's microphone hums at its own `pitch`. */
export async function twoWindows(size?: { width: number; height: number }) {
  const relay = await startRelay({ folder: await emptyFolder() });
  const join = async (name: string, pitch: number) => {
    const home = await atHome(size, relay);
    await probeCalls(home.page, pitch);
    const account = await inWindow(home.page, async (app) => {
      await app.until(() => app.connection.channelJoined);
      return app.relayAccountId ?? "";
    });
    return { ...home, account, name, pitch };
  };
  const [ada, bea] = await Promise.all([join("Ada", 440), join("Bea", 880)]);
  // The callback is sent to the page as source text, so account and name go along as data.
  const add = (page: Page, { account, name }: typeof ada) =>
    inWindow(page, ({ contacts }, other) => contacts.addContact(other.name, "", other.account), {
      account,
      name,
    });
  await Promise.all([add(ada.page, bea), add(bea.page, ada)]);
  return { ada, bea, relay };
}

export function reaches(page: Page, phase: CallPhase): Promise<void> {
  // For the same reason `phase` is handed over as `wanted`; the page couldn't see it otherwise.
  return inWindow(page, (app, wanted) => app.until(() => app.calls.engine.phase === wanted), phase);
}

/*
 * Opens two or three windows on one relay for tests of calls, each with its own account and a hum
 * by which the others can tell it. `openFor` returns only when a window is connected and its keys
 * can be fetched, and only then do the users add each other. `threeWindows` goes on from
 * `twoWindows` with a third user and a group. `soon` and `reaches` wait for what a call does
 * later.
 */
import type { Page } from "playwright-core";
import { expect } from "vitest";
import type { CallPhase } from "#features/calls/engine/call-session.ts";
import type { RelayOptions } from "#relay/relay.ts";
import { atHome, inWindow } from "../at-home.ts";
import { emptyFolder } from "../folder.ts";
import { startRelay } from "../relay.ts";
import type { TestRelay } from "../relay-switches.ts";
import { probeCalls } from "./call-probe.ts";

/** Two windows whose users have added each other. Each one's microphone hums at its own `pitch`. */
export async function twoWindows(size?: Size, options: Pick<RelayOptions, "callServer" | "log"> = {}) {
  const relay = await startRelay({ folder: await emptyFolder(), ...options });
  // The hums lie far more than the probe's 30 hertz apart: a measured 895 is 15 off 880 and counts
  // as Bea's, but is 455 off Ada's 440.
  const [ada, bea] = await Promise.all([openFor("Ada", 440, relay, size), openFor("Bea", 880, relay, size)]);
  await Promise.all([add(ada, bea), add(bea, ada)]);
  return { ada, bea, relay };
}

/** Three windows in the group "Sailors", which Ada has made. */
export async function threeWindows(size?: Size, options?: Pick<RelayOptions, "callServer" | "log">) {
  const { ada, bea, relay } = await twoWindows(size, options);
  const cleo = await openFor("Cleo", 1320, relay, size);
  // Only Ada adds Cleo, since she makes the group. Bea and Cleo don't add each other.
  await add(ada, cleo);
  const gid = await inWindow(
    ada.page,
    async ({ groups }, others) => (await groups.admin.createGroup("Sailors", others))?.group?.id ?? "",
    [bea.account, cleo.account],
  );
  for (const { page } of [bea, cleo])
    await inWindow(
      page,
      async (app, gid) => {
        // The group comes to these windows over the relay, some time after Ada has made it, so its
        // chat has to be there before it is admitted.
        await app.until(() => app.groups.groupConvo(gid) !== undefined);
        app.groups.welcome.admit(gid);
      },
      gid,
    );
  return { ada, bea, cleo, gid, relay };
}

type Size = { width: number; height: number };

async function openFor(name: string, pitch: number, relay: TestRelay, size?: Size) {
  const home = await atHome(size, relay, { dialler: relay.callServer.dialler });
  // The probe replaces the page's microphone access and `RTCPeerConnection`, and misses whatever
  // was opened earlier, so it goes in before any call.
  await probeCalls(home.page, pitch);
  const account = await inWindow(home.page, async (app) => {
    await app.until(() => app.connection.channelJoined);
    return app.relayAccountId ?? "";
  });
  // Until they have shown their keys, nobody can write to them first.
  await soon(() =>
    inWindow(home.page, async ({ relay }, id) => (await relay.fetchBundle(id)).caps.length, account),
  ).toBeGreaterThan(0);
  return { ...home, account, name, pitch };
}

type Person = Awaited<ReturnType<typeof openFor>>;

function add({ page }: Person, { account, name }: Person): Promise<unknown> {
  return inWindow(page, ({ contacts }, other) => contacts.addContact(other.name, "", other.account), {
    account,
    name,
  });
}

/** Asks until it is so. On a busy machine, sound and pictures take their time. */
export function soon<Value>(look: () => Promise<Value>, message?: string) {
  // Nothing is asked until a matcher is called on the result, and that has to be awaited.
  return expect.poll(look, { timeout: 60_000, ...(message && { message }) });
}

export function reaches(page: Page, phase: CallPhase): Promise<void> {
  return inWindow(page, (app, wanted) => app.until(() => app.calls.engine.phase === wanted), phase);
}

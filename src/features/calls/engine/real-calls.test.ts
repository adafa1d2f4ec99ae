/*
 * Plays whole calls between two real browser windows and measures what arrives: the other side's
 * pitch, decoded frames, received packets. The first test takes one call through crossing screen
 * shares, the turn to video and a restart of the connection, with frame encryption on throughout.
 * The second spoils one side's key, so that media arrives but can't be decoded, and follows both
 * sides as they fall back. Helpers poll until a condition holds, because real media takes its own
 * time.
 */
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import type { AppState } from "#core/hall.ts";
import { inWindow } from "#test/at-home.ts";
import { framesDecoded, hears, liveTracks } from "#test/calls/call-probe.ts";
import { reaches, soon, twoWindows } from "#test/calls/call-windows.ts";

type Windows = Awaited<ReturnType<typeof twoWindows>>;

async function connect({ ada, bea }: Windows, video: boolean): Promise<void> {
  // The function runs inside the page and can't see this scope, so the account and the flag are
  // handed over as arguments.
  await inWindow(ada.page, ({ calls }, [peer, video]) => calls.engine.startCall(peer, video), [
    bea.account,
    video,
  ] as const);
  await reaches(bea.page, "incoming");
  await inWindow(bea.page, ({ calls }) => calls.engine.accept());
  await Promise.all([reaches(ada.page, "active"), reaches(bea.page, "active")]);
}

async function bothHear({ ada, bea }: Windows): Promise<void> {
  await soon(() => hears(ada.page, bea.pitch)).toBe(true);
  await soon(() => hears(bea.page, ada.pitch)).toBe(true);
}

/**
 * Frames are counted from a reading taken first, so earlier pictures prove nothing: a page that
 * had decoded 40 must reach 43.
 */
async function picturesMove(...pages: Page[]): Promise<void> {
  const before = await Promise.all(pages.map(framesDecoded));
  for (const [at, page] of pages.entries())
    await soon(() => framesDecoded(page)).toBeGreaterThan((before[at] ?? 0) + 2);
}

/** Runs in the page. */
async function hasRestarted({ program }: AppState): Promise<boolean> {
  return (await program.platform.eventLog.events()).some(({ action }) => action === "ice_restart_done");
}

function gaveUpEncrypting(page: Page): Promise<boolean | undefined> {
  return inWindow(page, ({ calls }) => calls.engine.current?.e2eeOff);
}

test("sound and pictures get through when both share their screens at once, turn to video, and look for a new path", async () => {
  const windows = await twoWindows();
  const ada = windows.ada.page;
  const bea = windows.bea.page;
  const both = <Result>(work: (page: Page) => Promise<Result>) => Promise.all([ada, bea].map(work));
  await connect(windows, false);
  await bothHear(windows);

  await both((page) => inWindow(page, ({ calls }) => calls.engine.live?.screen.startScreenShare()));
  await picturesMove(ada, bea);
  await both((page) => inWindow(page, ({ calls }) => calls.engine.live?.screen.stopScreenShare()));

  await inWindow(bea, ({ calls }) => calls.engine.live?.upgrade.requestVideoUpgrade());
  await inWindow(ada, async (app) => {
    // An agreement given before the question has arrived would be dropped, so the page waits for
    // it first.
    await app.until(() => app.calls.engine.current?.peerAsksVideo === true);
    app.calls.engine.live?.upgrade.respondVideoUpgrade(true);
    await app.until(() => app.calls.engine.current?.localVideoTrack !== undefined);
  });
  await picturesMove(ada, bea);

  // Hands ada's engine a "rsreq" as though the peer had sent it, under the current call's id. The
  // log then shows whether the restart was completed.
  await inWindow(ada, ({ calls: { engine } }) =>
    engine.handleCtl(engine.current?.peer ?? "", { kind: "rsreq", callId: engine.current?.callId }),
  );
  await soon(() => inWindow(ada, hasRestarted)).toBe(true);
  await picturesMove(ada, bea);
  await bothHear(windows);
  expect(await both(gaveUpEncrypting)).toEqual([false, false]);

  await inWindow(ada, ({ calls }) => calls.engine.hangUp());
  await soon(() => both(liveTracks)).toEqual([0, 0]);
}, 180_000);

test("under another key nothing is decoded, until both sides give up frame encryption", async () => {
  const windows = await twoWindows();
  const ada = windows.ada.page;
  const bea = windows.bea.page;
  // The key is spoilt on its way to the browser's worker, and the grace runs out when the test says so.
  await bea.evaluate(() => {
    const { postMessage } = Worker.prototype;
    // Only orders that carry a key secret are changed; the others pass as they are. It is a plain
    // function because the worker comes in as its "this".
    Worker.prototype.postMessage = function (order) {
      postMessage.call(
        this,
        order?.key?.secret ? { key: { ...order.key, secret: new Uint8Array(32) } } : order,
      );
    };
  });
  for (const page of [ada, bea])
    await inWindow(page, ({ clock }) => {
      // Timers of exactly 3000 ms wait for the "grace-over" event instead of the clock. All others
      // keep their time.
      const after = clock.after.bind(clock);
      const told = new Promise((resolve) => window.addEventListener("grace-over", resolve));
      clock.after = (ms, run) => (ms === 3000 ? after(0, () => told.then(run)) : after(ms, run));
    });
  await connect(windows, true);

  // Over 20 packets of each kind must arrive first. Otherwise the zeros below could simply mean
  // that nothing had been received yet.
  for (const page of [ada, bea]) {
    for (const kind of ["audio", "video"] as const)
      await soon(() =>
        page.evaluate((kind) => window.probe.received(kind, "packetsReceived"), kind),
      ).toBeGreaterThan(20);
    expect(await framesDecoded(page)).toBe(0);
    expect(await page.evaluate(() => window.probe.received("audio", "totalAudioEnergy"))).toBe(0);
  }

  // Only bea's grace is ended. That ada stops encrypting too shows that one side's giving up
  // carries over to the other.
  await bea.evaluate(() => window.dispatchEvent(new Event("grace-over")));
  await bothHear(windows);
  await picturesMove(ada, bea);
  expect([await gaveUpEncrypting(ada), await gaveUpEncrypting(bea)]).toEqual([true, true]);

  // A window that is closed has time for no more than this, and the other side takes it for hanging up.
  const end = await bea.evaluateHandle(() => ({
    reason: new Promise((ended) =>
      window.velmura?.app.calls.engine.follow({ ended: (_, why) => ended(why) }),
    ),
  }));
  await ada.evaluate(() => window.probe.connections.at(-1)?.deref()?.close());
  // The promise was wrapped in an object so that evaluateHandle returned before it resolved. The
  // follower was therefore in place before the connection closed.
  expect(await end.evaluate(({ reason }) => reason)).toBe("hangup");
}, 180_000);

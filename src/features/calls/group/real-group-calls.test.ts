/*
 * Lets three browser windows hold a real group call and checks the sound and the picture that
 * arrive. `ada` starts the call, the other two join once they know of it, and each has to hear the
 * pitches of both others. Then a screen is shared, one window drops out, and the last one left has
 * to end the call by itself. The steps build on each other, so their order matters.
 */
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { inWindow } from "#test/at-home.ts";
import { framesDecoded, hearsAll, liveTracks } from "#test/call-probe.ts";
import { threeWindows } from "#test/call-windows.ts";

/** Three windows that encode sound are slow on a busy machine. */
function soon<Value>(look: () => Promise<Value>) {
  return expect.poll(look, { timeout: 90_000 });
}

test("three windows hear each other in a group's call, see a screen, and go on without the one who leaves", async () => {
  const { ada, bea, cleo, gid } = await threeWindows();
  const everybody = [ada, bea, cleo];
  await inWindow(ada.page, ({ calls }, gid) => calls.group.start(gid), gid);
  for (const { page } of [bea, cleo])
    await inWindow(
      page,
      async (app, gid) => {
        // News of the call arrives some time after the start, and a join before that would find no
        // call.
        await app.until(() => app.calls.group.infoFor(gid) !== undefined);
        if (!(await app.calls.group.join(gid))) throw new Error("not joined");
      },
      gid,
    );
  const heard = (page: Page) => inWindow(page, ({ calls }) => calls.group.connectedCount);
  for (const one of everybody) await soon(() => heard(one.page)).toBe(2);
  for (const one of everybody) {
    const others = everybody.filter((other) => other !== one).map(({ pitch }) => pitch);
    await soon(() => hearsAll(one.page, ...others)).toBe(true);
  }

  await inWindow(ada.page, ({ calls }) => calls.group.startScreenShare());
  for (const { page } of [bea, cleo]) await soon(() => framesDecoded(page)).toBeGreaterThan(2);

  // A window that is closed has time for no more than this.
  await cleo.page.evaluate(() => {
    // Closes the connections without leaving the call, so the other two have to notice the loss by
    // themselves.
    for (const connection of window.probe.connections) connection.deref()?.close();
  });
  for (const { page } of [ada, bea]) await soon(() => heard(page)).toBe(1);
  for (const { page } of [ada, bea])
    await soon(() => inWindow(page, ({ calls }) => calls.group.current?.legs.size ?? 0)).toBe(1);
  await inWindow(ada.page, ({ calls }) => calls.group.leave());
  await soon(() => inWindow(bea.page, ({ calls }) => calls.group.phase)).toBe("idle");
  for (const { page } of [ada, bea]) expect(await liveTracks(page)).toBe(0);
}, 240_000);

/*
 * Runs real calls between two windows and checks that what the user needs stays in sight when
 * there is little height. Calls are started and joined through the application's own objects with
 * `inWindow`, which is handed outside values such as the account or the group's id as arguments.
 * Questions are answered and calls ended by clicks, so those buttons must also work.
 */
import { expect, test } from "vitest";
import { inWindow } from "#test/at-home.ts";
import { reaches, twoWindows } from "#test/calls/call-windows.ts";
import { isInSight } from "#test/window.ts";

test("in a low window, a call of either kind can be ended while a question is open, and each answer is in sight", {
  timeout: 240_000,
}, async () => {
  const { ada, bea } = await twoWindows({ width: 390, height: 700 });
  // Gives one boolean each for the end button and the reject button, in that order. Every poll
  // takes the screenshot again under the same name, so the last state is what remains.
  const seen = async (name: string) => {
    await bea.page.screenshot({ path: `test-results/low-${name}.png` });
    const buttons = name === "two" ? ["call-end", "rec-consent-reject"] : ["gcall-end", "gc-rec-reject"];
    return Promise.all(buttons.map((button) => isInSight(bea.page.getByTestId(button))));
  };
  await inWindow(ada.page, ({ calls }, peer) => calls.engine.startCall(peer, true), bea.account);
  await reaches(bea.page, "incoming");
  await inWindow(bea.page, ({ calls }) => calls.engine.accept());
  await reaches(ada.page, "active");
  await inWindow(
    ada.page,
    ({ calls }) => void calls.engine.live?.consent.requestRecording({ start() {}, stop() {} }),
  );
  await bea.page.getByTestId("rec-consent-accept").waitFor();
  await expect.poll(() => seen("two")).toEqual([true, true]);
  await bea.page.getByTestId("rec-consent-reject").click();
  await bea.page.getByTestId("call-end").click();
  // The first call has to be over on this side too before the same two windows begin a group call.
  await reaches(ada.page, "idle");

  const gid = await inWindow(
    ada.page,
    async ({ calls, groups }, others) => {
      const gid = (await groups.admin.createGroup("Sailors", others))?.group?.id ?? "";
      await calls.group.start(gid);
      return gid;
    },
    [bea.account],
  );
  await inWindow(
    bea.page,
    async (app, gid) => {
      // Joining has to wait until this window has heard of the group's call, which was started in
      // the other one.
      await app.until(() => app.calls.group.infoFor(gid) !== undefined);
      await app.calls.group.join(gid);
      app.calls.groupSurface.request(gid);
    },
    gid,
  );
  await inWindow(ada.page, async (app) => {
    // The request waits for at least one other participant, as there would be nobody to ask
    // before.
    await app.until(() => (app.calls.group.current?.legs.size ?? 0) > 0);
    app.calls.group.live?.recording.requestGroupRecording({ start() {}, stop() {} });
  });
  await bea.page.getByTestId("gc-rec-accept").waitFor();
  await expect.poll(() => seen("group")).toEqual([true, true]);
  await bea.page.getByTestId("gc-rec-reject").click();
  await bea.page.getByTestId("gcall-end").click();
  await bea.page.getByTestId("gcall-screen").waitFor({ state: "detached" });
});

test("at 300 %, a call says who it is, and can be answered and ended", { timeout: 240_000 }, async () => {
  // A window of 1365 by 768 pixels has about this much room at 300 %: 1365 / 3 = 455 and 768 / 3 =
  // 256.
  const { ada, bea } = await twoWindows({ width: 455, height: 256 });
  const screen = bea.page.getByTestId("call-screen");
  // The heading is always checked first, so two buttons give three results.
  const seen = (...buttons: string[]) =>
    Promise.all(
      [screen.getByRole("heading"), ...buttons.map((button) => bea.page.getByTestId(button))].map(isInSight),
    );
  await inWindow(ada.page, ({ calls }, peer) => calls.engine.startCall(peer, false), bea.account);
  await reaches(bea.page, "incoming");
  await expect.poll(() => seen("call-decline-btn", "call-accept-btn")).toEqual([true, true, true]);
  await inWindow(bea.page, ({ calls }) => calls.engine.accept());
  await reaches(bea.page, "active");
  await expect.poll(() => seen("call-mic", "call-end")).toEqual([true, true, true]);
});

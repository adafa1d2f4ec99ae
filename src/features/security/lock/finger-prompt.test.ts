import { expect, onTestFinished, test } from "vitest";
import { atHome, inWindow } from "#test/at-home.ts";
import { Desktop } from "#test/desktop.ts";
import { goToSettings, settingsRow } from "#test/in-settings.ts";
import { ownerQuestion, proveOwner } from "#test/prove-owner.ts";
import { gone, launched } from "#test/window.ts";

test("only the user's own finger opens the lock, and the reader is free again whatever came of it", {
  timeout: 120_000,
}, async () => {
  const { page, velmura } = await atHome();
  const service = "net.reactivated.Fprint";
  const path = `/${service.replaceAll(".", "/")}/Device/0`;
  // Models that one client at a time may hold the reader. A claim that was not released makes the
  // next one throw, so a leak also breaks the steps that follow.
  let claimed = false;
  let scans = 0;
  const desktop = await Desktop.start(velmura.folder, {
    system: {
      [`${service}.Manager`]: { GetDefaultDevice: () => ["o", path] },
      [`${service}.Device`]: {
        ListEnrolledFingers: () => ["as", ["right-index-finger"]],
        Claim: () => {
          if (claimed) throw new Error(`${service}.Error.AlreadyInUse`);
          claimed = true;
          return undefined;
        },
        VerifyStart: () => void scans++,
        VerifyStop: () => undefined,
        Release: () => {
          claimed = false;
          return undefined;
        },
      },
    },
  });
  onTestFinished(() => desktop.stop());
  // Waits until exactly that many scans have been started, so that a result can't arrive before
  // the scan it is meant for.
  const lay = async (scan: number, result: string, isOver: boolean) => {
    await expect.poll(() => scans).toBe(scan);
    desktop.system.tell(`${service}.Device.VerifyStatus`, path, "sb", result, isOver);
  };
  const asked = page.getByRole("dialog").filter({ hasText: "Touch the reader" });
  const isLocked = () => inWindow(page, ({ appLock }) => appLock.locked);

  // The PIN comes first, because the lock refuses to be switched on without one.
  await inWindow(page, async ({ accountPin, appLock }) => {
    await accountPin.setVelmuraPin("314159");
    await appLock.setAppLockEnabled(true);
  });
  await page.reload();
  await page.getByText("Velmura is locked").waitFor();
  await page.keyboard.type("314159");
  await launched(page);
  await goToSettings(page, "Security");
  await page.getByRole("switch", { name: "Face ID / fingerprint" }).click();
  await proveOwner(page, "314159");
  await asked.waitFor();
  await lay(1, "verify-match", true);
  await page.getByRole("switch", { name: "Face ID / fingerprint", checked: true }).waitFor();
  // Otherwise "Escape" may still be for the question.
  await gone(asked);

  await page.keyboard.press("Escape");
  await settingsRow(page, "Account").click();
  await settingsRow(page, "Velmura PIN").click();
  await ownerQuestion(page).getByRole("button", { name: "Face ID / fingerprint" }).click();
  await asked.getByRole("heading", { name: "Change your Velmura PIN" }).waitFor();
  await asked.getByRole("button", { name: "Cancel" }).click();
  await gone(asked);
  await page.keyboard.press("Escape");
  await settingsRow(page, "Security").click();

  await page.getByText("Lock now").click();
  await asked.getByRole("heading", { name: "Unlock Velmura" }).waitFor();
  // A retry doesn't end the scan, so the count is still 3 when the mismatch follows. After the
  // mismatch a new scan begins, which is why the match is laid on scan 4.
  await lay(3, "verify-retry-scan", false);
  await lay(3, "verify-no-match", true);
  await asked.getByText("Face ID / fingerprint did not match.").waitFor();
  expect(await isLocked()).toBe(true);
  for (const width of [390, 1280]) {
    await page.setViewportSize({ width, height: 800 });
    await page.screenshot({ path: `test-results/finger-prompt-${width}.png` });
  }
  await lay(4, "verify-match", true);
  await gone(asked);
  // The lock prompts only once for as long as it is shown.
  await gone(page.getByText("Velmura is locked"));
  // Polled, because the release may reach the service only after the prompt has left the screen.
  await expect.poll(() => claimed).toBe(false);

  await inWindow(page, ({ appLock }) => appLock.lockNow());
  await asked.getByRole("button", { name: "Cancel" }).click();
  await page.getByText("Couldn’t verify. Enter your Velmura PIN instead.").waitFor();
  await expect.poll(() => claimed).toBe(false);
  // After a cancelled prompt the reader stays free until the button asks for it again. The page is
  // then left in the middle of a scan, which must free it too.
  await page.getByRole("button", { name: "Face ID / fingerprint" }).click();
  await expect.poll(() => claimed).toBe(true);
  await page.goto("about:blank");
  await expect.poll(() => claimed).toBe(false);
});

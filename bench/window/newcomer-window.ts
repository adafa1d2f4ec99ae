import type { Page } from "playwright-core";
import type { Program } from "#app/program.ts";
import type { Velmura } from "#test/velmura.ts";

/** Opens a window with an account, past all that greets a newcomer. */
export async function newcomerWindow(velmura: Velmura): Promise<Page> {
  const page = await velmura.open();
  await page.waitForFunction(() => window.velmura?.app.storeBoot.dataReady);
  await page.evaluate(async () => {
    const { accountPin, onboarding } = (window.velmura as Program).app;
    accountPin.deferPinSetup();
    await onboarding.quickStart();
    await onboarding.markTourSeen();
  });
  return page;
}

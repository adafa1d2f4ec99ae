import type { Page } from "playwright-core";
import type { Program } from "#app/program.ts";
import type { Velmura } from "#test/velmura.ts";

/** A window with a new account, past the tour and the PIN, that shows its chats. */
export async function newcomerAtHome(velmura: Velmura): Promise<Page> {
  const page = await velmura.open();
  await page.waitForFunction(() => window.velmura?.app.launch.phase === "gone");
  await page.evaluate(async () => {
    const { accountPin, onboarding } = (window.velmura as Program).app;
    await onboarding.quickStart();
    await onboarding.markTourSeen();
    await accountPin.setVelmuraPin("314159");
  });
  await page.getByRole("searchbox", { name: "Search anything" }).waitFor();
  return page;
}

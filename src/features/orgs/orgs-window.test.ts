import { join } from "node:path";
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { programFolder } from "#platform/node/threads/thread.ts";
import { atHome, inWindow } from "#test/at-home.ts";
import { goToSettings } from "#test/in-settings.ts";
import { gone, launched } from "#test/window.ts";

const timeout = 240_000;

const button = (page: Page, name: string) => page.getByRole("button", { name, exact: true });

const picture = (page: Page, name: string) =>
  page.screenshot({ path: join(programFolder, `test-results/orgs-${name}.png`), animations: "disabled" });

async function openWorkSheet(page: Page): Promise<void> {
  await inWindow(page, ({ onboarding }) => onboarding.markPhraseConfirmed());
  await button(page, "Account and settings").first().click();
  await page.getByTestId("header-menu-org").click();
  await page.getByTestId("org-create").waitFor();
}

/** The new account begins with the terms, like any other. */
async function setUpAccount(page: Page): Promise<void> {
  await button(page, "Accept & Continue").click();
  await page.waitForFunction(() => window.velmura?.app.orgs.membership !== undefined);
  await inWindow(page, async ({ accountPin, onboarding }) => {
    accountPin.deferPinSetup();
    await onboarding.markTourSeen();
  });
  await goToSettings(page, "Account", "Organisation");
  await page.getByTestId("org-card").waitFor();
}

test("one makes an organisation and lets the portal in; the other joins, and both live by what is signed", {
  timeout,
}, async () => {
  const { page: ada, relay } = await atHome({ width: 1280, height: 800 });
  await openWorkSheet(ada);
  await picture(ada, "1-ways");
  await ada.getByTestId("org-create").click();
  await ada.getByRole("textbox", { name: "Create an organisation" }).and(ada.locator(":focus")).waitFor();
  await ada.keyboard.type("Acme & Sons");
  await ada.keyboard.press("Enter");
  await picture(ada, "2-sectors");
  await ada.getByText("Healthcare", { exact: true }).click();
  await picture(ada, "3-create");
  await button(ada, "Create").click();
  await setUpAccount(ada);
  await ada.getByText("Admin", { exact: true }).waitFor();
  await picture(ada, "4-admin");

  const portal = await ada.context().newPage();
  await portal.goto(`${relay.url}/portal`);
  const shown = portal.getByLabel("Code of this page");
  await expect.poll(() => shown.textContent()).toMatch(/^\w{5}-\w{5}$/);
  await ada.bringToFront();
  await ada.getByTestId("org-portal").click();
  await ada.getByRole("dialog").getByRole("textbox").and(ada.locator(":focus")).waitFor();
  await ada.keyboard.type((await shown.textContent())?.toLowerCase() ?? "");
  await picture(ada, "5-portal");
  await ada.keyboard.press("Enter");
  await ada.getByText("Let this page in?").waitFor();
  await picture(ada, "6-let-in");
  await button(ada, "Let it in").click();
  await ada.getByText("The portal is signed in").waitFor();

  const { page: bea } = await atHome({ width: 390, height: 760 }, relay);
  await openWorkSheet(bea);
  await picture(bea, "7-ways-narrow");
  await bea.getByTestId("org-join").click();
  await bea.getByRole("textbox", { name: "Join an organisation" }).and(bea.locator(":focus")).waitFor();
  await bea.keyboard.type("ABCD-EFGH-JKMN");
  await bea.keyboard.press("Enter");
  await bea.getByText("That code is not valid, or has been used.").waitFor();
  await bea.keyboard.press("Control+A");
  await portal.getByLabel("Their name").fill("Bea from the ward");
  await button(portal, "Make a code").click();
  const made = portal.getByLabel("Code to join");
  await expect.poll(() => made.textContent()).toMatch(/^\w{4}-\w{4}-\w{4}$/);
  await bea.keyboard.type((await made.textContent())?.toLowerCase() ?? "");
  await bea.keyboard.press("Enter");
  await bea.getByText("Join Acme & Sons?").waitFor();
  await picture(bea, "8-join");
  await button(bea, "Join").click();
  await setUpAccount(bea);
  await bea.getByText("Bea from the ward").waitFor();
  await picture(bea, "9-member");

  // One that was made for the account which is open makes no second one.
  await button(ada, "Refresh").click();
  await ada.getByText("You are the only admin.").waitFor();
  await ada.getByTestId("org-person").filter({ hasText: "Bea from the ward" }).click();
  await ada.getByText("They also need its 12 words.").waitFor();
  await button(ada, "Make the code").click();
  const restoreCode = (await ada.getByTestId("org-restore-code").textContent()) ?? "";
  await button(ada, "Done").click();
  await picture(ada, "9-only-admin");
  for (let pages = 3; pages > 0; pages--) await bea.keyboard.press("Escape");
  await openWorkSheet(bea);
  await bea.getByTestId("org-join").click();
  await bea.getByRole("textbox", { name: "Join an organisation" }).and(bea.locator(":focus")).waitFor();
  await bea.keyboard.type(restoreCode);
  await bea.keyboard.press("Enter");
  await bea.getByText(/^Restored\./).waitFor();
  await picture(bea, "9-restored");
  await goToSettings(bea, "Account", "Organisation");

  await portal.getByLabel("Messages disappear").selectOption("after 1 hour");
  await portal.getByLabel("Messages may be forwarded").uncheck();
  await button(portal, "Propose these rules").click();
  await portal.getByText("New rules wait for an admin").waitFor();
  await button(portal, "Ask to remove Bea from the ward").click();
  await portal.getByText("Waits for an admin", { exact: true }).waitFor();
  await button(ada, "Refresh").click();
  await ada.getByTestId("org-act").waitFor();
  await picture(ada, "10-acts");
  await button(ada, "Sign").click();
  await ada.getByText("Sign these rules?").waitFor();
  await picture(ada, "11-sign");
  await ada.getByRole("dialog").getByRole("button", { name: "Sign", exact: true }).click();
  await expect.poll(() => ada.getByTestId("org-act").count()).toBe(1);
  await ada.getByTestId("org-rules").getByText("Messages disappear after 1 hour").waitFor();
  await button(bea, "Refresh").click();
  await bea.getByTestId("org-rules").getByText("No forwarding outside the organisation").waitFor();

  await button(ada, "Remove").click();
  await ada.getByText("Remove Bea from the ward?").waitFor();
  await ada.getByText(/^They have been in the organisation since \d/).waitFor();
  await picture(ada, "11-remove");
  await ada.getByRole("dialog").getByRole("button", { name: "Remove", exact: true }).click();
  await gone(ada.getByTestId("org-act"));
  await button(bea, "Refresh").click();
  const left = () => inWindow(bea, ({ program }) => program.accountSlots.entries.map(({ slot }) => slot));
  await expect.poll(left).toEqual([""]);
  await bea.getByText("This work account was removed from Acme & Sons.").waitFor();
  await launched(bea);
  await picture(bea, "12-removed");
});

test("whoever finds a work account that somebody else has begun reads whose it is, and goes back to their own", {
  timeout,
}, async () => {
  const { page } = await atHome({ width: 390, height: 760 });
  await inWindow(page, async ({ accountPin, accounts }) => {
    await accountPin.setVelmuraPin("314159");
    await accounts.startOrgAccount((slot) => ({ slot, mode: "create", name: "Acme & Sons", sector: "ngo" }));
  });
  await page.getByText("A work account for Acme & Sons").waitFor();
  await page.getByText("This account has 12 words of its own").waitFor();
  await launched(page);
  await picture(page, "13-begun");
  await button(page, "Go back").click();
  await page.getByRole("heading", { name: "Who is this?" }).waitFor();
  expect(
    await inWindow(page, async ({ program: { accountSlots } }) => [
      accountSlots.entries.map(({ slot }) => slot),
      await accountSlots.orgPending(),
    ]),
  ).toEqual([[""], undefined]);

  await inWindow(page, ({ accounts }) => {
    const info = { id: "acme", name: "Acme & Sons", sector: "ngo", role: "restore" };
    return accounts.startOrgAccount((slot) => ({ slot, mode: "join", code: "ABCD-EFGH-JKMN", info }));
  });
  await page.getByText("Choose “I already use Velmura”").waitFor();
  await launched(page);
  await picture(page, "14-back");
});

/*
 * Drives the code sheet in a browser window, through the button of its kit page. The first test
 * runs without a website, the second names one and scripts the relay's answers step by step. Both
 * open the sheet before there is an account and create it with quickStart meanwhile, so the open
 * sheet has to follow the change by itself.
 */
import { expect, test } from "vitest";
import { build } from "#build";
import { gone, openWindow } from "#test/window.ts";

const opener = "The account's code";

test("the code can be copied, and nothing leads to a website that isn't there", {
  timeout: 90_000,
}, async () => {
  const { page } = await openWindow("/kit?only=invites/");
  // The test reads the clipboard back, which the browser refuses to a page without this
  // permission.
  await page.context().grantPermissions(["clipboard-read", "clipboard-write"]);
  const sheet = page.getByRole("dialog", { name: "Velmura code" });
  await page.getByRole("button", { name: opener }).click();
  await sheet.getByText("Ten characters made from your account ID. Nobody can find you").waitFor();
  // No website means no sign-in switch, and no account yet means nothing to copy.
  expect(await sheet.getByRole("switch").count()).toBe(0);
  expect(await sheet.getByTestId("velmura-code-copy").count()).toBe(0);

  await page.evaluate(() => window.velmura?.app.onboarding.quickStart());
  const code = await sheet.getByTestId("velmura-code-big").textContent();
  expect(code).toMatch(/^\w{5}-\w{5}$/);
  await sheet.getByTestId("velmura-code-copy").click();
  await page.getByText("Velmura code copied").waitFor();
  // What is copied is the displayed form, with its dash.
  expect(await page.evaluate(() => navigator.clipboard.readText())).toBe(code);
});

test("the user signs in on the website with the PIN, and out of it again", { timeout: 120_000 }, async () => {
  const { page, relay } = await openWindow("/kit?only=invites/", {
    hosts: { ...build.hosts, board: "board.example" },
  });
  const sheet = page.getByRole("dialog", { name: "Velmura code" });
  const choice = sheet.getByRole("switch", { name: "Sign in on board.example" });
  const told = (text: string) => page.getByTestId("notice-panel").getByText(text).waitFor();
  await page.getByRole("button", { name: opener }).click();
  await choice.waitFor();
  expect(await choice.isDisabled()).toBe(true);

  await page.evaluate(() => window.velmura?.app.onboarding.quickStart());
  await sheet.getByTestId("velmura-code-big").waitFor();
  await choice.click();
  // Without a PIN the click only brings this notice. The switch has to be clicked again once a PIN
  // is set.
  await told("Website sign-in needs your Velmura PIN.");
  await page.evaluate(() => window.velmura?.app.accountPin.setVelmuraPin("314159"));

  const pinSheet = page.getByRole("dialog", { name: "Your Velmura PIN" });
  // Typing goes to whatever has the focus, so the field must have it before each PIN, also after a
  // wrong one.
  const field = pinSheet.getByTestId("pin-field").and(page.locator(":focus"));
  // The refusal is scripted for one request; the answers set further down let the second PIN
  // through.
  relay.test.answer("/api/code/enrol-ticket", 403, { error: "pin_wrong", tries_left: 4 }, { times: 1 });
  await choice.click();
  await field.waitFor();
  await page.keyboard.type("271828");
  await pinSheet.getByText("That Velmura PIN is not right. 4 tries left before it locks.").waitFor();
  relay.test.answer("/api/code/enrol-ticket", 200, { ticket: "t" });
  relay.test.answer("/api/board/code/web-key", 200);
  await field.waitFor();
  await page.keyboard.type("314159");
  await told("Website sign-in is on. Your other devices have the key too.");
  await choice.and(page.getByRole("switch", { checked: true })).waitFor();

  // The sheet asks for the sessions when it is opened.
  const sessions = ["a", "b", "c"].map((id) => ({ id, created_at: "2026-03-05T09:07:00Z" }));
  relay.test.answer("/api/board/web/sessions", 200, { sessions });
  await page.keyboard.press("Escape");
  await gone(sheet);
  await page.getByRole("button", { name: opener }).click();
  await sheet.getByTestId("web-session-b").getByRole("button", { name: "Sign out" }).click();
  await told("Signed out.");
  await sheet.getByTestId("web-session-b").waitFor({ state: "detached" });
  // Two of the three sessions are left. Day and hour stay open in the pattern because they depend
  // on the time zone, and the dash stands where these sessions have no last use.
  expect(await sheet.getByText(/^Signed in \d+ Mar, \d\d:07 · last used —$/).count()).toBe(2);
  await sheet.getByTestId("web-sessions-end-all").click();
  await told("Signed out of the website everywhere.");
  await sheet.getByTestId("web-sessions-none").waitFor();
  expect(await sheet.getByTestId("web-sessions-end-all").count()).toBe(0);

  // Switching off asks for no PIN, and the notice says that it ends the sessions too.
  await choice.click();
  await told("Website sign-in is off. Every website session has ended.");
  await sheet.getByText("Off. Turning it on takes your Velmura PIN.").waitFor();
});

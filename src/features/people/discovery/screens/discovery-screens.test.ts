/*
 * Runs the discovery screens in a page against a test relay. The first test goes from publishing
 * the user's own number to greeting somebody from an imported address book; the second lets the
 * relay report a number as verified when a code is asked for.
 */
import { expect, test } from "vitest";
import { atHome, inWindow, somebody } from "#test/at-home.ts";
import { makeFindable, vCards } from "#test/discovery.ts";
import { gone } from "#test/window.ts";

test("after the tour a number is made findable, and somebody of the address book is found and greeted", {
  timeout: 90_000,
}, async () => {
  const { page, relay } = await atHome({ width: 360, height: 760 }, undefined, { prompts: true });
  const press = (name: string) => page.getByRole("button", { name, exact: true }).click();
  await inWindow(page, ({ calls }) => calls.ringQuestion.markRingBlockerAsked("overlay"));
  // The other person must be findable before the address book is looked up. This is the number
  // that Bea's card below has in its national form.
  await makeFindable(await somebody(relay), "+4915123456702");

  const field = page.getByRole("textbox", { name: "Your mobile number" });
  // "12" is no valid number, so saving must show the error and publish nothing.
  await field.fill("12");
  await press("Turn on");
  await page.getByText("That does not read as a phone number").waitFor();
  expect(await page.getByRole("dialog").count()).toBe(0);
  // The cards below have no country code. Such numbers are read in the country of the user's own
  // number, hence a German one here.
  await field.fill("+49 151 23456701");
  await field.press("Enter");

  await press("New chat");
  await page.getByRole("button", { name: /^Add :Handle/ }).click();
  await press("Find people I know");
  const choose = async (buffer: Buffer) => {
    // Waiting for the chooser starts together with the click, so its event can't be missed.
    const [chooser] = await Promise.all([page.waitForEvent("filechooser"), press("Choose an address book")]);
    await chooser.setFiles({ name: "contacts.vcf", mimeType: "text/vcard", buffer });
  };
  // A file without cards must give an error and leave the button usable for the next file.
  await choose(Buffer.from("no cards"));
  await page.getByText("That is not an address book.").waitFor();
  await choose(vCards({ "Bea Smith": "0151 23456702", Cy: "0151 23456703" }));
  await press("+ Velmura");
  await page.getByText("2 of 3 hellos left this week.").waitFor();
});

test("whose number is verified already learns it from asking for a code", async () => {
  const { page, relay } = await atHome();
  const answer = (call: string, state: string) =>
    relay.test.answer(`/api/in/verify/${call}`, 200, { mode: "on", required: false, state });
  // The status is "none" at first, so the card still offers to verify. Only afterwards do both
  // calls answer "verified", and no code is ever entered.
  answer("status", "none");
  await inWindow(page, async ({ discovery, relayAccountId = "", secureStore }) => {
    await secureStore.saveDataRegion(relayAccountId, "in");
    await discovery.verify.refreshNumberVerify("test", { force: true });
  });
  for (const call of ["status", "start"]) answer(call, "verified");
  await page.getByTestId("in-verify-card").click();
  await page.getByRole("button", { name: "Get my code" }).click();
  await page.getByText("Your number is verified and sealed.").waitFor();
  await gone(page.getByTestId("number-verify"));
});

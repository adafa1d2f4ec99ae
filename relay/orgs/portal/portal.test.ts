/*
 * Drives the admin page in a browser against a running relay, while OrgMember plays the devices
 * that approve, join and sign. Whatever the page asks for is checked on the other side, in the
 * directory that Ada reads with her own key. The steps build on each other: the person invited
 * first is the one whose removal is asked for later, and the storage signed before the reload must
 * show up after it.
 */
import type { Page } from "playwright-core";
import { expect, onTestFinished, test } from "vitest";
import { orgSeal } from "#crypto/organisations/organisation-seal.ts";
import { orgStatements } from "#crypto/organisations/organisation-statements.ts";
import { unb64u } from "#crypto/primitives/encoding.ts";
import { emptyPage } from "#test/browser.ts";
import { OrgMember } from "#test/org-member.ts";
import { relayAlone } from "#test/relay.ts";

/** The page, let in by an admin who has typed the code that it shows. */
async function openPortal() {
  const { clock, relay } = await relayAlone();
  const somebody = () => new OrgMember(relay.url, () => clock.now());
  const ada = somebody();
  await ada.create("Acme & <b>Sons</b>");
  const page = await emptyPage();
  // Collects uncaught errors and console errors during the whole test and checks them at its end,
  // so a fault that breaks no visible step still fails it.
  const faults: string[] = [];
  page.on("pageerror", (error) => faults.push(String(error)));
  page.on("console", (message) => message.type() === "error" && faults.push(message.text()));
  onTestFinished(() => expect(faults).toEqual([]));
  await page.goto(`${relay.url}/portal`);
  await letIn(page, ada);
  return { ada, page, relay, somebody };
}

/**
 * Does the admin's part: reads the code off the page, looks it up, and seals the directory key to
 * the public key that the page has published. The page notices by itself, so the heading is
 * awaited last.
 */
async function letIn(page: Page, by: OrgMember): Promise<void> {
  const shown = page.getByLabel("Code of this page");
  await expect.poll(() => shown.textContent()).toMatch(/^\w{5}-\w{5}$/);
  const code = (await shown.textContent()) ?? "";
  const { origin, pub } = (await by.device.call(`GET /api/org/portal/pending/${code}`)).body;
  expect(origin).toBe(by.device.relay);
  const sealed = orgSeal.sealToPage(by.directoryKey, unb64u(pub), by.org, code);
  const text = orgStatements.portalMessage(by.org, code, origin, by.caller.day);
  expect((await by.inOrg("portal", text, { code, ...sealed })).status).toBe(200);
  await page.getByRole("heading", { name: "People" }).waitFor();
}

test("an admin runs the organisation from its page, which changes nothing by itself", async () => {
  const { ada, page, somebody } = await openPortal();
  expect(await page.getByRole("heading", { level: 1 }).textContent()).toBe("Acme & <b>Sons</b>");

  // The markup must appear as text. It is part of the accessible name again when the button to
  // remove Bea is looked up below.
  const name = "<img src=x onerror=alert(1)> Bea";
  await page.getByLabel("Their name").fill(name);
  await page.getByRole("button", { name: "Make a code" }).click();
  const bea = somebody();
  const made = page.getByLabel("Code to join");
  await expect.poll(() => made.textContent()).not.toBe("");
  expect((await bea.join((await made.textContent()) ?? "")).status).toBe(200);
  await page.getByRole("button", { name: "Done" }).click();
  await page
    .getByRole("listitem")
    .filter({ hasText: "Bea" })
    .getByText(/^since \w.*\d{4}$/)
    .waitFor();

  const timer = page.getByLabel("Messages disappear");
  await timer.selectOption("after 1 hour");
  await page.getByRole("button", { name: "Propose these rules" }).click();
  await page.getByText("New rules wait for an admin").waitFor();
  // The form shows the proposed hour, 3600 seconds, although no admin has signed it yet.
  expect(await timer.inputValue()).toBe("3600");
  const [declined] = (await ada.directory()).body.acts;
  await ada.answer(declined.id, "declined");
  // The page looks again when it becomes visible, so this event saves waiting for its next regular
  // look. The declined hour then gives way to 0.
  await page.evaluate(() => document.dispatchEvent(new Event("visibilitychange")));
  await expect.poll(() => timer.inputValue()).toBe("0");

  await timer.selectOption("after 7 days");
  await page.getByLabel("Backups").selectOption("to storage of your own");
  const storage = { Endpoint: "https://s3.example", Bucket: "b", "Access key": "a", "Secret key": "s" };
  for (const [field, value] of Object.entries(storage))
    await page.getByRole("textbox", { name: field }).fill(value);
  await page.getByRole("button", { name: "Propose these rules" }).click();
  await page.getByText("New rules wait for an admin").waitFor();
  await page.getByRole("button", { name: `Ask to remove ${name}` }).click();
  await page.getByText("Waits for an admin", { exact: true }).waitFor();

  const { acts, members, org } = (await ada.directory()).body;
  expect(org.preset).toBeDefined();
  expect(members).toHaveLength(2);
  // Puts the rules first whatever order the relay lists the two acts in.
  const [rules, removal] = acts.sort((a: { kind: string }) => (a.kind === "policy" ? -1 : 1));
  expect(JSON.parse(removal.body)).toEqual({ member: bea.mark });
  // The storage details travel sealed in bt, so they are taken out here and opened on their own
  // below.
  const { bt, ...proposed } = JSON.parse(rules.body);
  // Seven days are 7 × 86,400 = 604,800 seconds.
  expect(proposed).toMatchObject({ backup: "own", disappear_s: 604_800, forward_out: true, lease_days: 14 });
  expect(JSON.parse(orgSeal.open(ada.directoryKey, ada.org, "backup", bt) ?? "")).toEqual({
    endpoint: "https://s3.example",
    bucket: "b",
    access: "a",
    secret: "s",
    region: "",
    path_style: "1",
  });
  expect((await ada.sign(rules.body)).status).toBe(200);

  // A reload keeps neither the key nor the session.
  await page.reload();
  await page.getByText("Sign in with Velmura").waitFor();
  // Nothing is left in storage or in cookies that scripts can read, so the admin has to let the
  // page in again.
  expect(await page.evaluate(() => [localStorage.length, sessionStorage.length, document.cookie])).toEqual([
    0,
    0,
    "",
  ]);
  await letIn(page, ada);
  // The new approval brings the directory key back, with which the page can show the signed
  // storage details.
  expect(await page.getByRole("textbox", { name: "Bucket" }).inputValue()).toBe("b");
  await page.getByRole("button", { name: "Sign out" }).click();
  await page.getByText("Sign in with Velmura").waitFor();
});

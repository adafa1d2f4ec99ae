/*
 * Opens the relay's invite and download pages in a real browser and reads them as a visitor would.
 * It checks the link, the typed command and every request made on the way, then the incomplete
 * invite.
 */
import type { Request } from "playwright-core";
import { expect, test } from "vitest";
import { emptyPage } from "#test/browser.ts";
import { relayAlone } from "#test/relay.ts";

test("an invite opens Velmura, and its code reaches nobody but the relay", async () => {
  const { relay } = await relayAlone();
  const page = await emptyPage();
  const asked: Request[] = [];
  // Listens before the first `goto`, so that the request for the page itself is among those
  // checked.
  page.on("request", (request) => asked.push(request));
  // `p` stands for x/y&c=+ in encoded form. Decoding the query on its way into the link would
  // split it at the ampersand.
  const query = "?a=0a1b2c3d-0000-4000-8000-00000000000f&h=Ann&p=x%2Fy%26c%3D%2B";
  await page.goto(`${relay.url}/i${query}`);

  const open = page.getByRole("link", { name: "Open in Velmura" });
  await expect.poll(() => open.getAttribute("href")).toBe(`velmura://add${query}`);
  expect(await page.getByLabel("The invite").textContent()).toBe(`velmura://add${query}`);
  expect(await page.getByLabel("What to type").textContent()).toBe(`npm start -- --relay ${relay.url}`);
  expect(new Set(asked.map((request) => new URL(request.url()).origin))).toEqual(new Set([relay.url]));
  expect(asked.map((request) => request.headers().referer ?? "").join("")).toBe("");

  await page.goto(`${relay.url}/i`);
  await page.getByText("This invite is incomplete. Ask for a new one.").waitFor();
  expect(await open.isVisible()).toBe(false);
  for (const path of ["/get", "/download.html"]) {
    await page.goto(relay.url + path);
    await page.getByRole("heading", { name: "Get the new Velmura" }).waitFor();
  }
});

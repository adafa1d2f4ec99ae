/*
 * Checks in a real browser page that a document which couldn't be opened once is neither lost nor
 * written over.
 */
import { expect, test } from "vitest";
import { atHome, inWindow } from "#test/at-home.ts";
import { comes } from "#test/window.ts";

test("a wallet outlives a start in which no worker could open its document", {
  timeout: 90_000,
}, async () => {
  const { page } = await atHome();
  await inWindow(page, async ({ zidure }) => {
    const card = { body: "x".repeat(300_000) };
    await zidure.v4.merge({ wallet: "w1", saved: [{ key: "e/1", card }] });
  });
  const reload = async () => {
    await page.reload();
    await comes(page, () => window.velmura?.app.storeBoot.storeSettled);
    return await inWindow(page, async ({ zidure }) => {
      zidure.v4.toggleMuteHandle("loud");
      await zidure.v4Document.saved();
      return zidure.wallet.id;
    });
  };
  // Only the first reload loses its worker. It sees no wallet, and its save must write nothing, so
  // that the second finds "w1" again.
  await page.context().route(/seal-worker/, (route) => route.abort(), { times: 1 });
  expect([await reload(), await reload()]).toEqual([undefined, "w1"]);
});

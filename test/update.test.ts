import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { build } from "#build";
import { toBase64 } from "#crypto/primitives/encoding.ts";
import { askForAddress } from "#host/running.ts";
import { programFolder } from "#platform/node/threads/thread.ts";
import { accessibilityFaults } from "./accessibility.ts";
import { inWindow } from "./at-home.ts";
import { emptyFolder } from "./folder.ts";
import { goToSettings } from "./in-settings.ts";
import { publisher } from "./languages.ts";
import { builtWith, packageOf, publishedAt, publisherKey, release, runPublish } from "./publisher.ts";
import { startRelay } from "./relay.ts";
import { launched, openWindowAt } from "./window.ts";
import { toPublicSide } from "./zidure/zidure-window.ts";

const next = build.number + 1;

test("a package that doesn't come up leaves the old build usable, and a good one runs from then on", async () => {
  const relay = await startRelay({ folder: await emptyFolder() });
  const opened = await openWindowAt(relay, "/", { publisherKey }, "launcher");
  const { velmura } = opened;
  let { page } = opened;
  page.setDefaultTimeout(90_000);
  await inWindow(page, async ({ accountPin, contacts, onboarding, program }) => {
    accountPin.deferPinSetup();
    await onboarding.quickStart();
    await onboarding.markTourSeen();
    await contacts.addContact("Bea", "", crypto.randomUUID());
    await program.platform.background.allow(true);
  });
  await page.goto("about:blank");
  await velmura.signal("SIGTERM");
  const windowAsked = await velmura.startAtLogin();
  const askForWindow = async () =>
    expect.poll(async () => (await askForAddress(velmura.folder, { window: true })).handedOver).toBe(true);
  await askForWindow();
  await page.goto(await windowAsked());
  await launched(page);
  const gate = page.getByRole("heading", { name: "Update required" });
  async function checkForUpdates(): Promise<void> {
    await inWindow(page, ({ accountPin }) => accountPin.deferPinSetup());
    await goToSettings(page, "About Velmura", "Check for updates");
  }
  /** Until the window has another program than before. */
  async function updateNow(): Promise<void> {
    await page.evaluate(() => delete window.velmura);
    await page.getByRole("button", { name: "Update now" }).press("Enter");
    await launched(page);
  }

  const exitsAtOnce = await packageOf({ path: "dist/node/host.js" });
  await release(publishedAt(relay), relay.url, next, exitsAtOnce);
  await checkForUpdates();
  await updateNow();
  await checkForUpdates();
  await page.getByText(`You are on the latest build (${build.number}).`).waitFor();

  const desk = await emptyFolder();
  const keyFile = join(desk, "key");
  const notes = join(desk, "notes.txt");
  await writeFile(keyFile, toBase64(publisher.secret));
  await writeFile(
    notes,
    "Calmer and quicker\n\nLong chats open at once\nThe lock no longer forgets a draft\n",
  );
  const where = ["--to", relay.published.folder, "--origin", relay.url];
  await runPublish(await builtWith({ number: next, publisherKey }), keyFile, "release", notes, ...where);
  await page.setViewportSize({ width: 400, height: 800 });
  await toPublicSide(page, "ana");
  await inWindow(page, ({ conversations, home, pages }) => {
    pages.closeAll();
    const bea = conversations.all.find(({ contact }) => contact.nickname === "Bea");
    home.drafts.set(bea?.contact.id ?? "", { text: "half a thought" });
    home.show(2);
  });
  await page.getByTestId("v4-tab-1").click();
  await page.getByTestId("v4-desk-tab-1").getByTestId("v4-fab").click();
  await page.getByTestId("v4-post-body").fill("How the lighthouse was built");
  await inWindow(page, ({ program }) => program.updates.gate.check("manual", { force: true }));
  await page.getByTestId("update-release-notes").getByText("Long chats open at once").waitFor();
  await page
    .locator("[data-layer=update] img")
    .last()
    .evaluate((mascot: HTMLImageElement) => mascot.decode());
  await page.keyboard.press("Escape");
  for (const [width, colorScheme] of [
    [360, "dark"],
    [1280, "light"],
  ] as const) {
    await page.setViewportSize({ width, height: 800 });
    await page.emulateMedia({ colorScheme });
    await page.waitForFunction((mode) => getComputedStyle(document.body).colorScheme === mode, colorScheme);
    const path = join(programFolder, `test-results/update-${width}-${colorScheme}.png`);
    await page.screenshot({ path, animations: "disabled" });
    expect.soft(await accessibilityFaults(page, "[data-layer=update]")).toEqual([]);
  }
  await gate.waitFor();
  await updateNow();

  const standing = () =>
    inWindow(page, async ({ conversations, home, program, storeBoot, zidure }) => {
      await storeBoot.dataReady;
      const applied = (await program.platform.eventLog.events()).filter(
        ({ action }) => action === "update_applied",
      );
      const chat = conversations.all.find(({ contact }) => contact.nickname === "Bea");
      const written = [home.drafts.get(chat?.contact.id ?? "")?.text, zidure.drafts.all[0]?.text];
      return { number: program.build.number, applied: applied.length, written };
    });
  const written = ["half a thought", "How the lighthouse was built"];
  await expect.poll(standing).toEqual({ number: next, applied: 1, written });

  // The host that came back to this tab has no window of its own, and still opens one for whoever asks.
  await page.goto("about:blank");
  await askForWindow();
  await page.goto(await windowAsked());
  await launched(page);

  await velmura.signal("SIGTERM");
  await velmura.startHost();
  page = await velmura.open();
  await launched(page);
  await expect.poll(standing).toEqual({ number: next, applied: 0, written });
}, 300_000);

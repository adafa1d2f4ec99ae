/*
 * Measures the longest gap between two animation frames while the page fetches a large
 * organisation again. The page founds the organisation itself, and its directory key is handed to
 * this process, which seals the people with it and writes them straight into the relay's database.
 * Only after the settings have loaded them all once does the measured refresh begin.
 */
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Browser } from "playwright-core";
import type { Program } from "#app/program.ts";
import { orgSeal } from "#crypto/organisations/organisation-seal.ts";
import { b64u } from "#crypto/primitives/encoding.ts";
import { randomBytes } from "#crypto/primitives/primitives.ts";
import { Relay } from "#relay/relay.ts";
import { goToSettings } from "#test/in-settings.ts";
import { Velmura } from "#test/velmura.ts";

const people = 1000;

/** The longest that the window stands still while it fetches an organisation of 1,000 people. At most 100 ms is fine. */
export async function benchOrganisations(browser: Browser): Promise<void> {
  const folder = await mkdtemp(join(tmpdir(), "velmura-orgs-"));
  const relay = await Relay.start({ port: 0, folder, limits: { callsPerMinute: 1e9 } });
  const velmura = await Velmura.start(relay.url, browser);
  try {
    const page = await velmura.open();
    await page.waitForFunction(() => window.velmura?.app.storeBoot.dataReady);
    // The key leaves the page as a plain array of numbers and is turned back into bytes for fill.
    const [org, key] = await page.evaluate(async () => {
      const { accountPin, onboarding, orgs } = (window.velmura as Program).app;
      accountPin.deferPinSetup();
      await onboarding.quickStart();
      await onboarding.markTourSeen();
      const problem = await orgs.joining.create("Acme", "ngo");
      if (problem || !orgs.membership) throw new Error(problem);
      return [orgs.membership.id, [...orgs.membership.dirKey]] as const;
    });
    fill(relay, org, Uint8Array.from(key));
    await goToSettings(page, "Account", "Organisation");
    // Whoever founded it is listed too, so the wait ends at 1,001 people. The count is passed in
    // because the page can't see this module's constants.
    await page.waitForFunction(
      (people) => (window.velmura as Program).app.orgs.directory.people.length > people,
      people,
    );
    const longest = await page.evaluate(async () => {
      const { directory } = (window.velmura as Program).app.orgs;
      let longest = 0;
      let last = performance.now();
      let isDone = false;
      // Not awaited here, so that the loop below can watch the frames while the refresh is under
      // way.
      const refreshed = directory.refresh().then(() => {
        isDone = true;
      });
      // The count stays at 0 until the refresh is done, and then five more frames are watched, so
      // that drawing the result is measured too.
      for (let after = 0; after < 5; after += isDone ? 1 : 0) {
        await new Promise(requestAnimationFrame);
        // This is the whole gap, not just the blocked part: on a 60 Hz screen even an idle page
        // gives about 17 ms.
        longest = Math.max(longest, performance.now() - last);
        last = performance.now();
      }
      await refreshed;
      return longest;
    });
    console.log(`the longest frame while ${people} people are fetched: ${longest.toFixed(0)} ms`);
  } finally {
    await velmura.stop();
    await relay.stop();
    await rm(folder, { recursive: true });
  }
}

/**
 * The key has to be the organisation's own, or the page couldn't open what is sealed here. Each
 * person's random mark stands both in the row and within the sealed entry, so the two must be the
 * same.
 */
function fill(relay: Relay, org: string, key: Uint8Array): void {
  const { store } = relay.orgs;
  store.whole(() => {
    for (let n = 0; n < people; n++) {
      const mark = b64u(randomBytes(32));
      const entry = orgSeal.entryJson(mark, { handle: `user${n}`, account: crypto.randomUUID() });
      store.run(
        "INSERT INTO people (org, mark, role, label, entry, joined) VALUES (?, ?, 'member', ?, ?, ?)",
        org,
        mark,
        orgSeal.seal(key, org, "label", `Person ${n}`),
        orgSeal.seal(key, org, "entry", entry),
        Date.now(),
      );
    }
  });
}

/*
 * Measures how long a key takes to be drawn in a public post, with a nearly full field against an
 * empty one. It starts the application in a browser, takes a new account past its first steps and
 * opens the form for a post. Five rounds then alternate between both texts, and the medians of all
 * their keys are reported.
 */
import type { Browser } from "playwright-core";
import type { Program } from "#app/program.ts";
import { Velmura } from "#test/velmura.ts";
import { timeKeys } from "../keys.ts";
import { median, report } from "../report.ts";

const rounds = 5;
const typed = "some more words ";
/** 20,000 characters, some of which have several parts. */
const long = "Words that somebody wrote, with an accent é and a 👩‍🚀 here.\n\n".repeat(340).slice(0, 19_800);

/** A key in a public post that is nearly full, against one in an empty post. At most 2 times is fine. */
export async function benchPublicWriting(relay: string, browser: Browser): Promise<void> {
  const velmura = await Velmura.start(relay, browser);
  const page = await velmura.open();
  // The script below calls the application's own objects, so they have to be there, with their
  // data ready.
  await page.waitForFunction(() => window.velmura?.app.storeBoot.dataReady);
  await page.evaluate(async () => {
    const { accountPin, home, onboarding, zidure } = (window.velmura as Program).app;
    accountPin.deferPinSetup();
    await onboarding.quickStart();
    await onboarding.markTourSeen();
    await zidure.access.acceptEchoConsent();
    const refusal = await zidure.profile.createVoice("ana", "Ana", "", "paw:0");
    if (refusal) throw new Error(refusal);
    zidure.v4.finishOnboarding("public", []);
    zidure.front.loaderEnded();
    home.show(2);
  });
  await page.getByTestId("v4-rail-create").click();
  const field = page.getByTestId("v4-post-body");
  const keys = { empty: [] as number[], long: [] as number[] };
  for (let round = 0; round < rounds; round++)
    for (const [name, text] of [
      ["empty", ""],
      ["long", long],
    ] as const) {
      // Filling replaces what the last round typed, so the long text stays at 19,800 characters
      // plus at most the 16 typed ones.
      await field.fill(text);
      // What ends the timing is a function, which can't be copied out of the page. The handle
      // keeps it there until it is called below.
      const timing = await page.evaluateHandle(timeKeys);
      await page.keyboard.type(typed, { delay: 80 });
      keys[name].push(...(await timing.evaluate((end) => end())));
    }
  report(
    "a key in a public post, until it is drawn",
    ["20,000 characters", median(keys.long)],
    ["empty", median(keys.empty)],
  );
  await velmura.stop();
}

/*
 * Takes newcomers through consent, profile and topics up to the feed, against a relay that the
 * test can question and hold back. A second person or device on the same relay supplies what the
 * newcomer has to meet: a post, a taken handle, or a profile made elsewhere. The order of the
 * steps is part of what is tested, above all what happens before consent and what arrives late.
 */
import { expect, test, vi } from "vitest";
import { atHome, inWindow, somebody } from "#test/at-home.ts";
import { publicSideOf } from "#test/zidure/zidure-window.ts";

vi.setConfig({ testTimeout: 180_000 });

test("a newcomer agrees before anything is asked, is told of a taken name, and finds what others post", async () => {
  const { page, relay } = await atHome({ width: 400, height: 800 });
  await page.getByRole("button", { name: "Zidure" }).click();
  await page.getByTestId("v4-consent-agree").waitFor();
  await page.screenshot({ path: "test-results/zidure-consent.png" });
  // The consent page is already drawn at this point, so a request that it or the tab had sent
  // early would be among those asked.
  expect([...relay.test.asked].filter((path) => path.startsWith("/api/echo"))).toEqual([]);

  // Bea has to exist before the handle is typed, or "bea" would still be free, and her clip has to
  // be posted before the feed is loaded.
  const bea = await somebody(relay);
  await publicSideOf(bea, "bea");
  const { posting, profile } = bea.zidure;
  await posting.postPublic(profile.myVoice?.id ?? "", "The tide is out", { form: "clip" });
  await page.getByTestId("v4-consent-terms").getByRole("checkbox").check();
  await page.getByText("I am 18 or older.").click();
  await page.getByTestId("v4-consent-agree").click();
  await page.getByText("Public profile").click();
  await page.screenshot({ path: "test-results/zidure-welcome.png" });
  await page.getByTestId("v4-onboard-next").click();

  // The match with :focus makes this fail unless the field has the focus by itself when the step
  // appears.
  await page.getByRole("textbox", { name: "Display name" }).and(page.locator(":focus")).fill("Beatrix");
  // What was begun waits there, and holds nobody.
  await page.keyboard.press("Escape");
  await page.getByTestId("v4-onboard-next").click();
  await page.getByTestId("v4-onboard-close").click();
  await page.getByRole("button", { name: "Zidure" }).click();
  // Typing "B-e" in front of the "a" has to come out as "bea", so capitals and the dash are
  // cleaned away while the caret stays put. If it jumped to the end after the first letter, the
  // result would be "bae", which nobody has taken.
  await page.getByRole("textbox", { name: "@handle" }).pressSequentially("a");
  await page.keyboard.press("Home");
  await page.keyboard.type("B-e");
  await page.getByText("That @handle is taken.").waitFor();
  await page.screenshot({ path: "test-results/zidure-handle.png" });
  const [suggested] = await page.getByTestId(/^v4-handle-suggest-/).all();
  // The suggestion is shown with a sign in front of the handle, which is cut off to compare it
  // with the saved one at the end.
  const handle = ((await suggested?.textContent()) ?? "").slice(1);
  await suggested?.click();
  await page.getByTestId("v4-handle-free").waitFor();
  await page.getByTestId("v4-profile-save").click();
  await page.screenshot({ path: "test-results/zidure-summary.png" });
  await page.getByTestId("v4-profile-next").click();
  await page.getByTestId("v4-topic-sports").click();
  await page.screenshot({ path: "test-results/zidure-topics.png" });
  await page.getByTestId("v4-onboard-start").click();

  await page.getByText("The tide is out").waitFor();
  await page.getByTestId("v4-loader").waitFor({ state: "detached" });
  await page.screenshot({ path: "test-results/zidure-feed.png" });
  const kept = await inWindow(page, ({ zidure: { profile, v4 } }) => ({
    handle: profile.myVoice?.handle,
    profile: v4.profile,
    sports: v4.topics.includes("sports"),
  }));
  // Sports is expected to be missing after the single click on its topic, and the handle must be
  // the suggested one, not the one typed.
  expect(kept).toEqual({ handle, profile: "public", sports: false });
});

test("whoever has made a profile on another device is shown that one, though it is found late, and it stays as it was", async () => {
  const { page, relay } = await atHome({ width: 390, height: 800 });
  const words = await inWindow(page, async (app) => {
    const { access, profile } = app.zidure;
    await access.acceptEchoConsent();
    await app.until(() => access.publicEchoesAvailable);
    // There is none yet.
    await profile.loadMyVoice();
    // The phrase lets the second device restore the same account, so the profile made there
    // belongs to this user.
    return app.onboarding.recoveryPhrase.join(" ");
  });
  const { zidure } = await somebody(relay, async (app) => {
    await app.recovery.restoreFromPhrase(words);
    app.onboarding.completeOnboarding();
    await app.until(() => app.connection.channelJoined);
    await publicSideOf(app, "ana");
  });
  expect(await zidure.profile.updateVoice(true)).toBeUndefined();
  // Requests for this profile now wait until found() is called. That happens after a new name has
  // been typed, so the existing profile arrives in the middle of making another.
  const found = relay.test.holdRequests(`/api/echo/${zidure.profile.myVoiceId}`);

  await page.getByRole("button", { name: "It was me" }).click();
  await page.getByRole("button", { name: "Zidure" }).click();
  await page.getByTestId("v4-onboard-next").click();
  await page.getByRole("textbox", { name: "Display name" }).fill("Somebody new");
  found();
  const summary = page.getByTestId("v4-profile-summary");
  await summary.getByText("@ana").waitFor();
  // The summary must show the profile that was found, with nothing left of the typed "Somebody
  // new".
  expect(await summary.innerText()).not.toContain("new");
  await page.screenshot({ path: "test-results/zidure-profile-found.png" });
  await page.getByTestId("v4-profile-next").click();
  await page.getByTestId("v4-onboard-start").waitFor();
  // Asked from the other device, so it shows what is published: the title is still "ana", and dm
  // is still on.
  expect((await zidure.profile.voiceByHandle("ana")).voice).toMatchObject({ title: "ana", dm: true });
});

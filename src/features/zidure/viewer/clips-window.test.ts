/*
 * Posts three clips from a friend's app, reaches them in the page through a shared link and the
 * author's profile, and opens the middle one in the viewer. Playback is then read from the `video`
 * elements themselves, before and after a turn to the last clip, and at the end Escape has to
 * close the viewer in a wide window too.
 */
import { expect, test, vi } from "vitest";
import { EchoPublicCrypto } from "#crypto/zidure/public-statements.ts";
import { accessibilityFaults } from "#test/accessibility.ts";
import { inChat, inWindow } from "#test/at-home.ts";
import { sample } from "#test/samples.ts";
import { gone } from "#test/window.ts";
import { granted } from "#test/zidure/communities.ts";
import { publicSideOf } from "#test/zidure/zidure-window.ts";

// Four minutes, far above Vitest's default: three uploads and posts come before the viewer is even
// opened.
vi.setConfig({ testTimeout: 240_000 });

test("of a profile's clips only the one in front plays, and the others are neither loaded nor kept", async () => {
  const { friend, page } = await inChat({ width: 390, height: 800 });
  await publicSideOf(friend.app, "bea");
  const { access, keys, posting, posts, profile, tokens } = friend.app.zidure;
  const home = profile.myVoiceId ?? "";
  const { pair, pub: pn } = keys.in(home) ?? expect.fail("there is no key");
  const clip = sample("clip.mp4");
  // Signs the clip's bytes together with the voice's id. All three uploads send the same clip, so
  // one signature does for them.
  const sig = EchoPublicCrypto.sign(pair, EchoPublicCrypto.mediaMessage(home, clip));
  for (const title of ["First", "Second", "Third"]) {
    const { id } = await tokens.withAttune(home, (token) =>
      access.echoApi.uploadVideo(home, token, clip, sample("photo.jpg"), { pn, sig }),
    );
    granted(await posting.postPublic(home, "A  clip", { title, form: "clip", media: [`${id}`] }));
  }
  const [first] = posts.of(home);
  await inWindow(page, ({ zidure }) => zidure.access.acceptEchoConsent());
  friend.say(`https://${friend.app.program.build.hosts.web}/p?e=${home}&p=${first?.id}`);
  await page.getByRole("link").last().click();
  await page.getByTestId(`voice-author-${home}`).click();
  await page.getByTestId("voice-view-pictures").click();
  // `nth` counts from zero: this is the second picture, hence "2 / 3" below.
  await page.getByTestId("picture-grid").getByRole("button").nth(1).click();

  const pages = page.getByTestId("clips-pages");
  const counter = page.getByTestId("pager-counter");
  // Gives one entry for each `video` on the page: `undefined` without a `src`, otherwise whether
  // its time has moved on from zero.
  const playing = () =>
    pages
      .locator("video")
      .evaluateAll((all) =>
        (all as HTMLVideoElement[]).map((one) => (one.hasAttribute("src") ? one.currentTime > 0 : undefined)),
      );
  await counter.getByText("2 / 3").waitFor();
  await expect.poll(playing).toEqual([undefined, true, undefined]);
  expect(await accessibilityFaults(page, "[aria-label=Clips]")).toEqual([]);
  await page.keyboard.press("ArrowDown");
  await counter.getByText("3 / 3").waitFor();
  // Two entries now, where there were three: the first clip is two pages away, and its `video` is
  // gone. The second is still there, but has given up its `src`.
  await expect.poll(playing).toEqual([undefined, true]);
  await page.setViewportSize({ width: 1280, height: 800 });
  await page.keyboard.press("Escape");
  await gone(pages);
});

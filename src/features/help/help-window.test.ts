/*
 * Opens the app in a page against a test relay and follows two ways to get help: a question typed
 * into the official chat, and a video started from the settings. The video is published before the
 * page with the videos opens, because that page fetches the index as it opens.
 */
import { expect, test } from "vitest";
import { atHome } from "#test/at-home.ts";
import { goToSettings } from "#test/in-settings.ts";
import { publishLearnVideo } from "#test/learn-videos.ts";
import { publisherKey } from "#test/publisher.ts";

test("the official chat answers a question, and a published video plays", { timeout: 90_000 }, async () => {
  const { page, relay } = await atHome({ width: 1100, height: 700 }, undefined, { publisherKey });
  await page.getByTestId("chat-official-velmura").click();
  await page.getByRole("textbox", { name: "Message" }).fill("How do I see my 12 words?");
  await page.keyboard.press("Enter");
  await page.getByTestId("chat-screen").getByText("Settings → Account → Recovery phrase").waitFor();

  await publishLearnVideo(relay);
  await goToSettings(page, "About Velmura", "How Velmura works");
  await page.getByTestId("learn-poster").waitFor();
  await page.getByRole("button", { name: /Welcome The first steps · 1:15/ }).click();
  const played = () => page.locator("video").evaluate(({ currentTime }: HTMLVideoElement) => currentTime);
  // A time above 0 shows that the video is really running, not merely that its player has opened.
  await expect.poll(played, { timeout: 30_000 }).toBeGreaterThan(0);
});

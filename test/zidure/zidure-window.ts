import type { Page } from "playwright-core";
import type { Friend } from "../at-home.ts";
import { atHome, friendOf, inWindow } from "../at-home.ts";

/**
 * A window on the public side, whose user has agreed to its terms, with the @handle that is named, if any. The friend is
 * there as well, as @bea.
 */
export async function atZidure({
  handle,
  size = { width: 400, height: 800 },
}: {
  handle?: string;
  size?: { width: number; height: number };
} = {}) {
  const home = await atHome(size);
  const friend = await friendOf(home);
  await publicSideOf(friend.app, "bea");
  await toPublicSide(home.page, handle);
  await inWindow(home.page, ({ home }) => home.show(2));
  await home.page.getByTestId("v4-header").first().waitFor();
  // A load that had begun before would know nothing of what the test posts.
  await inWindow(home.page, async (app) => {
    const feed = app.zidure.home.feed("clip");
    await feed.reload();
    await app.until(() => !feed.loading);
  });
  return { ...home, friend };
}

/** Has the window's user go to the public side, under this @handle if there is one. Gives the id of their profile. */
export function toPublicSide(page: Page, handle?: string): Promise<string> {
  return inWindow(
    page,
    async (app, handle) => {
      const { access, front, profile, v4 } = app.zidure;
      await access.acceptEchoConsent();
      // The relay tells that it is open when it lets the device in.
      await app.until(() => access.publicEchoesAvailable);
      const refusal = handle && (await profile.createVoice(handle, handle, "", "paw:0"));
      if (refusal) throw new Error(refusal);
      v4.finishOnboarding(handle ? "public" : "private", []);
      front.loaderEnded();
      return profile.myVoiceId ?? "";
    },
    handle,
  );
}

/** Has somebody without a window go to the public side, under this @handle if there is one. */
export async function publicSideOf(app: Friend["app"], handle?: string): Promise<void> {
  const { access, profile } = app.zidure;
  await access.acceptEchoConsent();
  await app.until(() => access.publicEchoesAvailable);
  const refusal = handle && (await profile.createVoice(handle, handle, "", "paw:0"));
  if (refusal) throw new Error(refusal);
}

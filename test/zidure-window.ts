import type { Friend } from "./at-home.ts";
import { atHome, friendOf, inWindow } from "./at-home.ts";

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
  await inWindow(
    home.page,
    async ({ home, zidure: { access, front, profile, v4 } }, handle) => {
      await access.acceptEchoConsent();
      const refusal = handle && (await profile.createVoice(handle, handle, "", "paw:0"));
      if (refusal) throw new Error(refusal);
      v4.finishOnboarding(handle ? "public" : "private", []);
      front.loaderEnded();
      home.show(2);
    },
    handle,
  );
  await home.page.getByTestId("v4-header").first().waitFor();
  return { ...home, friend };
}

/** Brings somebody to the public side, under this @handle. */
export async function publicSideOf({ zidure }: Friend["app"], handle: string): Promise<void> {
  await zidure.access.acceptEchoConsent();
  const refusal = await zidure.profile.createVoice(handle, handle, "", "paw:0");
  if (refusal) throw new Error(refusal);
}

import type { ChosenFile } from "#platform/platform.ts";
import { lazyView } from "#ui/lazy-view.tsx";
import type { Place } from "#ui/over/place.ts";
import type { CameraOptions } from "./camera-capture-screen.tsx";
import { type Captured, Review } from "./review.ts";

const CameraCaptureScreen = lazyView(() => import("./camera-capture-screen.tsx"), "CameraCaptureScreen");
const ReviewScreen = lazyView(() => import("./review-screen.tsx"), "ReviewScreen");

/** Gives the photo or video that the user sends from the camera. Nothing when they closed it. */
export function openCamera(
  { app, isPublic, layer }: Place,
  options: CameraOptions = {},
): Promise<Captured | undefined> {
  return app.pages.open(CameraCaptureScreen, options, { layer, isPublic }).answer;
}

/**
 * Hands over what the user sends from the camera. That lies nowhere else, so its review comes back until `take` gives true or the
 * user discards it. Only the lock takes it away.
 */
export async function withCamera(
  here: Place,
  take: (captured: Captured) => Promise<boolean>,
  { isPublic = false }: Pick<CameraOptions, "isPublic"> = {},
): Promise<void> {
  const { app, layer } = here;
  let captured = await openCamera(here, { isPublic });
  while (captured && !(await take(captured)) && !here.gone && !app.appLock.locked) {
    const { review, trim, viewOnce } = captured;
    if (!review) return;
    const props = { review, trim, viewOnce, isPublic, isOnlyCopy: true };
    captured = await app.pages.open(ReviewScreen, props, { layer, isPublic: here.isPublic }).answer;
  }
}

/** The camera's review alone, in which the user trims and marks a video of their own. Nothing while another is reviewed. */
export async function reviewVideo({ app, layer }: Place, file: ChosenFile): Promise<Captured | undefined> {
  if (app.pages.isOpen(ReviewScreen)) return undefined;
  return app.pages.open(ReviewScreen, { review: Review.ofVideo(app.program.platform, file) }, { layer })
    .answer;
}

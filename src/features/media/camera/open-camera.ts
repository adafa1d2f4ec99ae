import type { ChosenFile } from "#platform/platform.ts";
import { lazyView } from "#ui/lazy-view.tsx";
import type { Place } from "#ui/over/place.ts";
import type { CameraOptions } from "./camera-capture-screen.tsx";
import { type Captured, Review } from "./review.ts";

const CameraCaptureScreen = lazyView(() => import("./camera-capture-screen.tsx"), "CameraCaptureScreen");
const ReviewScreen = lazyView(() => import("./review-screen.tsx"), "ReviewScreen");

/** Gives the photo or video that the user sends from the camera. Nothing when they closed it. */
export function openCamera(
  { app, layer }: Place,
  options: CameraOptions = {},
): Promise<Captured | undefined> {
  return app.pages.open(CameraCaptureScreen, options, { layer }).answer;
}

/** For what the camera has taken and couldn't be sent: its review comes back. Gives nothing when the user discards it. */
export async function reviewAgain(
  { app, layer }: Place,
  { review, viewOnce }: Captured,
): Promise<Captured | undefined> {
  return review && app.pages.open(ReviewScreen, { review, viewOnce, isOnlyCopy: true }, { layer }).answer;
}

/** The camera's review alone, in which the user trims and marks a video of their own. */
export function reviewVideo({ app, layer }: Place, file: ChosenFile): Promise<Captured | undefined> {
  return app.pages.open(ReviewScreen, { review: Review.ofVideo(app.program.platform, file) }, { layer })
    .answer;
}

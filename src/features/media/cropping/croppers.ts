import type { Rectangle } from "#platform/platform.ts";
import { lazyView } from "#ui/lazy-view.tsx";
import type { Place } from "#ui/over/place.ts";
import type { AvatarCropOptions } from "./avatar-crop-screen.tsx";

const AvatarCropScreen = lazyView(() => import("./avatar-crop-screen.tsx"), "AvatarCropScreen");
const BannerCropScreen = lazyView(() => import("./banner-crop-screen.tsx"), "BannerCropScreen");

/** Gives the square that the user chose, as a PNG of 512 × 512. Nothing when they left. */
export function showAvatarCropper(
  { app, isPublic, layer }: Place,
  bytes: Uint8Array,
  options: AvatarCropOptions = {},
): Promise<Uint8Array | undefined> {
  return app.pages.open(AvatarCropScreen, { bytes, ...options }, { layer, isPublic }).answer;
}

/** Gives the 10:3 rectangle that the user chose, for `pictures.cropped`. Nothing when they left. */
export function showBannerCropper(
  { app, isPublic, layer }: Place,
  bytes: Uint8Array,
): Promise<Rectangle | undefined> {
  return app.pages.open(BannerCropScreen, { bytes }, { layer, isPublic }).answer;
}

/*
 * Offers buttons that open the croppers on a painted picture and turn each answer into a short
 * line of text that a test can wait for. Leaving a cropper gives no text.
 */
import { readPictureHeader } from "#records/media/picture-header.ts";
import { Openers } from "#ui/kit/openers.tsx";
import { paintedPicture } from "#ui/kit/sealed-pictures.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import type { AvatarCropOptions } from "./avatar-crop-screen.tsx";
import { showAvatarCropper, showBannerCropper } from "./croppers.ts";

export function Croppers() {
  const here = usePlace();
  async function avatar(options?: AvatarCropOptions): Promise<string | undefined> {
    const square = await showAvatarCropper(here, await paintedPicture(), options);
    // Type and size are read from the returned bytes, not from what the cropper was asked for, so
    // a square of another format or size would show in the text.
    const header = square && readPictureHeader(square);
    return header && `${header.type} ${header.width} × ${header.height}`;
  }
  async function banner(bytes: Uint8Array): Promise<string | undefined> {
    const rect = await showBannerCropper(here, bytes);
    return rect && Object.values(rect).map(Math.round).join(" ");
  }
  return (
    <Openers
      of={{
        Avatar: () => avatar(),
        Face: () => avatar({ badge: "Happy", faceGuide: true }),
        Banner: async () => banner(await paintedPicture()),
        "Damaged banner": async () => banner((await paintedPicture()).subarray(0, 200)),
      }}
    />
  );
}

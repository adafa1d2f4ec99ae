import { showAvatarCropper } from "#features/media/cropping/croppers.ts";
import type { Conversation } from "#records/conversation.ts";
import { admitPicture } from "#records/media/picture.ts";
import type { Place } from "#ui/over/place.ts";
import { showOutcome } from "./group-questions.ts";

/** Every member fetches it, and a JPEG is a fraction of the cropper's PNG. */
const photoScaling = { longest: 512, quality: 90, type: "image/jpeg" } as const;

/** Makes the part of the photo that the user chooses the group's own. */
export async function cropGroupAvatar(
  here: Place,
  conversation: Conversation,
  photo: Uint8Array,
): Promise<void> {
  const square = admitPicture(await showAvatarCropper(here, photo, { title: "Group photo" }), "avatar");
  if (!square || here.gone) return;
  const { bytes: jpeg } = await here.app.program.platform.pictures.scaled(square, photoScaling);
  const outcomes = { done: "Group photo updated", failed: "Could not set the photo" };
  await showOutcome(here, (admin) => admin.groupSetAvatar(conversation, jpeg), outcomes);
}

import { reviewVideo, withCamera } from "#features/media/camera/open-camera.ts";
import type { Captured } from "#features/media/camera/review.ts";
import { videoTypeOf } from "#features/media/composing/file-types.ts";
import { orTell } from "#features/media/sending/or-tell.ts";
import type { ChosenFile } from "#platform/platform.ts";
import { admitPicture } from "#records/media/picture.ts";
import { Gates } from "./gates.ts";

export function attachCamera(gates: Gates): Promise<void> {
  const { here, visit } = gates;
  return orTell(visit, "attach_camera", "Could not open camera", () =>
    // Each time, since whoever cancels the caption is led back to what they have taken.
    withCamera(
      here,
      async (captured) => (await sendCaptured(new Gates(here, visit), captured)) || visit.isOver,
    ),
  );
}

/** Asks for its caption, and sends it with all that is armed. Gives whether it went. */
export async function sendCaptured(gates: Gates, captured: Captured): Promise<boolean> {
  let went = false;
  await orTell(gates.visit, "send_captured", "Could not send that", async () => {
    went = await captionAndSend(gates, captured);
  });
  return went;
}

/** A video from the user's disk. One that is too large for a single request goes in parts, without review or caption. */
export async function attachPickedVideo(gates: Gates, file: ChosenFile): Promise<void> {
  await orTell(gates.visit, "attach_video", "Could not attach that video", async () => {
    if (gates.isLarge(file)) return void (await gates.sendLarge(file, true));
    const reviewed = gates.goesOn() && (await reviewVideo(gates.here, file));
    if (reviewed) await sendCaptured(gates, reviewed);
    else gates.cancel();
  });
}

async function captionAndSend(gates: Gates, { file, isVideo, viewOnce }: Captured): Promise<boolean> {
  const { app, conversation, draft, list } = gates.visit;
  const { handovers, sending } = app.media;
  if (gates.tooLargeLen(file.size)) return false;
  const photo = isVideo ? undefined : await file.read();
  const preview = admitPicture(photo, "chosen");
  const release = app.pages.keep();
  const asked = gates.captionSheet({ count: 1, media: true, isVideo, preview, viewOnce });
  const caption = await asked.finally(release);
  if (caption === undefined) return false;
  return draft.sendWith(caption, (went) =>
    draft.oneShot.spendOnMedia(async (armed) => {
      const options = { ...armed, caption, perms: "armed" as const };
      list.scrollToBottom();
      const sent = photo
        ? await sending.sendImage(conversation, photo, "image/jpeg", "photo.jpg", options)
        : await handovers.sendCopy(conversation, file, (path, perms) =>
            sending.sendVideo(conversation, path, { ...options, contentType: videoTypeOf(file), perms }),
          );
      went(sent);
      return sent !== undefined;
    }),
  );
}

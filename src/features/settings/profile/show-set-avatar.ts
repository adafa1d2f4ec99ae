/*
 * Carries out what the user picks in the profile picture menu. The menu closes with the name of an
 * action, and the actions table turns that name into the function to run. The three ways to choose
 * a picture share setFrom, which picks, crops, stores and reports in that order, and differ only
 * in source and size. After each wait for the user, the code has to reckon with a cancelled step
 * or with a place that has gone.
 */
import { showAvatarCropper } from "#features/media/cropping/croppers.ts";
import { choosePictureFromData } from "#features/media/cropping/pick-one-photo.ts";
import { openMyAvatar } from "#features/people/pictures/open-avatar.ts";
import { logError } from "#platform/log-error.ts";
import { choosePicture } from "#ui/choose-picture.ts";
import { lazyView } from "#ui/lazy-view.tsx";
import { velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { showVelmuraModal, showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";

/**
 * Loaded when first shown, which keeps the sheets out of the code that opens them. Both names come
 * from one module, which import() loads once.
 */
const PictureSheet = lazyView(() => import("./picture-sheets.tsx"), "PictureSheet");
const SeenBySheet = lazyView(() => import("./picture-sheets.tsx"), "SeenBySheet");

const actions = {
  view: openMyAvatar,
  choose: (here) =>
    setFrom(here, () => choosePicture(here, { longest: 1600, quality: 90, type: "image/jpeg" })),
  // Sharper, for cutting a small part out of a large picture.
  browse: (here) =>
    setFrom(here, () => choosePicture(here, { longest: 4096, quality: 95, type: "image/jpeg" })),
  data: (here) =>
    setFrom(here, () => choosePictureFromData(here, { longest: 4096, quality: 95, type: "image/jpeg" })),
  views: (here) => showVelmuraSheet(here, SeenBySheet, {}, { title: "Seen by" }),
  remove: removePicture,
} satisfies Record<string, (here: Place) => Promise<unknown>>;

/**
 * Taken from the table's keys, so the menu can close only with a name that has an action. A new
 * key here is at once a valid answer there.
 */
export type PictureAction = keyof typeof actions;

/** Lets the user see, change or remove their picture. */
export async function showSetAvatarSheet(here: Place): Promise<void> {
  const chosen = await showVelmuraModal<object, PictureAction>(
    here,
    PictureSheet,
    {},
    {
      menu: true,
      name: "Profile picture",
    },
  );
  // Nothing is chosen when the menu is dismissed. The place may also have gone while the menu was
  // open, and the next sheet would have nowhere to appear.
  if (chosen && !here.gone) await actions[chosen](here);
}

async function setFrom(here: Place, pick: () => Promise<Uint8Array | undefined>): Promise<void> {
  try {
    const picked = await pick();
    // Stops at the first step that yields nothing: no picture picked, the place gone, or no result
    // from the cropper. All three end quietly on the next line, as leaving off is no error.
    const cropped = picked && !here.gone && (await showAvatarCropper(here, picked));
    if (!cropped) return;
    // Awaited before the success notice, so a failed save lands in the catch below with errors
    // from picking and cropping, and the user sees one message, not two.
    await here.app.avatars.setMyAvatar(cropped);
    showVelmuraSnack(here, "Profile picture updated", { kind: "success" });
  } catch (error) {
    logError(here.app.log, "avatar_set_fail", error);
    showVelmuraSnack(here, "Could not set that photo", { kind: "error" });
  }
}

async function removePicture(here: Place): Promise<void> {
  const confirmed = await velmuraConfirm(here, {
    icon: "delete",
    title: "Remove your photo?",
    body: "Your :Handles see your initials instead. You can set a photo again any time.",
    confirmLabel: "Remove",
    danger: true,
  });
  if (!confirmed) return;
  // Runs only after a yes, and the notice waits for it, so the user isn't told of a removal that
  // failed.
  await here.app.avatars.removeMyAvatar();
  showVelmuraSnack(here, "Profile picture removed", { kind: "success" });
}

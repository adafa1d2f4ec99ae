/*
 * Leads the user through one photo for each mood and stores the cards that come of it as a single
 * face set. For each mood `cardOf` opens the camera, looks for the face, lets the user frame it
 * and builds the card; `captureFaceCard` decides whether a missing card ends everything or only
 * skips that mood. Nothing is stored until all moods are through.
 */
import { openCamera } from "#features/media/camera/open-camera.ts";
import { showAvatarCropper } from "#features/media/cropping/croppers.ts";
import { logError } from "#platform/log-error.ts";
import type { Words } from "#ui/language/lang.ts";
import type { Place } from "#ui/over/place.ts";
import { faceMoods, type MmFaceMood, moodTexts } from "../packs/mm-expr.ts";
import { encodeFaceSet, type FaceCard } from "../rig/face-card.ts";
import { buildFaceCard, cropToFace } from "./build-face-card.ts";

const labels: Record<MmFaceMood, string> = {
  neutral: "I am Normal",
  happy: "I am Happy",
  sad: "I am Sad",
  angry: "I am Angry",
  attitude: "I am this",
};

const mostMisses = 3;
const tryAgain = "Could not find your face — face the camera in good light and try again";

type Tell = (words: Words) => void;

/**
 * Takes a photo of the user in each mood, and keeps them as their face set. Whoever leaves at the first one keeps the set that
 * they have; any other mood can be left out. Gives whether a set was kept.
 */
export async function captureFaceCard(here: Place, tell: Tell): Promise<boolean> {
  const { faces, log } = here.app;
  const moods = new Map<MmFaceMood, FaceCard>();
  try {
    for (const mood of faceMoods) {
      const card = await cardOf(here, mood, tell);
      // The two words are outcomes without a card. The neutral one can't be skipped, since it
      // stands in for the moods that are.
      if (card && card !== "left" && card !== "unseen") moods.set(mood, card);
      else if (here.gone || mood === "neutral") return false;
      else if (card === "unseen") tell(["Could not find your face for “{0}” — skipped", [labels[mood]]]);
      else tell(["Skipped “{0}” — I am Normal stands in for it", [labels[mood]]]);
    }
    await faces.cards.setMyFaceCard(encodeFaceSet({ style: faces.cards.faceStyle, moods }));
    return true;
  } catch (error) {
    logError(log, "face_capture", error);
    tell("Could not set up your face");
    return false;
  }
}

async function cardOf(here: Place, mood: MmFaceMood, tell: Tell): Promise<FaceCard | "left" | "unseen"> {
  const step = `${faceMoods.indexOf(mood) + 1} of ${faceMoods.length}`;
  const label = labels[mood];
  // A miss is a photo without a face or a framed square without one. Both count towards the same
  // limit, and both lead back to the camera.
  for (let misses = 0; misses < mostMisses; misses++) {
    if (misses > 0) tell(tryAgain);
    const taken = await openCamera(here, { prompt: `${step} · ${label}\n${moodTexts[mood].prompt}` });
    // A video counts as leaving, just like closing the camera.
    if (!taken || taken.isVideo || here.gone) return "left";
    const face = await cropToFace(here.app, await taken.file.read());
    if (here.gone) return "left";
    if (!face) continue;
    const framed = await showAvatarCropper(here, face, {
      title: here.app.program.lang.tx("Frame “{0}”", [label]),
      badge: `${step} · ${label.toUpperCase()}`,
      hint: "Fill the oval with your face — scroll to zoom, drag to place. What is inside the oval is what your reactions wear.",
      useLabel: "Save",
      cancelLabel: "Discard",
      faceGuide: true,
    });
    if (!framed) return "left";
    const card = await buildFaceCard(here.app, framed);
    if (card) return card;
  }
  // Said here because the caller gives up silently on the neutral mood, while it reports the other
  // moods as skipped itself.
  if (mood === "neutral") tell(tryAgain);
  return "unseen";
}

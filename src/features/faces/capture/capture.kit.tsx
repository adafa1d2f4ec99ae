/*
 * One button that opens the face capture from this place, and shows what the capture tells as a
 * snack for 1.4 seconds.
 */
import { Openers } from "#ui/kit/openers.tsx";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { captureFaceCard } from "./capture-face-card.ts";

export function OwnFace() {
  const here = usePlace();
  const tell = (words: Parameters<typeof showVelmuraSnack>[1]) =>
    showVelmuraSnack(here, words, { duration: 1400 });
  return <Openers of={{ "Set up your face": () => captureFaceCard(here, tell) }} />;
}

/*
 * Ties a `Viewfinder` to the life of a component: one effect makes and disposes of it, the other
 * tells it whether it can be seen.
 */
import { useEffect, useState } from "react";
import { useAppState, useSelected } from "#ui/app-scope.tsx";
import { useInSight } from "#ui/reach.tsx";
import { Viewfinder, type ViewfinderOptions } from "./viewfinder.ts";

/** A camera that stays open while another window has the focus, and closes when nobody can see it. */
export function useViewfinder({
  faceCard = false,
  isPublic = false,
  preset,
}: ViewfinderOptions): Viewfinder | undefined {
  const app = useAppState();
  const { front } = app.program.platform;
  const [finder, setFinder] = useState<Viewfinder>();
  const isVisible = useSelected(front.follow, () => front.visible);
  const isShown = useInSight() && isVisible;
  // Depends on each option by itself, since an options object made anew in each drawing would
  // close the camera and open another.
  useEffect(() => {
    const made = new Viewfinder(app, { faceCard, isPublic, preset });
    setFinder(made);
    return () => made.dispose();
  }, [app, faceCard, isPublic, preset]);
  useEffect(() => {
    if (finder) app.aside("cam_open_fail", finder.setShown(isShown));
  }, [app, finder, isShown]);
  return finder;
}

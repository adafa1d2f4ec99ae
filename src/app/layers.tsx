/*
 * Decides which layers of the window are drawn, from bottom to top as `layerOrder` has them, and
 * which lie out of reach. Drawing and `isCovered` both start from the same filtered list and
 * compare positions in it. The border is the topmost shown layer that isn't small: whatever lies
 * before it is covered.
 */
import type { ComponentType } from "react";
import { useApp } from "../ui/app-scope.tsx";
import { Reach } from "../ui/reach.tsx";
import { AmbientBackground } from "../ui/theme/ambient-background.tsx";
import { useMedia } from "../ui/use-media.ts";
import type { AppState } from "./app-state.ts";
import { FirstScreen } from "./first-screen.tsx";
import { type LayerName, layerOrder } from "./layer-order.ts";
import styles from "./layers.module.css";
import { PageStack } from "./page-stack.tsx";

interface Layer {
  shown: (app: AppState) => boolean;
  View: ComponentType;
  /** A card or a pill: the rest of the window can still be used. */
  small?: boolean;
}

/** A feature adds its row; where it lies is settled already. */
const layers: Partial<Record<LayerName, Layer>> = {
  main: { shown: () => true, View: Main },
};

function Main() {
  const still = useMedia("(prefers-reduced-motion: reduce)");
  return (
    <AmbientBackground still={still} calm={false}>
      <PageStack layer="main" Screen={FirstScreen} />
    </AmbientBackground>
  );
}

export function Layers() {
  const shown = useApp(shownLayers);
  // With nothing that covers, this is -1 and no layer is covered. A small layer above main leaves
  // it at 0, so main stays in reach.
  const covering = shown.findLastIndex(covers);
  return shown.map((name, index) => {
    const { View, small } = layers[name] as Layer;
    const covered = index < covering;
    return small ? (
      <div key={name} className={styles.small} inert={covered}>
        <View />
      </div>
    ) : (
      <Reach key={name} className={styles.layer} covered={covered}>
        <View />
      </Reach>
    );
  });
}

/** Whether something above this layer takes the whole window. */
export function isCovered(app: AppState, layer: LayerName): boolean {
  const shown = shownLayers(app);
  // A layer that isn't shown has the index -1, and so counts as covered while main is shown.
  return shown.indexOf(layer) < shown.findLastIndex(covers);
}

function shownLayers(app: AppState): LayerName[] {
  // Names without a row drop out here, which is what makes the cast in `Layers` hold.
  return layerOrder.filter((name) => layers[name]?.shown(app));
}

function covers(name: LayerName): boolean {
  return !layers[name]?.small;
}

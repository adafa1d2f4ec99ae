import type { ComponentType } from "react";
import { useApp } from "../ui/app-scope.tsx";
import type { AppState } from "./app-state.ts";
import { FirstScreen } from "./first-screen.tsx";
import styles from "./layers.module.css";
import { PageStack } from "./page-stack.tsx";

/**
 * What may lie over the whole window, from the bottom up. This order is what keeps the lock above the chats, so
 * no view draws outside its layer.
 */
const order = [
  "main",
  "call",
  "lock",
  "callAboveLock",
  "phoneLocked",
  "tour",
  "signUpFull",
  "desktopSignUpClosed",
  "regionClosed",
  "update",
  "pinSetUp",
  "securityAlert",
  "held",
  "numberCheck",
  "pinResetWait",
  "lost",
  "launch",
  "duressRecording",
] as const;

interface Layer {
  shown: (app: AppState) => boolean;
  View: ComponentType;
}

const layers: Partial<Record<(typeof order)[number], Layer>> = {
  main: { shown: () => true, View: () => <PageStack First={FirstScreen} /> },
};

export function Layers() {
  return order.map((name) => {
    const layer = layers[name];
    return layer && <OneLayer key={name} {...layer} />;
  });
}

function OneLayer({ shown, View }: Layer) {
  return (
    useApp(shown) && (
      <div className={styles.layer}>
        <View />
      </div>
    )
  );
}

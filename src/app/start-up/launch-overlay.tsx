import { useEffect } from "react";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { LaunchArt } from "#ui/brand/launch-art.tsx";
import styles from "./launch-overlay.module.css";

/** Lies over the window from its first frame on, and goes once there is something to see. */
export function LaunchOverlay() {
  const { launch } = useAppState();
  const phase = useApp((app) => app.launch.phase);
  useEffect(() => launch.begin(), [launch]);
  return (
    <div
      className={styles.picture}
      data-leaving={phase !== "shown"}
      data-testid="launch"
      onPointerDown={() => launch.tap()}
    >
      <div className={styles.beat}>
        <LaunchArt />
      </div>
    </div>
  );
}

/** The same picture for as long as nobody knows what comes after it. */
export function Splash() {
  return (
    <main className={styles.picture}>
      <LaunchArt />
    </main>
  );
}

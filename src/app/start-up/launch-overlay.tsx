import { useEffect } from "react";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { LaunchArt } from "#ui/brand/launch-art.tsx";
import styles from "./launch-overlay.module.css";

/** Lies over the window from its first frame on, and goes once there is something to see. */
export function LaunchOverlay() {
  const { launch } = useAppState();
  const phase = useApp((app) => app.launch.phase);
  useEffect(() => launch.begin(seenFor()), [launch]);
  return (
    <div
      className={`launch ${styles.picture}`}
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

/** The picture of the launch, for as long as nobody knows what comes after it. */
export function Splash() {
  return (
    <main className="launch">
      <LaunchArt />
    </main>
  );
}

let isFirst = true;

/** The page has had the picture since before there was any script. Later ones, as after a change of account, begin anew. */
function seenFor(): number {
  const [first] = isFirst ? performance.getEntriesByName("first-contentful-paint") : [];
  isFirst = false;
  return first ? performance.now() - first.startTime : 0;
}

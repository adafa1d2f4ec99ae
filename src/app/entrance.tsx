/*
 * Decides what the page shows: nothing until `arrive` answers, then the program, or a cover with
 * the reason why there is none. `enter` builds the `Program`, shows it and starts it; once `ended`
 * resolves, it stops the program and puts the cover in its place. From there the user can insist
 * on taking over, or a retry runs by itself, and both go through `enter` again.
 */
import { useCallback, useEffect, useState, useSyncExternalStore } from "react";
import { type Apart, arrive, tryAgain } from "../platform/page/arrival.ts";
import { AppScope } from "../ui/app-scope.tsx";
import { followBrowser } from "./browser-back.tsx";
import styles from "./entrance.module.css";
import { Layers } from "./layers.tsx";
import { Program } from "./program.ts";

declare global {
  interface Window {
    /** Only in a build for tests. */
    velmura?: Program;
  }
}

/** The application, or in its place the reason why this page has none. */
export function Entrance() {
  const [here, setHere] = useState<Program | Apart | Error>();

  const enter = useCallback(async (insists: boolean) => {
    // A failure becomes a value, so that the cover can show its message like any other reason.
    const arrived = await arrive(insists).catch((error: Error) => error);
    if (arrived instanceof Error || typeof arrived === "string") return setHere(arrived);
    const program = new Program(arrived.platform, arrived.build, "");
    if (arrived.build.testing) window.velmura = program;
    setHere(program);
    // Hooked up before `start` is awaited, so that an end during a slow start still stops the
    // program.
    arrived.ended.then((apart) => {
      program.stop();
      setHere(apart);
    });
    await program.start();
  }, []);

  useEffect(() => void enter(false), [enter]);
  // What `tryAgain` returns is the effect's clean-up, which React runs as soon as `here` changes.
  useEffect(() => (here === "alone" ? tryAgain(() => enter(false)) : undefined), [here, enter]);

  if (here === undefined) return null;
  if (here instanceof Program) return <Open program={here} />;
  return <Cover why={here} takeOver={() => enter(true)} />;
}

function Open({ program }: { program: Program }) {
  useEffect(() => followBrowser(program), [program]);
  const app = useSyncExternalStore(
    (draw) => program.listen(draw),
    () => program.app,
  );
  // When `openings` changes, so does the key, and React builds the tree anew: no component state
  // passes from one opening to the next.
  return (
    <AppScope key={program.openings} app={app}>
      <Layers />
    </AppScope>
  );
}

function Cover({ why, takeOver }: { why: Apart | Error; takeOver: () => void }) {
  return (
    <main className={styles.cover}>
      {why instanceof Error && (
        <>
          <h1>Velmura could not start</h1>
          <p>{why.message}</p>
        </>
      )}
      {why === "elsewhere" && (
        <>
          <h1>Velmura is open in another window</h1>
          <p>It can only be used in one window at a time.</p>
          <button type="button" onClick={takeOver}>
            Use it here
          </button>
        </>
      )}
      {why === "alone" && (
        <>
          <h1>Velmura isn't running</h1>
          <p>This window goes on by itself as soon as it is.</p>
        </>
      )}
      {why === "stranger" && (
        <>
          <h1>This window can't come in</h1>
          <p>
            Velmura was started anew, or this address has been used before. Go on in the window that it
            opened.
          </p>
        </>
      )}
    </main>
  );
}

import {
  type ReactNode,
  useCallback,
  useEffect,
  useEffectEvent,
  useRef,
  useState,
  useSyncExternalStore,
} from "react";
import { MoodAvatar } from "#features/faces/mood/mood-avatar.tsx";
import { answerPinAsks } from "#features/security/pin/asking/pin-ask-page.tsx";
import { DuressTouchLayer } from "#features/security/quiet/touch-layer.tsx";
import { publicTheme } from "#features/zidure/front/public-theme.ts";
import type { Insistence } from "#platform/bridge/wire.ts";
import { logError } from "#platform/log-error.ts";
import { type Apart, arrive, tryAgain } from "#platform/page/arrival.ts";
import { AppScope, useApp } from "#ui/app-scope.tsx";
import { MoodView } from "#ui/avatars/mood-view.ts";
import { VelmuraLogo } from "#ui/brand/velmura-logo.tsx";
import { VelmuraButton } from "#ui/elements/buttons/buttons.tsx";
import { Lang } from "#ui/language/lang.ts";
import { LangScope } from "#ui/language/lang-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { appThemes } from "#ui/theme/palettes.ts";
import { AppTheme } from "#ui/theme/themed.tsx";
import type { AppState } from "../app-state.ts";
import { Program } from "../program.ts";
import { followBrowser } from "../window/browser-back.tsx";
import { showsOnlyLock } from "../window/layer-rules.ts";
import { Layers } from "../window/layers.tsx";
import { ignoreStrayClicks } from "../window/second-click.tsx";
import styles from "./entrance.module.css";
import { Splash } from "./launch-overlay.tsx";

declare global {
  interface Window {
    /** Only in a build for tests. */
    velmura?: Program;
  }
}

/** The application, or in its place the reason why this page has none. */
export function Entrance() {
  const [here, setHere] = useState<Program | Apart | Error>();
  // Kept apart from the program, so that the window keeps its language after it has lost its connection.
  const [lang, setLang] = useState(() => new Lang());
  const firstBuild = useRef<string>(undefined);

  const enter = useCallback(async (insists?: Insistence, rested?: Program) => {
    const startedAt = Date.now();
    const arrived = await arrive(insists).catch((error: Error) => error);
    if (arrived instanceof Error || typeof arrived === "string") return setHere(arrived);
    // A host that was built anew meanwhile no longer has the screens that this page has yet to load.
    firstBuild.current ??= arrived.build.builtAt;
    if (arrived.build.builtAt !== firstBuild.current) return location.reload();
    const program = await Program.open(arrived.platform, arrived.build, { startedAt }).catch(
      (error: Error) => error,
    );
    // A window that has rested still takes the account back when another one is just coming in.
    arrived.ended.then((why) => (why === "rested" ? enter("unless-lost", program as Program) : setHere(why)));
    if (program instanceof Error) return setHere(program);
    program.rest = async (task) => {
      const { app } = program;
      if (!arrived.isLeftAlone() || !showsOnlyLock(app) || app.lifecycle.holdsUnkept) return;
      program.isResting = true;
      await arrived.rest(task, program.stop());
    };
    program.noteUse = arrived.noteUse;
    program.noteUnkept = arrived.noteUnkept;
    if (arrived.build.testing) window.velmura = program;
    setLang(program.lang);
    arrived.ended.then(() => program.stop());
    // Logged only: when the connection ends during the start, the page says so anyway.
    const started = program.start().catch((error) => logError(arrived.platform.log, "start", error));
    if (rested) {
      // Until it has a lock of its own, the window goes on showing the one before.
      program.app.launch.skip();
      await program.app.until(() => program.app.start.bootstrapped || program.app.ended.aborted);
      if (program.app.ended.aborted) return;
      rested.giveWayTo(program);
    }
    setHere(program);
    await started;
  }, []);

  useEffect(() => void enter(), [enter]);
  const pagesOpened = useEffectEvent(() => (here instanceof Program ? here.app.pages.opened : 0));
  useEffect(() => ignoreStrayClicks(() => pagesOpened()), []);
  useEffect(() => (here === "alone" ? tryAgain(() => enter()) : undefined), [here, enter]);

  return (
    <LangScope lang={lang}>
      {here instanceof Program && <Open program={here} />}
      {here === undefined && <Splash />}
      {(here instanceof Error || typeof here === "string") && (
        <AppTheme spec={appThemes[0]} mode="system" isGuess>
          <Cover why={here} takeOver={enter} />
        </AppTheme>
      )}
    </LangScope>
  );
}

function Open({ program }: { program: Program }) {
  useEffect(() => followBrowser(program), [program]);
  useEffect(() => program.updates.watch(), [program]);
  const app = useSyncExternalStore(
    (draw) => program.listen(draw),
    () => program.app,
  );
  useEffect(() => answerPinAsks(app), [app]);
  useEffect(() => app.lifecycle.follow(), [app]);
  useEffect(() => hangUpOnClosing(app), [app]);
  useEffect(() => askBeforeClosing(program, app), [program, app]);
  useEffect(() => rememberLook(app), [app]);
  useEffect(() => void app.aside("links_fail", app.deepLinks.initDeepLinks()), [app]);
  return (
    <AppScope key={program.openings} app={app}>
      <MoodView value={MoodAvatar}>
        <Look>
          <Layers />
        </Look>
      </MoodView>
      <DuressTouchLayer />
    </AppScope>
  );
}

/** Before something is lost with the window, the user is asked: by the browser, or in a second window that takes over. */
function askBeforeClosing(program: Program, app: AppState): () => void {
  const ask = (leaving: Event) => app.lifecycle.isNeeded && leaving.preventDefault();
  window.addEventListener("beforeunload", ask);
  const tell = () => program.noteUnkept?.(app.lifecycle.holdsUnkept);
  tell();
  const ends = [app.listen(tell), () => window.removeEventListener("beforeunload", ask)];
  return () => {
    for (const end of ends) end();
  };
}

/** The page is usually gone before its "end" has left, but the other side notices that the connection was closed. */
function hangUpOnClosing(app: AppState): () => void {
  const hangUp = () => void app.hangUp(true);
  window.addEventListener("pagehide", hangUp);
  return () => window.removeEventListener("pagehide", hangUp);
}

/**
 * For the launch picture of the next start, which has no theme yet. That start comes back neither to the public side nor to the quiet
 * session, and by then the system may have gone from light to dark.
 */
function rememberLook({ quiet, settings, start, zidure }: AppState): () => void {
  const remember = () => {
    if (!start.bootstrapped || quiet.decoyActive || zidure.front.echoesFront) return;
    const { colorScheme, cssText } = document.documentElement.style;
    localStorage.setItem("look", cssText);
    const seen = settings.themeMode === "system" ? `(prefers-color-scheme: ${colorScheme})` : "all";
    localStorage.setItem("look-where", seen);
  };
  window.addEventListener("pagehide", remember);
  return () => window.removeEventListener("pagehide", remember);
}

/** Applies the theme that the user has chosen; the public side has its own. */
function Look({ children }: { children: ReactNode }) {
  const look = useApp(({ appearance: { appTheme, chatSkin, surfaceSkin }, settings, start, zidure }) => ({
    ...(zidure.front.echoesFront ? { spec: publicTheme } : { spec: appTheme, chatSkin, surfaceSkin }),
    mode: settings.themeMode,
    isGuess: !start.bootstrapped,
  }));
  return <AppTheme {...look}>{children}</AppTheme>;
}

function Cover({ why, takeOver }: { why: Apart | Error; takeOver: (insists: Insistence) => void }) {
  const isUnkept = why === "elsewhere-unkept";
  return (
    <main className={styles.cover}>
      {why instanceof Error && (
        <>
          <Text as="h1">Velmura could not start</Text>
          <Text as="p" verbatim selectable>
            {why.message}
          </Text>
        </>
      )}
      {(isUnkept || why === "elsewhere") && (
        <>
          <Text as="h1">Velmura is open in another window</Text>
          <Text as="p">It can only be used in one window at a time.</Text>
          {isUnkept && <Text as="p">Something there isn't sent yet. It is lost if you go on here now.</Text>}
          <div className={styles.way}>
            <VelmuraButton
              label="Use it here"
              onPressed={() => takeOver(isUnkept ? "anyway" : "unless-lost")}
            />
          </div>
        </>
      )}
      {why === "alone" && (
        <>
          <VelmuraLogo size={96} />
          <Text as="h1">Velmura isn't running</Text>
          <Text as="p">Start Velmura again on this computer. This window then goes on by itself.</Text>
        </>
      )}
      {why === "stranger" && (
        <>
          <Text as="h1">This window can't come in</Text>
          <Text as="p">
            Velmura was started anew, or this address has been used before. Go on in the window that it
            opened.
          </Text>
        </>
      )}
    </main>
  );
}

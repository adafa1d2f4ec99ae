import { type ComponentType, Fragment, type PropsWithChildren } from "react";
import { type LayerName, layerOrder } from "#core/layer-order.ts";
import { useWordsUnderCall } from "#features/calls/ringing/words-under-call.tsx";
import { DeviceInvites } from "#features/devices/signals/invites.tsx";
import { DueNotice } from "#features/notifications/due-notice.tsx";
import { Spoken } from "#features/notifications/spoken.tsx";
import { LockScreen } from "#features/security/lock/lock-screen.tsx";
import { SwitcherCover } from "#features/security/lock/switcher-cover.tsx";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { showFailure } from "#ui/attempt.ts";
import { lazyView } from "#ui/lazy-view.tsx";
import { FaultBoundary } from "#ui/over/fault-boundary.tsx";
import { PageStack } from "#ui/over/page-stack.tsx";
import { Place } from "#ui/over/place.ts";
import { PlaceScope } from "#ui/over/place-scope.tsx";
import { Reach } from "#ui/reach.tsx";
import { AmbientBackground } from "#ui/theme/ambient-background.tsx";
import { useMedia } from "#ui/use-media.ts";
import type { AppState } from "../app-state.ts";
import { FirstScreen } from "../start-up/first-screen.tsx";
import { LaunchOverlay, Splash } from "../start-up/launch-overlay.tsx";
import { layersOf } from "./layer-rules.ts";
import styles from "./layers.module.css";

const gates = () => import("#features/security/gates/service-gates.tsx");
const callHost = () => import("#features/calls/screen/call-host.tsx");
const lockedScreens = () => import("#features/calls/ringing/locked-screens.tsx");

const CallHost = lazyView(callHost, "CallHost");
const DockedCall = lazyView(callHost, "DockedCall");
const RingingGroupCall = lazyView(
  () => import("#features/calls/group/screen/ringing-group-call.tsx"),
  "RingingGroupCall",
);

/** A feature adds its screen here. `layer-rules.ts` says when it is shown, and `layer-order.ts` where. */
const screens: Record<LayerName, ComponentType> = {
  main: FirstScreen,
  // In the first script too: it has to be there with the next frame, since a window that is minimised gets no more.
  switcherCover: SwitcherCover,
  call: CallHost,
  // Nothing but its pages.
  callNote: () => null,
  callAboveNote: CallHost,
  // In the first script, since a locked start begins with it.
  lock: LockScreen,
  callAboveLock: lazyView(lockedScreens, "LockedRingCard"),
  phoneLocked: lazyView(lockedScreens, "LockedPhoneCover"),
  tour: lazyView(() => import("#features/home/tour-overlay.tsx"), "TourOverlay"),
  signUpFull: lazyView(gates, "BetaFullScreen"),
  desktopSignUpClosed: lazyView(gates, "DesktopSignupClosedScreen"),
  regionClosed: lazyView(gates, "RegionClosedScreen"),
  update: lazyView(() => import("#features/updates/update-screen.tsx"), "UpdateScreen"),
  pinSetUp: lazyView(() => import("#features/security/pin/account/pin-setup-gate.tsx"), "PinSetupGate"),
  securityAlert: lazyView(
    () => import("#features/security/alerts/security-alert-card.tsx"),
    "SecurityAlertCard",
  ),
  numberCheck: lazyView(
    () => import("#features/people/discovery/screens/number-verify-screen.tsx"),
    "NumberVerifyCover",
  ),
  held: lazyView(() => import("#features/security/alerts/held-cover.tsx"), "HeldCover"),
  pinResetWait: lazyView(
    () => import("#features/security/pin/account/pin-reset-cover.tsx"),
    "PinResetWaitCover",
  ),
  fingerPrompt: lazyView(() => import("#features/security/lock/finger-prompt.tsx"), "FingerPrompt"),
  lost: lazyView(() => import("#features/security/lost/lost-cover.tsx"), "LostCover"),
  launch: LaunchOverlay,
  duressRecording: lazyView(
    () => import("#features/security/quiet/recording-pill.tsx"),
    "DuressRecordingPill",
  ),
};

/** Layers that leave what lies below usable: cards, pills and the launch picture. */
const small: ReadonlySet<LayerName> = new Set([
  "switcherCover",
  "callAboveLock",
  "securityAlert",
  "launch",
  "duressRecording",
]);

export function Layers() {
  // Of an account that is being left, nothing is shown until the next one is there. The quiet switch must not look like a start.
  const between = useApp(
    ({ ended, program, quiet }) =>
      ended.aborted && !quiet.switching && !program.isResting && program.lostRun.lostPhase === "none",
  );
  if (between) return <Splash />;
  return (
    <>
      <ShownLayers />
      <Spoken />
    </>
  );
}

/**
 * Each layer has a place that stays, as what is in a `Reach` has: once the lock had closed the chats, a screen reader would else take what
 * is typed into it for commands. The browser tells readers of an empty place only if it has an id.
 */
function ShownLayers() {
  const shown = useApp(layersOf);
  const covering = useApp(topCover);
  useWordsUnderCall();
  return layerOrder.map((name) => (
    <div key={name} id={`layer-${name}`}>
      {shown.includes(name) && <Layer name={name} covering={covering} />}
    </div>
  ));
}

function Layer({ name, covering }: { name: LayerName; covering: LayerName }) {
  const app = useAppState();
  const Screen = screens[name];
  const covered = isBelow(name, covering);
  if (small.has(name)) {
    return (
      <div className={styles.small} inert={covered}>
        <FaultBoundary onFault={(error) => showFailure(new Place(app), "react", error)}>
          {/* It has no pages of its own, so what it opens goes into the layer that can be used. */}
          <PlaceScope layer={covering}>
            <Screen />
          </PlaceScope>
        </FaultBoundary>
      </div>
    );
  }
  const Frame = frames[name] ?? Fragment;
  return (
    <Reach className={styles.layer} data-layer={name} covered={covered}>
      <Frame>
        <PageStack layer={name} Screen={Screen} />
      </Frame>
    </Reach>
  );
}

/** What stands around the pages of a layer. */
const frames: Partial<Record<LayerName, ComponentType<PropsWithChildren>>> = {
  main: MainFrame,
  callNote: NoteFrame,
};

function MainFrame({ children }: PropsWithChildren) {
  const still = useMedia("(prefers-reduced-motion: reduce)");
  const { calm, spares } = useApp(({ calls, power, settings }) => ({
    calm: settings.calmMode,
    spares: power.lowPowerEffective || calls.screen.isOnScreen,
  }));
  return (
    <AmbientBackground still={still || calm || spares} calm={calm}>
      <BelowBar>
        <DueNotice />
        <div className={styles.pages}>{children}</div>
        <DeviceInvites />
      </BelowBar>
    </AmbientBackground>
  );
}

/** Once its call is over, a group's call can be answered beside the note, as it can beside the chats. */
function NoteFrame({ children }: PropsWithChildren) {
  return (
    <BelowBar>
      <div className={styles.pages}>{children}</div>
    </BelowBar>
  );
}

function BelowBar({ children }: PropsWithChildren) {
  const Bar = useApp(({ calls }) => barOf(calls));
  return (
    <div className={styles.belowBar}>
      {Bar && (
        <div className={styles.dock}>
          <Bar />
        </div>
      )}
      {children}
    </div>
  );
}

/** Stands above the pages while a call goes on behind them, or a group's call rings. */
function barOf({ groupRing, isDocked }: AppState["calls"]): ComponentType | undefined {
  return isDocked ? DockedCall : groupRing.ringing && RingingGroupCall;
}

/** Whether something above this layer takes the whole window. */
export function isLayerCovered(app: AppState, layer: LayerName): boolean {
  return isBelow(layer, topCover(app));
}

/**
 * The topmost layer that blocks those below. The launch picture blocks only until the account is loaded, and a call until it has
 * ended: somebody who writes at once would otherwise lose what they type while the window still says so.
 */
function topCover(app: AppState): LayerName {
  if (!app.start.bootstrapped || app.quiet.switching) return "launch";
  const callIsOver = app.calls.engine.phase === "ended";
  return layersOf(app).findLast((name) => !small.has(name) && !(name === "call" && callIsOver)) ?? "main";
}

function isBelow(layer: LayerName, other: LayerName): boolean {
  return layerOrder.indexOf(layer) < layerOrder.indexOf(other);
}

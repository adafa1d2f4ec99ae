import { type LayerName, layerOrder } from "#core/layer-order.ts";
import type { AppState } from "../app-state.ts";

/** When each layer is shown. */
const rules: Partial<Record<LayerName, (app: AppState) => boolean>> = {
  // Nothing of the chats is drawn behind the lock, and what was open above them is closed. Before a restart, what is being written is
  // kept as behind the lock.
  main: (app) => !isLockShown(app) && !app.program.updates.attempt.isInstalling,
  // A group's call has its screen among the pages, and is still followed while the user does something else.
  switcherCover: (app) =>
    app.settings.switcherPrivacy && !isLockShown(app) && !app.calls.groupSurface.isOnScreen,
  call: (app) => app.calls.screen.isOnScreen && !isLockShown(app),
  callNote: hasCallNote,
  // Whoever calls while the note of an earlier call is still being written can be answered.
  callAboveNote: (app) => hasCallNote(app) && app.calls.engine.phase === "incoming",
  lock: isLockShown,
  // The lock has dropped the keys, and no call comes through before a changed PIN is typed: all that it can do there is ring.
  callAboveLock: (app) =>
    app.calls.ring.wakeCid !== undefined && (isLockShown(app) || app.accountPin.isRefused),
  phoneLocked: ({ calls }) => calls.keyguard.phoneLocked && calls.engine.phase === "idle",
  tour: (app) => isTourDue(app) && !isLockShown(app) && mayInterrupt(app),
  signUpFull: ({ accounts }) => accounts.betaFullCap !== undefined,
  desktopSignUpClosed: ({ onboarding }) => onboarding.desktopSignupClosed,
  regionClosed: ({ onboarding }) => onboarding.regionUnavailable,
  // An update ends in a restart, with which everything would go that is still being sent.
  update: (app) =>
    (app.connection.upgradeRequired || app.program.updates.isDue) &&
    mayInterrupt(app) &&
    !app.lifecycle.isSending,
  pinSetUp: (app) =>
    isAccountShown(app) && !isLockShown(app) && mayInterrupt(app) && needsPin(app) && !isSignedOut(app),
  securityAlert: (app) => isAccountShown(app) && isInView(app) && app.securityAlerts.hasCard,
  held: (app) => isAccountShown(app) && isHeld(app),
  numberCheck: (app) =>
    isAccountShown(app) && !isLockShown(app) && mayInterrupt(app) && app.discovery.verify.verifyHeld,
  // The new PIN opens the lock too, so it is only chosen by somebody who is past that.
  pinResetWait: (app) => isAccountShown(app) && !isLockShown(app) && app.accountPin.waitsForReset,
  fingerPrompt: ({ biometrics }) => biometrics.prompt !== undefined,
  launch: ({ launch }) => launch.phase !== "gone",
  duressRecording: ({ quiet }) => quiet.duressRecording,
};

/** What lies over the window now, from the bottom up. */
export function layersOf(app: AppState): LayerName[] {
  // Nothing is drawn under the cover of a device that was reported lost.
  if (app.program.lostRun.lostPhase !== "none") return ["lost"];
  if (app.quiet.switching) return isLockShown(app) ? ["lock"] : [];
  return layerOrder.filter((name) => rules[name]?.(app));
}

/** A note that is written during a call stays until its writer is done with it, also when the other side hangs up. */
function hasCallNote(app: AppState): boolean {
  return app.pages.stack.some(({ layer }) => layer === "callNote") && !isLockShown(app);
}

/** Nothing rings, asks or warns there either. */
export function showsOnlyLock(app: AppState): boolean {
  return !app.quiet.switching && layersOf(app).join() === "lock";
}

/** Not while the keys can't be read: no PIN could be checked, and the screen shown then reveals nothing. */
function isLockShown({ appLock, onboarding, start }: AppState): boolean {
  const isClosed = appLock.appLockEnabled && appLock.locked;
  return start.bootstrapped && onboarding.onboarded && isClosed && !start.keysOutOfReach;
}

/** Whether neither Velmura nor the computer is locked. */
function isInView(app: AppState): boolean {
  return !isLockShown(app) && !app.calls.keyguard.phoneLocked;
}

/** What takes the whole window waits for the end of a call, and for the computer to be unlocked. */
function mayInterrupt({ calls, lifecycle }: AppState): boolean {
  return !lifecycle.hasCall && !calls.keyguard.phoneLocked;
}

/** Whether the account's own layers may show. Whoever looks at the quiet session isn't told how the real account is. */
function isAccountShown({ onboarding, quiet, start }: AppState): boolean {
  return start.bootstrapped && onboarding.onboarded && !quiet.decoyActive;
}

/** Somebody who came back is first asked for a backup. */
function isTourDue({ backups, connection, onboarding, start }: AppState): boolean {
  const isHome = start.bootstrapped && onboarding.onboarded && !backups.offer.restoreOfferDue;
  return isHome && !onboarding.tourSeen && !connection.upgradeRequired;
}

function needsPin({ accountPin, onboarding }: AppState): boolean {
  return onboarding.tourSeen && accountPin.isAsked;
}

/** The relay accepts no PIN from a signed-out device, and a PIN gate would cover the prompt to sign in again. */
function isSignedOut({ accountPin }: AppState): boolean {
  return accountPin.asking || accountPin.isSignedOut || accountPin.waitsForReset;
}

/** The relay no longer admits this device, or not yet. */
function isHeld({ devices, connection }: AppState): boolean {
  return connection.eraseAt !== undefined || devices.deviceBlocked || devices.approvalRequest !== undefined;
}

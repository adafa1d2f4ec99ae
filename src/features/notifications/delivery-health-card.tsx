/*
 * Shows in settings whether notifications, background running and calls can reach the user, one
 * switch row for each. The rows read one shared snapshot, which is checked when the card appears
 * and replaced when a fact changes. A tap doesn't move a switch by itself: it starts an action,
 * and the row follows once a new snapshot arrives. A fact that isn't known yet is undefined, which
 * is kept apart from false throughout.
 */
import { useEffect } from "react";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import type { IconName } from "#ui/elements/icons/icon.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { IconOrb } from "#ui/settings/icon-orb.tsx";
import { PanelRow } from "#ui/settings/panel-row.tsx";
import { VelmuraSwitchTile } from "#ui/settings/switch-tile.tsx";
import { useAction } from "#ui/use-action.ts";
import { backgroundOk, type DeliverySnapshot, mayRun } from "./delivery-snapshot.ts";
import { openRingFix, turnOnNotifications } from "./turn-on-notifications.ts";

/** What decides whether the user hears of a message, with a tap that mends each. */
export function DeliveryHealthCard() {
  const { notices, program } = useAppState();
  const word = useLang().tx(program.platform.device.word);
  const snapshot = useApp((app) => app.notices.health.snapshot);
  // The void matters: React takes what an effect returns for its cleanup, and a promise isn't one.
  useEffect(() => void notices.health.refreshDeliveryHealth(), [notices]);
  return (
    <>
      <PanelRow
        icon="healthAndSafety"
        title="Delivery health"
        subtitle={`What decides whether messages and calls reach this ${word} while Velmura is closed. Checked again every time you come back.`}
      />
      <NotificationsRow snapshot={snapshot} word={word} />
      <BackgroundRow snapshot={snapshot} word={word} />
      <CallsRow snapshot={snapshot} />
    </>
  );
}

interface RowProps {
  snapshot: DeliverySnapshot;
  /** What this machine is called. */
  word: string;
}

function NotificationsRow({ snapshot, word }: RowProps) {
  const here = usePlace();
  // Undefined until the first check. The icon turns to its "off" form only on a definite false, so
  // nothing alarms while checking.
  const state = snapshot.notificationsEnabled;
  const tap = useAction(() => turnOnNotifications(here));
  return (
    <HealthRow
      icon={state === false ? "notificationsOff" : "notificationsActive"}
      title="Notifications"
      text={notificationsText(snapshot, word)}
      state={state}
      onTap={tap.run}
    />
  );
}

function notificationsText(snapshot: DeliverySnapshot, word: string): string {
  const { notificationsEnabled, notificationsRefused } = snapshot;
  // Has to come before the truth test below, which would report an unknown state as off.
  if (notificationsEnabled === undefined) return "Checking…";
  // While the background state is still unknown, backgroundOk gives undefined and the text
  // promises only the narrower case, with the window open.
  if (notificationsEnabled)
    return backgroundOk(snapshot)
      ? "On. Messages and calls can show up while Velmura is closed."
      : "On. Messages and calls can show up while Velmura is open, also behind other windows.";
  // Once refused, the browser won't ask again, so the text leads to the site settings instead of
  // promising that a tap is enough.
  return notificationsRefused
    ? "Nothing pops up, so new messages wait until you open Velmura. In the browser’s site settings for this window, turn on notifications."
    : `Off for Velmura on this ${word}. Nothing pops up; new messages wait until you open Velmura. Tap to turn them on.`;
}

function BackgroundRow({ snapshot, word }: RowProps) {
  const here = usePlace();
  const { health } = here.app.notices;
  const { wake } = snapshot;
  const state = backgroundOk(snapshot);
  // Whether a tap withdraws the permission or asks for it. Where notices can be shown, allowed
  // with a login other than "enabled" gives false, so the tap asks again. Where they can't,
  // allowed alone gives true: the switch is off, yet the user can still let the program end with
  // its window.
  const endsIt = wake && (wake.canNotify ? mayRun(wake) : wake.allowed);
  const tap = useAction(async () => {
    // Withdrawing needs no question; only running unseen does.
    if (endsIt) return health.allowBackground(false);
    // The wording hangs on whether login is reported at all, not on its value: without it, the
    // text must not promise a start at login.
    const agreed = await velmuraConfirm(here, {
      icon: "batteryChargingFull",
      title: "Keep Velmura running without its window?",
      body: wake?.login
        ? `After you close the window, Velmura goes on, and tells you when a message is waiting. It also starts when you log in to this ${word}, without a window.`
        : `After you close the window, Velmura goes on until this ${word} shuts down or you end it, and tells you when a message is waiting. It doesn’t start by itself when you log in.`,
      confirmLabel: "Allow",
    });
    if (agreed) await health.allowBackground(true);
  });
  // When notices can't be shown and nothing is allowed, a tap could neither end nor gain anything,
  // so the row gets none.
  return (
    <HealthRow
      icon={state === false ? "batteryAlert" : "batteryChargingFull"}
      title="Background delivery"
      text={backgroundText(snapshot, word)}
      state={state}
      onTap={endsIt || wake?.canNotify ? tap.run : undefined}
    />
  );
}

function backgroundText({ wake }: DeliverySnapshot, word: string): string {
  if (!wake) return `Checking this ${word}’s background rules…`;
  // Comes before mayRun, since permission to run is of no use where no notice can be shown. The
  // hint about tapping appears just when endsIt is true above, so change both together.
  if (!wake.canNotify) {
    const none = `This ${word} has no notification service that Velmura can use without its window, so messages only arrive once you open the app.`;
    return wake.allowed ? `${none} Tap to let Velmura end with its window.` : none;
  }
  // With canNotify true, mayRun equals backgroundOk, so this text agrees with the switch.
  return mayRun(wake)
    ? "Allowed. Messages and calls can wake Velmura while it is closed."
    : `This ${word} may stop Velmura in the background, so messages and calls only arrive once you open the app. Tap to allow background delivery.`;
}

/** Only where the computer tells whether the user wants quiet. Without notifications, the first row has said it all. */
function CallsRow({ snapshot }: Pick<RowProps, "snapshot">) {
  const here = usePlace();
  // The hooks stay above the early return, as React needs the same ones in each render.
  const tap = useAction(() => openRingFix(here, "dnd"));
  const { doNotDisturb, notificationsEnabled } = snapshot;
  if (!doNotDisturb || !notificationsEnabled) return null;
  const { hasSettings, on } = doNotDisturb;
  // Shown only while quiet is on. It offers a tap under the same condition that gives the row its
  // onTap.
  const blocked = hasSettings
    ? "Do Not Disturb is stopping calls from ringing. Tap to let calls through."
    : "Do Not Disturb is stopping calls from ringing.";
  return (
    <HealthRow
      icon="ringVolume"
      title="Calls on screen"
      text={on ? blocked : "On. A call can pop up on screen and ring."}
      state={!on}
      onTap={on && hasSettings ? tap.run : undefined}
    />
  );
}

interface HealthRowProps {
  icon: IconName;
  title: string;
  text: string;
  /**
   * Undefined means not known yet: the switch shows off, can't be moved, and its icon isn't marked
   * as danger.
   */
  state: boolean | undefined;
  onTap: (() => void) | undefined;
}

/**
 * The value the switch would change to is ignored, since each row's action decides by the snapshot
 * what a tap does.
 */
function HealthRow({ icon, title, text, state, onTap }: HealthRowProps) {
  return (
    <VelmuraSwitchTile
      secondary={<IconOrb name={icon} size={42} danger={state === false} />}
      contentPadding={0}
      title={title}
      subtitle={text}
      value={state === true}
      onChanged={state === undefined || !onTap ? undefined : () => onTap()}
    />
  );
}

/*
 * Turns a security notice into the buttons of its card. `alertButtons` puts the one that dismisses
 * the notice first, and `answersTo` adds what fits the notice's kind and details, such as denying
 * a device or cancelling a reset. Which buttons appear is settled when the list is built, from the
 * state of that moment; the flows start only when a button's `run` is called with the place it was
 * pressed in.
 */
import type { AppState } from "#core/hall.ts";
import { asText } from "#core/json.ts";
import { openDevices } from "#features/devices/screen/open-devices.ts";
import { runApproveDeviceFlow, runDenyDeviceFlow } from "#features/devices/screen/show-device-flows.tsx";
import { quotedName, shownName } from "#records/shown-name.ts";
import type { VelmuraButtonKind } from "#ui/elements/buttons/buttons.tsx";
import { velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import { tellOutcome } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { runCancelLostFlow } from "../lost/cancel-lost-flow.ts";
import { openRotateWords } from "../new-words/open-rotate-words.ts";
import { runRotationVetoFlow } from "../new-words/veto-flow.ts";
import { runNotMeFlow } from "./not-me-flow.ts";
import type { NumberedNotice } from "./security-alerts.ts";

export interface AlertButton {
  label: string;
  kind: VelmuraButtonKind;
  /**
   * May give a promise, as the reset's button does, or nothing, as `findDevice` does.
   */
  run: (here: Place) => unknown;
}

/** The kinds for which "It was me" would be no answer. */
const dismissLabels = new Map([
  ["device_requested", "Later"],
  ["device_blocked", "OK"],
  ["pin_changed", "OK"],
  ["pin_locked", "OK"],
  ["old_backups_back", "OK"],
  ["rotation_contested", "OK"],
  ["rotation_voided", "OK"],
]);

/** What the card offers for a notice, the way to put it aside first. */
export function alertButtons(app: AppState, notice: NumberedNotice): AlertButton[] {
  // A kind missing from the map gets "It was me", so a new kind for which that makes no sense has
  // to be added there.
  const label = dismissLabels.get(notice.kind) ?? "It was me";
  const run = () => app.securityAlerts.dismissSecurityAlert(notice);
  return [{ label, kind: "secondary", run }, ...answersTo(app, notice)];
}

function answersTo({ accountPin, devices, securityAlerts }: AppState, notice: NumberedNotice): AlertButton[] {
  const { kind, detail } = notice;
  const danger = (label: string, run: AlertButton["run"]): AlertButton => ({ label, kind: "danger", run });
  // Puts the notice aside before the list of devices opens, and doesn't wait for that list.
  const findDevice = danger("Not me", (here) => {
    securityAlerts.dismissSecurityAlert(notice);
    void openDevices(here);
  });
  const newWords = danger("Choose new words", (here) => {
    securityAlerts.dismissSecurityAlert(notice);
    void openRotateWords(here);
  });
  switch (kind) {
    case "device_requested": {
      const request = asText(detail.request);
      const label = quotedName(asText(detail.label)) ?? "the new device";
      // Without the request's id there is nothing to deny or approve, and only "Later" remains.
      if (request === undefined) return [];
      return [
        danger("Deny", (here) => runDenyDeviceFlow(here, request, label)),
        { label: "Approve", kind: "primary", run: (here) => runApproveDeviceFlow(here, request, label) },
      ];
    }
    case "device_added":
    case "device_replaced": {
      const device = asText(detail.device_id);
      if (device === undefined) return [];
      // The name in the device list wins over the one the notice carries. `||` and not `??`, so
      // that an empty name also becomes "that device".
      const label = devices.listedName(device) ?? (shownName(asText(detail.label)) || "that device");
      // Blocking takes the PIN. Without one, the device can only be removed from the list.
      return [
        accountPin.accountPinSet ? danger("Not me", (here) => runNotMeFlow(here, device, label)) : findDevice,
      ];
    }
    case "rotation_requested":
      return [danger("Not me", runRotationVetoFlow)];
    case "pin_reset_started":
      return [
        danger("Cancel the reset", async (here) => {
          // New words are offered only once the reset is really cancelled; otherwise the user is
          // told the problem and stays where they are.
          const problem = await securityAlerts.cancelPinReset();
          if (problem) tellOutcome(here, problem);
          else if (await wantsNewWords(here)) await openRotateWords(here);
        }),
      ];
    case "pin_wrong":
      // Somebody who guesses on a device of the account needs no words for it.
      return detail.device_id === undefined ? [newWords] : [];
    case "lost_reported":
      return [danger("Cancel the report", (here) => runCancelLostFlow(here))];
    case "pin_reset_done": {
      // Tells the outcome whether or not the cancelling worked.
      const keepClosed = async (here: Place) => tellOutcome(here, await securityAlerts.cancelOldBackups());
      // With no `oldBackupsAt` there is no opening to call off, so the user is led to the devices
      // instead.
      return [
        accountPin.oldBackupsAt === undefined ? findDevice : danger("Keep old backups closed", keepClosed),
      ];
    }
    case "pin_recovered":
      return [findDevice];
    // Kinds such as "device_blocked" or "pin_changed" end here and have just the button that
    // dismisses them.
    default:
      return [];
  }
}

/** Whoever has begun a reset can begin the next one at once, and needs only one that the user misses. */
function wantsNewWords(here: Place): Promise<boolean> {
  return velmuraConfirm(here, {
    icon: "key",
    title: "Somebody has your 12 words",
    body: "The reset is cancelled, but only somebody with your words can start one, and they can try again until you miss it. Choose new ones.",
    confirmLabel: "Choose new words",
    cancelLabel: "Later",
  });
}

/*
 * Leads the user through each change to the account's devices: answering a request, switching
 * approval, linking, moving and removing. Each flow asks first, stops if the user backs out, and
 * only then calls the app. Linking and moving share scanNewDevice, which needs the 12 words before
 * it opens the scanner. In the results of app.devices, undefined means that it worked and a text
 * says what went wrong.
 */
import { runNotMeFlow } from "#features/security/alerts/not-me-flow.ts";
import { showPinSheet } from "#features/security/pin/asking/pin-sheet.tsx";
import { ensureWords, openTypeWords } from "#features/security/words/open-type-words.ts";
import { wordsNote } from "#features/security/words/words-note.tsx";
import type { OwnDevice } from "#net/api/device-calls.ts";
import { lazyView } from "#ui/lazy-view.tsx";
import { velmuraConfirm, velmuraDialog } from "#ui/over/dialogs/dialogs.tsx";
import { showVelmuraSnack, tellOutcome } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { showChoices } from "#ui/over/sheets/choice-sheet.tsx";
import { openSettingsPage } from "#ui/over/sheets/sheets.tsx";
import { Text, worded } from "#ui/text/text.tsx";
import { openMove } from "../move/open-move.ts";

export async function runApproveDeviceFlow(here: Place, request: string, label: string): Promise<void> {
  const sure = await velmuraConfirm(here, {
    icon: "howToReg",
    title: ["Let {0} join?", label],
    body: "It joins your account and receives your messages and calls from now on. Approve it only if you are setting it up yourself, or you know who is.",
    confirmLabel: "Approve",
  });
  // Whoever declines leaves the request unanswered, which is not the same as denying it.
  if (!sure) return;
  const problem = await here.app.devices.answerDeviceRequest(request, true);
  tellOutcome(here, problem, ["{0} joined your account.", label]);
}

export async function runDenyDeviceFlow(here: Place, request: string, label: string): Promise<void> {
  const sure = await velmuraConfirm(here, {
    icon: "block",
    title: ["Deny {0}?", label],
    body: "It is blocked from your account for 30 days. If you did not try to add it, someone may hold your 12 words: keep your Velmura PIN to yourself.",
    confirmLabel: "Deny",
    danger: true,
  });
  if (!sure) return;
  const problem = await here.app.devices.answerDeviceRequest(request, false);
  tellOutcome(here, problem, ["{0} was turned away.", label]);
}

/**
 * Turning approval off takes the PIN if one is set; turning it on never does.
 */
export async function runDeviceApprovalSwitch(here: Place, on: boolean): Promise<void> {
  const { accountPin, devices } = here.app;
  const done = on ? "New devices now need your approval." : "New devices join without approval.";
  // With on false and a PIN set, this is passed over and the sheet below takes over. In the other
  // cases the call goes out at once, and its problem, if any, is told here.
  if (on || !accountPin.accountPinSet) return tellOutcome(here, await devices.setDeviceApproval(on), done);
  const switched = await showPinSheet(here, "Your Velmura PIN", {
    message: "To let new devices join without approval, type your Velmura PIN.",
    acts: true,
    // The sheet gets the outcome of the call, so a wrong PIN can be dealt with there while it is
    // still open.
    onSubmit: (pin) => devices.setDeviceApproval(false, { pin }),
  });
  // Nothing is said if the user closed the sheet, since approval is still on.
  if (switched) tellOutcome(here, undefined, done);
}

const remove = {
  value: "remove",
  icon: "deleteOutline",
  label: "Remove this device",
  subtitle: "It leaves the account and stops receiving.",
} as const;

/**
 * Ends with the choice of a new PIN, so showDeviceActions offers it only where a PIN is set.
 */
const notMe = {
  value: "notme",
  icon: "gppMaybe",
  label: "Not me: erase and block it",
  subtitle: "It erases itself, is blocked for 30 days, every device is signed out and you choose a new PIN.",
  danger: true,
} as const;

const LinkScanScreen = lazyView(() => import("../link/link-scan-screen.tsx"), "LinkScanScreen");

/** Scans the code of a new device. True when it was let in; otherwise the user knows why not. */
async function scanNewDevice(here: Place, forMove: boolean): Promise<boolean> {
  // Comes first, so that nobody scans a code only to learn afterwards that the words are missing
  // here.
  if (!(await ensureWords(here))) return false;
  // There are three results: undefined if the page was left without one, an empty text if the
  // device was let in, and any other text is the problem to show.
  const problem = await openSettingsPage<{ forMove: boolean }, string>(here, LinkScanScreen, { forMove });
  // This has to compare with undefined. A plain test for falsy values would take the empty text,
  // which means success, for a page that was left.
  if (problem === undefined || here.gone) return false;
  if (problem) showVelmuraSnack(here, problem, { kind: "error" });
  else await here.app.devices.refreshDevices();
  // The place is looked at again, as it may have closed during the refresh. Then even a device
  // that was let in gives false, and the caller opens nothing more.
  return problem === "" && !here.gone;
}

export async function runLinkFlow(here: Place): Promise<void> {
  if (!(await scanNewDevice(here, false))) return;
  tellOutcome(here, undefined, "Sent securely — your other device is joining this identity now.");
}

/** Goes on with a move that has begun. */
export async function runMoveFlow(here: Place): Promise<void> {
  // Read when the flow starts, so that a move under way is taken up again without a new scan.
  const { current, isCutOff, missing } = here.app.linking.move;
  // A move to this device comes first, or the next device would lack what hasn't come here.
  const isUnderWay = current && !isCutOff && (current.isOld || missing.length > 0);
  // On the old device of a move that isn't cut off, this opens the move at once. On the new one it
  // does so only while something is missing: with 2 missing it opens, with 0 it scans for the next
  // device. A move that was cut off needs a scan as well.
  if (isUnderWay || (await scanNewDevice(here, true))) await openMove(here);
}

export async function showDeviceActions(here: Place, device: OwnDevice, label: string): Promise<void> {
  const choices = here.app.accountPin.accountPinSet ? [remove, notMe] : [remove];
  const choice = await showChoices<"remove" | "notme">(here, { title: label, verbatim: true, choices });
  // The place may have closed while the choices were open, and both actions need it. Closing the
  // choices matches neither of the lines below.
  if (here.gone) return;
  if (choice === "remove") await confirmRevoke(here, device, label);
  if (choice === "notme") await runNotMeFlow(here, device.device_id, label);
}

/**
 * Calls itself again after the user has typed the words, so that the question is asked anew with a
 * fresh note.
 */
async function confirmRevoke(here: Place, device: OwnDevice, label: string): Promise<void> {
  const { device_id, role } = device;
  // Any role but "linked" gets the text about the recovery phrase, so an unknown role gets the
  // graver warning.
  const body =
    role === "linked"
      ? `"{0}" leaves your identity's registry and stops receiving your messages. It was linked with keys of its own and never held your 12 words: once removed, it can no longer sign in, receive or send as you. But until you move to new recovery words, it could still write in your name to friends who haven't answered you yet.`
      : `"{0}" leaves your identity's registry and stops receiving your messages. It still holds your recovery phrase, which cannot be taken back: if it is lost or in someone else's hands, start a new identity. Until you move to new recovery words, it could still write in your name to friends who haven't answered you yet.`;
  // Decides two things in the dialog: whether the note is shown, and whether there is a button to
  // type the words.
  const note = await wordsNote(here, device_id);
  const answer = await velmuraDialog<"cancel" | "type" | "revoke">(here, {
    icon: "deleteOutline",
    title: "Revoke this device?",
    body: (
      <>
        <Text as="p" {...worded([body, label])} />
        <Text as="p">
          Its chats stay on it. If some are missing here, get them first, under Settings → Back-Up & Storage.
        </Text>
        {here.app.zidure.profile.myVoice && (
          <Text as="p">
            It also keeps the key of your @handle, and could go on posting with it, or take it away from you.
            If you do not trust whoever has that device, move to new recovery words right after this.
          </Text>
        )}
        {note}
      </>
    ),
    actions: [
      { label: "Cancel", answer: "cancel" },
      { label: "Revoke", answer: "revoke", kind: "danger" },
      ...(note ? [{ label: "Type them here", answer: "type", kind: "primary" } as const] : []),
    ],
    danger: true,
  });
  // If the typing is given up, the answer is still "type", so the next line ends the flow and
  // nothing is revoked.
  if (answer === "type" && (await openTypeWords(here))) return confirmRevoke(here, device, label);
  // Only an explicit "revoke" goes on. Cancelling and closing the dialog both end here.
  if (answer !== "revoke") return;
  // Success gets no message of its own; only a problem is told.
  const problem = await here.app.devices.revokeDevice(device_id);
  // The text says from where else the device can be removed, which takes longer to read than most.
  if (problem !== undefined) showVelmuraSnack(here, problem, { kind: "error", duration: 10_000 });
}

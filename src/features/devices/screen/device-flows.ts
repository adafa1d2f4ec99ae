/*
 * Asks the user before a change to the account's devices and then has app.devices carry it out.
 * Approving, denying and revoking go through a confirmation, and turning approval off goes through
 * the PIN sheet if a PIN is set. The calls give back a problem or undefined, and tellOutcome gets
 * that together with the words for success.
 */
import { showChoices } from "#features/chat/menu/choice-sheet.tsx";
import { runNotMeFlow } from "#features/security/alerts/not-me-flow.ts";
import { showPinSheet } from "#features/security/pin/pin-sheet.tsx";
import type { OwnDevice } from "#net/api/device-calls.ts";
import { velmuraConfirm } from "#ui/over/dialogs.tsx";
import type { Place } from "#ui/over/place.ts";
import { tellOutcome } from "#ui/over/snacks.ts";

export async function runApproveDeviceFlow(here: Place, request: string, label: string): Promise<void> {
  const sure = await velmuraConfirm(here, {
    icon: "howToReg",
    title: ["Let {0} join?", label],
    body: "It joins your account and receives your messages and calls from now on. Approve it only if you are setting it up yourself, or you know who is.",
    confirmLabel: "Approve",
  });
  // The place may have closed while the dialog was open. Then nothing is sent, even after a yes.
  if (!sure || here.gone) return;
  // The same call serves both answers: true lets the device in, false turns it away.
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
  if (!sure || here.gone) return;
  const problem = await here.app.devices.answerDeviceRequest(request, false);
  tellOutcome(here, problem, ["{0} was turned away.", label]);
}

export async function runDeviceApprovalSwitch(here: Place, on: boolean): Promise<void> {
  const { accountPin, devices } = here.app;
  const done = on ? "New devices now need your approval." : "New devices join without approval.";
  // Only loosening the rule needs the PIN. Turning approval on, or off with no PIN set, calls the
  // relay side directly and tells the outcome, problem or not.
  if (on || !accountPin.accountPinSet) return tellOutcome(here, await devices.setDeviceApproval(on), done);
  const switched = await showPinSheet(here, "Your Velmura PIN", {
    message: "To let new devices join without approval, type your Velmura PIN.",
    onSubmit: (pin) => devices.setDeviceApproval(false, { pin }),
  });
  // A sheet that was closed without success says nothing, as the setting hasn't changed.
  if (switched) tellOutcome(here, undefined, done);
}

const remove = {
  value: "remove",
  icon: "deleteOutline",
  label: "Remove this device",
  subtitle: "It leaves the account and stops receiving.",
} as const;

/**
 * Offered only with an account PIN set, see showDeviceActions.
 */
const notMe = {
  value: "notme",
  icon: "gppMaybe",
  label: "Not me: erase and block it",
  subtitle: "It erases itself, is blocked for 30 days, every device is signed out and you choose a new PIN.",
  danger: true,
} as const;

export async function showDeviceActions(here: Place, device: OwnDevice, label: string): Promise<void> {
  const choices = here.app.accountPin.accountPinSet ? [remove, notMe] : [remove];
  const choice = await showChoices<"remove" | "notme">(here, { title: label, verbatim: true, choices });
  // Both actions open something of their own, which needs a place that is still there.
  if (here.gone) return;
  if (choice === "remove") await confirmRevoke(here, device, label);
  if (choice === "notme") await runNotMeFlow(here, device.device_id, label);
}

async function confirmRevoke(here: Place, { device_id, role }: OwnDevice, label: string): Promise<void> {
  // The role decides what the user is warned of: a linked device never had the 12 words, while any
  // other role is taken to hold the recovery phrase still.
  const body =
    role === "linked"
      ? `"{0}" leaves your identity's registry and stops receiving your messages. It was linked with keys of its own and never held your 12 words: once removed, it can no longer sign in, receive or send as you.`
      : `"{0}" leaves your identity's registry and stops receiving your messages. It still holds your recovery phrase, which cannot be taken back: if it is lost or in someone else's hands, start a new identity.`;
  const sure = await velmuraConfirm(here, {
    icon: "deleteOutline",
    title: "Revoke this device?",
    body: [body, label],
    confirmLabel: "Revoke",
    danger: true,
  });
  // No words for success are passed here, only the problem, if there is one.
  if (sure && !here.gone) tellOutcome(here, await here.app.devices.revokeDevice(device_id));
}

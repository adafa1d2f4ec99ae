/*
 * Draws the update cover from the state of the connection, the service and the attempt, and starts
 * the attempt from its button. The phase of the attempt decides the text, the progress bar and the
 * button's label. While the relay demands an upgrade, a failure offers no way back to the chats.
 */
import { useEffect } from "react";
import { webHostOf } from "#build";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { BrandGate } from "#ui/brand/brand-gate.tsx";
import { VelmuraButton, VelmuraButtonBar } from "#ui/elements/buttons/buttons.tsx";
import { transferShare } from "./package-download.ts";
import { ReleaseNotesCard } from "./release-notes-card.tsx";
import type { UpdateStep } from "./update-attempt.ts";

/** Covers the window while a newer build is on offer, or the relay demands one. */
export function UpdateScreen() {
  const app = useAppState();
  const { build, updates } = app.program;
  const { attempt, gate, service } = updates;
  const { relay, until, pending, notes, step, busy } = useApp(({ connection }) => ({
    relay: connection.upgradeRequired,
    until: connection.upgradeUntil,
    pending: service.pending,
    notes: service.notes,
    step: attempt.step,
    busy: attempt.busy,
  }));
  // Runs again when `relay` changes, so the attempt also learns of a demand that comes while the
  // screen is already up.
  useEffect(() => attempt.shown(relay), [attempt, relay]);

  const update = () => {
    // The relay may let this build in again.
    if (relay) app.aside("connect_fail", app.connection.connectChannel());
    // Handed over as a function, so that the wait for unfinished sending starts when the attempt
    // calls it, not at the tap.
    return attempt.go(relay, () => app.lifecycle.whenFree());
  };
  // An expiry date outranks the pending build, whose number then goes unmentioned.
  const message = until
    ? `This test build of Velmura stopped working on ${until}. Get the new one to carry on — your chats stay right here on this device.`
    : whyRequired(pending, build.number, gate.route === "inApp");
  return (
    <BrandGate
      mascot="party"
      title={until ? "This build has expired" : "Update required"}
      message={bodyOf(step, message)}
      {...progressOf(step, webHostOf(build))}
      actionLabel={busy ? "Updating…" : step.phase === "failed" ? "Try again" : "Update now"}
      onAction={update}
      busy={busy}
      extra={
        <>
          {!relay && step.phase === "failed" && (
            <VelmuraButtonBar fullWidth>
              <VelmuraButton label="Back to my chats" kind="secondary" onPressed={() => attempt.putOff()} />
            </VelmuraButtonBar>
          )}
          {notes && <ReleaseNotesCard notes={notes} />}
        </>
      }
      footnote="Your messages and identity stay safe on this device."
    />
  );
}

/**
 * `pending` is undefined when the relay demands an upgrade before a check has found a build, so
 * the text then names just the build in use.
 */
function whyRequired(pending: number | undefined, have: number, installsItself: boolean): string {
  const ready =
    pending === undefined
      ? `A newer build is ready (you have ${have}).`
      : `Build ${pending} is ready (you have ${have}).`;
  const how = installsItself ? " Velmura downloads it, checks it, and restarts on the new build." : "";
  return `${ready} This version needs it before it can carry on.${how}`;
}

/**
 * A failure replaces the message, while "opened" adds to it, since the user still has to finish
 * the installation.
 */
function bodyOf(step: UpdateStep, message: string): string {
  switch (step.phase) {
    case "failed":
      return step.error;
    case "installerOpen":
      return "The update is installed. Velmura restarts on the new build.";
    case "opened":
      return `${message}\n\nWhen the new build is installed, open Velmura again.`;
    default:
      return message;
  }
}

/**
 * Can't be mistaken for a real fraction, since `progressOf` passes on just those above zero.
 */
const unknown = -1;

/**
 * The transfer fills the bar up to `transferShare`, and the check of the package takes the rest.
 * The label counts the transfer alone: were the share 0.9, a progress of 0.45 would read 50%.
 */
function progressOf(step: UpdateStep, host: string): { progress?: number; progressLabel?: string } {
  if (step.phase === "checking") return { progress: unknown };
  if (step.phase === "installing") return { progress: unknown, progressLabel: "Installing…" };
  if (step.phase !== "downloading") return {};
  const { progress } = step;
  if (progress <= 0) return { progress: unknown, progressLabel: `Connecting to ${host}…` };
  if (progress >= transferShare) return { progress, progressLabel: "Checking the download…" };
  return { progress, progressLabel: `Downloading — ${Math.round((progress / transferShare) * 100)}%` };
}

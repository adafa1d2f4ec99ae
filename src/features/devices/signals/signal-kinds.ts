/*
 * Decides which part of `linking` gets a signal from another device of the user. `handleTransfer`
 * of `DeviceSignals` looks up the signal's "op" here, and one without an entry is dropped
 * silently.
 */
import type { AppState } from "#core/hall.ts";
import type { DeviceSignal } from "./signals.ts";

/**
 * These share one handler, which gets the whole signal and so can tell them apart.
 */
const transferOps = ["invite", "pull", "accept", "reject", "offer", "answer", "ice", "cancel"];

type Take = (app: AppState, signal: DeviceSignal) => unknown;

/** Who takes what the user's other devices signal, by its "op". Nothing waits for them. */
export const signalKinds: ReadonlyMap<string, Take> = new Map<string, Take>([
  ["roster_ask", ({ linking }, signal) => linking.roster.answerRoster(signal)],
  ["roster", ({ linking }, signal) => linking.roster.takeRoster(signal)],
  ["roster_groups", ({ linking }, signal) => linking.roster.takeRosterGroups(signal)],
  ...transferOps.map((op): [string, Take] => [
    op,
    ({ linking }, signal) => linking.transfer.handleTransfer(signal),
  ]),
  ["move", ({ linking }, signal) => linking.move.take(signal)],
  ["sync", ({ linking }, signal) => linking.sync.handleSyncSignal(signal)],
]);

import { minute } from "#core/durations.ts";
import type { SecurityNotice } from "#net/api/pin-calls.ts";
import type { NumberedNotice } from "./security-alerts.ts";

/** The kinds of notice that may mean that somebody else is using the account. */
const alarming = new Set([
  "device_added",
  "device_replaced",
  "device_blocked",
  "device_requested",
  "device_approval_off",
  "pin_wrong",
  "pin_locked",
  "pin_changed",
  "pin_recovered",
  "pin_recovery_removed",
  "pin_reset_started",
  "pin_reset_done",
  "old_backups_back",
  "lost_reported",
  "rotation_requested",
  "rotation_contested",
  "rotation_voided",
]);

/** The kinds of notice that the user's own change on this device causes. */
const ownDoing = new Set(["pin_changed", "device_blocked", "device_approval_off"]);
const ownDoingLasts = 5 * minute;

/** Why a move was stopped that the user has stopped themselves, or whose place another one has taken. */
const movesSettled: readonly unknown[] = ["cancelled", "vetoed", "outranked"];

/** Whether somebody should look at it on this device: what it did itself doesn't count. */
export function needsPerson(
  { kind, detail }: SecurityNotice,
  here: { deviceId: string | undefined; changedAt: number | undefined; now: number },
): boolean {
  if (!alarming.has(kind)) return false;
  const { deviceId, changedAt, now } = here;
  if (ownDoing.has(kind)) return changedAt === undefined || now - changedAt >= ownDoingLasts;
  switch (kind) {
    case "device_added":
    case "device_requested":
    case "pin_locked":
    case "pin_recovery_removed":
    case "pin_wrong":
      return deviceId === undefined || detail.device_id !== deviceId;
    case "rotation_requested":
      return deviceId === undefined || detail.device !== deviceId;
    case "rotation_voided":
      return !movesSettled.includes(detail.why);
    case "lost_reported":
      return detail.from !== "device" || detail.lane === "slow";
    default:
      return true;
  }
}

/** What tells that an alarming notice is settled, by its kind. */
const settledBy = new Map([
  ["pin_reset_started", ["pin_reset_cancelled", "pin_reset_done"]],
  ["pin_reset_done", ["old_backups_cancelled"]],
  ["lost_reported", ["lost_cancelled"]],
  // A move that is done may be an intruder's, and raises no alert itself.
  ["rotation_requested", ["rotation_voided", "rotation_contested"]],
  ["rotation_voided", ["rotation_requested"]],
  // Only the owner can block one. That it was removed may be its own doing.
  ["device_added", ["device_blocked"]],
  ["device_replaced", ["device_blocked"]],
]);

/** Whether a later notice has settled it, as when the user has answered it on another device. */
export function isSettled(notice: NumberedNotice, all: readonly NumberedNotice[]): boolean {
  const { id, kind, detail } = notice;
  const kinds = settledBy.get(kind);
  const device = kind.startsWith("device_") ? detail.device_id : undefined;
  return all.some(
    (later) => later.id > id && kinds?.includes(later.kind) && (!device || later.detail.device_id === device),
  );
}

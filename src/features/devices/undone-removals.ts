import type { AppState } from "#core/hall.ts";
import { readTime } from "#core/json.ts";
import type { OwnDevice } from "#net/api/device-calls.ts";
import type { SecurityNotice } from "#net/api/pin-calls.ts";
import { errorText, shortId } from "#platform/log-text.ts";

const removals = ["device_removed", "device_blocked"];
const returns = ["device_added", "device_replaced"];
const mostRemembered = 100;

/** The relay tells of each removal once, and may forget it. Whoever was let in again since stays in. */
export async function rememberRemovals(
  { secureStore }: AppState,
  notices: readonly SecurityNotice[],
): Promise<void> {
  const told = notices.filter(({ kind }) => [...removals, ...returns].includes(kind));
  if (told.length === 0) return;
  const removed = new Map(await secureStore.devicesRemoved.read());
  for (const { at, detail, kind } of told) {
    const id = String(detail.device_id);
    removed.delete(id);
    if (removals.includes(kind) && at !== undefined) removed.set(id, at);
  }
  await secureStore.devicesRemoved.keep(new Map([...removed].slice(-mostRemembered)));
}

/**
 * Once an older copy of the relay's files was put back, a device that was removed since is on the account again, and could remove all others.
 * So it is removed once more. Gives the devices that are left. One that has come back by itself has joined after its removal.
 */
export async function removeAgain(
  { devices, log, relay, secureStore }: AppState,
  rows: readonly OwnDevice[],
): Promise<readonly OwnDevice[]> {
  const removed = await secureStore.devicesRemoved.read();
  const gone = new Set<OwnDevice>();
  for (const row of rows) {
    const { added_at, blocked, device_id } = row;
    const isUndone = (readTime(added_at) ?? Number.POSITIVE_INFINITY) < (removed.get(device_id) ?? 0);
    if (!isUndone || blocked || device_id === devices.deviceId) continue;
    try {
      await relay.revokeDevice(device_id);
      gone.add(row);
      log("device", "revoked_again", { id: shortId(device_id) });
    } catch (error) {
      log("device", "revoke_again_fail", { id: shortId(device_id), e: errorText(error) });
    }
  }
  return rows.filter((row) => !gone.has(row));
}

import type { AppState } from "#core/hall.ts";
import { retentionWindow } from "#net/channel/relay-retention.ts";
import { isDeviceName } from "#records/wire-names.ts";

const clocksDiffer = 60_000;

/**
 * Sends a device, of a peer or of the user, again what has left since then, as it couldn't open what came. What another device of its user
 * has opened counts too.
 */
export async function bringUpToDate(
  app: AppState,
  account: string,
  device: unknown,
  since: unknown,
): Promise<void> {
  if (account === app.relayAccountId) {
    if (!isDeviceName(device)) return;
    await app.selfSync.copyAgain(device, since);
    return app.book.compareWith(device);
  }
  await giveAnew(app, account);
  if (!isDeviceName(device)) return;
  await app.redrive.resendOpenedElsewhere(account, device, since);
  await app.controls.changes.tellAgain(account, device, since);
}

/**
 * Sends a peer's new device what has left since it joined. What was said before comes with its user's history, which has their own words
 * too and knows what they have read.
 */
export async function bringToNewDevice(
  app: AppState,
  account: string,
  device: string,
  joinedAt: number,
): Promise<void> {
  await giveAnew(app, account);
  const since = Math.max(joinedAt - clocksDiffer, app.connection.sharedNow - retentionWindow);
  await app.redrive.resendSince(account, device, since);
  await app.controls.changes.tellAgain(account, device, joinedAt);
}

/** What none of the peer's devices may have. */
async function giveAnew(app: AppState, account: string): Promise<void> {
  app.protection.askAgain(account);
  await app.groups.exchange.giveAgain(account);
  app.redrive.rearm(account);
  await app.redrive.redriveUndelivered({ onlyPeer: account, minAgeSec: 0 });
}

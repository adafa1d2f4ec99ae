import type { AppState } from "#core/hall.ts";
import { isDeviceName } from "#records/wire-names.ts";

/**
 * Sends a device, of a peer or of the user, again what has left since then: it is new, or couldn't open what came. What another device of
 * its user has opened counts too, but what they had read before this one joined comes with their history, which has their own words too.
 */
export async function bringUpToDate(
  app: AppState,
  account: string,
  device: unknown,
  since: unknown,
  joinedAt?: number,
): Promise<void> {
  if (account === app.relayAccountId) {
    if (!isDeviceName(device)) return;
    await app.selfSync.copyAgain(device, since);
    return app.book.compareWith(device);
  }
  app.protection.askAgain(account);
  await app.groups.exchange.giveAgain(account);
  // What is on its way was made for the devices that were known before, and can go again only once the relay has it.
  const chat = app.conversations.byAccount(account);
  if (chat) await app.outbox.flushMembers(chat.contact.id);
  await app.outbox.missed.send(account);
  app.redrive.rearm(account);
  await app.redrive.redriveUndelivered({ onlyPeer: account, minAgeSec: 0 });
  await app.receipts.tellPeerAgain(account);
  if (!isDeviceName(device)) return;
  await app.redrive.resendOpenedElsewhere(account, device, since, { joinedAt });
  await app.controls.changes.tellAgain(account, device, since);
}

import type { AppState } from "#core/hall.ts";
import { whenThereIsRoom } from "#features/messaging/receiving/when-there-is-room.ts";
import { addresseeOf, newItem } from "#features/messaging/sending/outbox/outbox-kinds.ts";
import { retentionWindow } from "#net/channel/relay-retention.ts";
import { shortId } from "#platform/log-text.ts";
import type { OutboxItem } from "#records/outbox-item.ts";

/**
 * Devices were removed. Whoever hasn't fetched yet what they wrote refuses that from now on. So the device that has signed the list without
 * them sends it again, as its own, as far as it is in the history here.
 */
export async function takeOver(app: AppState): Promise<void> {
  const { log, outbox, peerDevices, relayAccountId = "", rows, storeBoot } = app;
  await storeBoot.whenOpen();
  const list = peerDevices.signedListOf(relayAccountId);
  for (const device of [...rows.toTakeOver.all.keys()]) {
    // The relay has yet to take the list without it.
    if (!list || list.certs.has(device)) continue;
    const items = await itemsOf(app, device);
    if (items.length > 0) await whenThereIsRoom(app, () => outbox.add(items));
    rows.toTakeOver.delete(device);
    log("device", "taken_over", { id: shortId(device), n: items.length });
  }
}

async function itemsOf(app: AppState, device: string): Promise<OutboxItem[]> {
  const { connection, conversations, gate, groups, messageStore } = app;
  const written = await messageStore.loadWrittenOn(device, connection.sharedNow - retentionWindow);
  return written.flatMap(([id, message]) => {
    const chat = conversations.byId(id);
    const to = chat && addresseeOf(chat);
    const { sentAt, ts, viewOnce, wireId: wire } = message;
    if (!chat || to === undefined || viewOnce || !gate.mayLeave(id, message)) return [];
    const among = chat.group && groups.courses.membersSince(chat.group, sentAt ?? ts);
    return among || gate.admits(to) ? newItem("takenOver", { chat: id, to, wire }, { among }) : [];
  });
}

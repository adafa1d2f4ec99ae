import type { AppState } from "#core/hall.ts";
import { whenThereIsRoom } from "#features/messaging/receiving/when-there-is-room.ts";
import { addresseeOf, newItem } from "#features/messaging/sending/outbox/outbox-kinds.ts";
import { shortId } from "#platform/log-text.ts";

const thirtyDays = 30 * 86_400_000;

/**
 * A device was removed. Whoever hasn't fetched yet what it wrote refuses that from now on. So this device sends it again, as its own, as far
 * as it is in the history here.
 */
export async function takeOver(app: AppState, device: string): Promise<void> {
  const { connection, conversations, gate, groups, log, messageStore, outbox, storeBoot } = app;
  await storeBoot.whenOpen();
  const written = await messageStore.loadWrittenOn(device, connection.sharedNow - thirtyDays);
  const items = written.flatMap(([id, message]) => {
    const chat = conversations.byId(id);
    const to = chat && addresseeOf(chat);
    const { sentAt, ts, viewOnce, wireId: wire } = message;
    if (!chat || to === undefined || viewOnce || !gate.mayLeave(id, message)) return [];
    const among = chat.group && groups.courses.membersSince(chat.group, sentAt ?? ts);
    return among || gate.admits(to) ? newItem("takenOver", { chat: id, to, wire }, { among }) : [];
  });
  if (items.length === 0) return;
  await whenThereIsRoom(app, () => outbox.add(items));
  log("device", "taken_over", { id: shortId(device), n: items.length });
}

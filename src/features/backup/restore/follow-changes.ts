import type { AppState } from "#core/hall.ts";
import { asMap, asObject, asText } from "#core/json.ts";
import { applyControl } from "#features/messaging/receiving/control-kinds.ts";
import { byUser } from "#records/message.ts";
import type { RestoredChats } from "../archive/sections.ts";

/**
 * Does to messages here what another device of the user has heard was done to them, such as an edit. It tells that in the words in which it
 * was told, so the same rules hold. Gives how many messages have changed.
 */
export async function followChanges(
  app: AppState,
  fields: Record<string, unknown>,
  chats: RestoredChats,
): Promise<number> {
  const { conversations, groups, messageStore, relayAccountId = "" } = app;
  let count = 0;
  for (const [id, changes] of asMap(fields.changed, (list) => (Array.isArray(list) ? list : undefined))) {
    const conversation = conversations.byId(chats.idOf(id) ?? "");
    if (!conversation) continue;
    const { contact, group } = conversation;
    for (const change of changes) {
      const { by, ctl } = asObject(change) ?? {};
      const { at, target } = asObject(ctl) ?? {};
      const isOwnCopy = by === byUser;
      const member = isOwnCopy ? relayAccountId : (asText(by) ?? "");
      const told = { from: group ? member : (contact.accountId ?? ""), fields: ctl, relayAt: undefined };
      await (group
        ? groups.inTurn(group.id, () =>
            applyControl(app, told, { isOwnCopy, inGroup: { conversation, group } }),
          )
        : applyControl(app, told, { isOwnCopy }));
      // The user may keep what their friends have changed as it was.
      const stored = await messageStore.messagesNamed(contact.id, [asText(target) ?? ""]);
      const hasChanged = stored.some(
        ({ changedAt, viewed }) => viewed || [...changedAt.values()].some((time) => time === at),
      );
      if (hasChanged) count++;
    }
  }
  return count;
}

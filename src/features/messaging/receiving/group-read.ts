/*
 * Notes in a group which members have read the user's messages, and moves a message to "read" once
 * everybody in the group but the user is among its readers. The handler turns the named wire ids
 * into messages, skips those that already list the sender, and hands the others one by one to
 * `noteReader`, which writes to the store before it touches the object in memory.
 */
import * as v from "valibot";
import type { AppState } from "#core/hall.ts";
import { shortId } from "#platform/log-text.ts";
import { membersExcept } from "#records/group.ts";
import { beginTime, byUser, comeFurther, type Message } from "#records/message.ts";
import { listOf, maybe, wireId } from "../kinds/wire-fields.ts";
import { control, type GroupControl } from "./control.ts";

/** A member has read these messages of the user. One counts as read once all the others have. */
export const groupRead = control(v.object({ targets: listOf(maybe(wireId), 50_000) }), {
  async member(app, told) {
    const { chatHistory, devices, log, messageStore } = app;
    const { conversation, fields, from, isOwnCopy } = told;
    if (isOwnCopy) return undefined;
    await chatHistory.loadWindow(conversation);
    const targets = new Set(fields.targets.filter((wire) => wire !== undefined));
    const stored = await messageStore.messagesByWire(conversation.contact.id, [...targets], byUser);
    // The loaded object is preferred to the stored copy, since `noteReader` changes what it is
    // given and the chat's list has to show it.
    const loaded = new Map(conversation.messages.map((message) => [message.id, message]));
    const news = stored
      .map((message) => loaded.get(message.id) ?? message)
      .filter(({ readBy }) => !readBy.has(from));
    for (const message of news) await noteReader(app, message, told);
    if (news.length > 0) log("group", "read_in", { from: shortId(from), n: targets.size });
    // Copies come in order, so once the last one is here the others are too.
    const last = [...targets].at(-1);
    // If w1 and w2 are named and only w1 is stored, w1 is noted above and w2 is still reported as
    // lacking.
    const isAwaited = last && devices.ownDevices.length !== 1 && !stored.some((one) => one.wireId === last);
    return isAwaited ? { lacks: "message", wire: last } : undefined;
  },
});

async function noteReader(
  app: AppState,
  message: Message,
  { conversation, from, group, relayAt }: GroupControl<unknown>,
) {
  const { connection, messageStore, relayAccountId } = app;
  const readBy = new Set([...message.readBy, from]);
  // In a group of the user, p and q, {p} isn't enough and {p, q} is.
  const isRead = membersExcept(group, relayAccountId).every((member) => readBy.has(member));
  const at = connection.takenAt(relayAt);
  if (isRead) await messageStore.upgradeStatusByWire(message.wireId ?? "", "read", at, from);
  await messageStore.setReadBy(conversation.contact.id, message.id, readBy);
  message.readBy.add(from);
  if (isRead) {
    beginTime(message, at);
    comeFurther(message, "read", at);
  }
  app.changed(message);
}

import * as v from "valibot";
import type { AppState } from "#core/hall.ts";
import { type ReadMessage, readMessage } from "#features/messaging/kinds/read-message.ts";
import { maybe, upTo, wireId } from "#features/messaging/kinds/wire-fields.ts";
import { editTimes } from "#features/messaging/receiving/control.ts";
import type { Letter } from "#features/messaging/receiving/letter.ts";
import {
  admitted,
  isRepeat,
  notifyOf,
  placeReceived,
} from "#features/messaging/receiving/received-message.ts";
import { shortId } from "#platform/log-text.ts";
import { type Group, groupConversationId } from "#records/group.ts";
import { byUser, type Message } from "#records/message.ts";

/** The writer's tag in a Varo, and the post that is answered. */
const varoFields = v.object({ en: maybe(upTo(256)), ep: maybe(wireId) });

/** Puts a message of a member, or of another device of the user, into the group's chat. Within the group's turn. */
export async function receiveGroupMessage(app: AppState, group: Group, letter: Letter): Promise<void> {
  const { body, from } = letter;
  const read = readMessage(body, "group");
  if (typeof read === "string") return app.log("group", `letter_${read}`, { from: shortId(from) });
  const { mediaKind, text } = read.fields;
  if (mediaKind === "none" && !text) return;
  const wireId = isAnothers(app, group, from, read.fields.wireId) ? undefined : read.fields.wireId;
  const { en: echoTag, ep: parentWire } = v.parse(varoFields, group.echo ? body : {});
  const inGroup = { ...read, fields: { ...read.fields, echoTag, parentWire, wireId } };
  await (from === app.relayAccountId ? placeOwnCopy : placeMembers)(app, group, letter, inGroup);
}

/**
 * Whether a message has a name that belongs to another member. Reactions, votes and pins name a message by its wire id alone, so nobody may
 * write under one of another member's, and have them counted for a text of their own.
 */
function isAnothers({ peerDevices }: AppState, { members }: Group, from: string, wire = ""): boolean {
  return !peerDevices.hasGiven(from, wire) && members.some((member) => peerDevices.hasGiven(member, wire));
}

async function placeMembers(
  app: AppState,
  group: Group,
  letter: Letter,
  arrived: ReadMessage,
): Promise<void> {
  const { blocks, groups, log, notices, receipts, typing } = app;
  const { from, sentAt } = letter;
  const { mediaKind, wireId: wire } = arrived.fields;
  if (blocks.isBlocked(from, sentAt)) return log("trust", "blocked_drop", { from: shortId(from) });
  const isPost = group.echo !== undefined && mediaKind === "none";
  if (!(await isRepeat(app, groups.groupConvo(group.id), from, arrived))) {
    const read = await admitted(app, from, arrived, { groupId: group.id, sentAt });
    if (!read) return;
    const chat = await chatOf(app, group);
    typing.showTyping(chat, false, from);
    const message = await placeReceived(app, chat, letter, {
      ...read,
      fields: { ...read.fields, senderId: from },
    });
    const kind = mediaKind === "none" ? undefined : mediaKind;
    log("group", message.blobId ? "media_recv" : "recv", { wire, kind, echo: isPost || undefined });
    if (isPost && !message.viewOnce)
      notices.maybeNotifyMessage(chat, postWords(group, message), { wireId: wire });
    else notifyOf(app, chat, message, read);
  }
  if (!isPost) receipts.receiptOut(from, wire, "member");
}

function postWords({ echo }: Group, { parentWire }: Message): string {
  return `:::${echo?.hd} · new ${parentWire ? "reply" : "post"}`;
}

async function placeOwnCopy(
  app: AppState,
  group: Group,
  letter: Letter,
  arrived: ReadMessage,
): Promise<void> {
  const { groups, log, messageStore, receipts, selfSync } = app;
  const { mediaKind, wireId: wire } = arrived.fields;
  if (wire && (await messageStore.knownWire(groupConversationId(group.id), wire, byUser))) return;
  const read = await admitted(app, letter.from, arrived, { groupId: group.id, sentAt: letter.sentAt });
  if (!read) return;
  const chat = await chatOf(app, group);
  groups.welcome.admit(group.id);
  // The members' receipts may have come before this copy of the user's own message.
  const deliveries = new Map(
    group.members.flatMap((member): [string, number][] => {
      const { deliveredAt } = receipts.takeEarlyReceipt(member, wire);
      return deliveredAt === undefined ? [] : [[member, deliveredAt]];
    }),
  );
  await selfSync.placeCopy(chat, read, letter.device, {
    sentAt: letter.sentAt,
    changedAt: editTimes(app, letter.body, letter.relayAt),
    deliveredBy: new Set(deliveries.keys()),
    ...(deliveries.size > 0
      ? { status: "delivered", deliveredAt: Math.min(...deliveries.values()) }
      : { status: "sent" }),
  });
  log("group", "selfsync_recv", { wire, kind: mediaKind === "none" ? undefined : mediaKind });
}

/** The chat of a group. One that the user has deleted comes back. */
async function chatOf({ groups, storeBoot }: AppState, group: Group) {
  const chat = storeBoot.isOpen ? await groups.known.chatFor(group) : undefined;
  if (!chat) throw new Error("the group's chat is gone");
  return chat;
}

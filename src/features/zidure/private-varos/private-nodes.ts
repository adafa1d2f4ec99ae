/*
 * Turns the messages of a private Varo into the nodes that the thread page and the post card draw.
 * Each node keeps its message as source, from which callers count likes and to which they react.
 */
import type { AppState } from "#core/hall.ts";
import type { Group } from "#records/group.ts";
import { isAdmin } from "#records/group.ts";
import type { Message } from "#records/message.ts";
import type { ThreadNode } from "../thread/thread-node.ts";

export type PrivateNode = ThreadNode<Message>;

/** Messages of a private Varo as posts of a thread. */
export function privateThreadNodes(
  app: AppState,
  group: Group,
  messages: readonly Message[],
): readonly PrivateNode[] {
  // Stands in for the tag on the user's own messages that carry none. Those of others without one
  // get an empty tag.
  const myTag = app.zidure.privateVaros.echoTagFor(group.id);
  // The creator counts when there is no admin; echoKeyFor names the same account in the invite
  // key.
  const conductor = group.admins[0] || group.createdBy;
  const mayConduct = isAdmin(group, app.relayAccountId);
  return messages.flatMap((source) => {
    const { deleted, echoTag, mine, parentWire, senderId, text, wireId } = source;
    // Replies point to their parent by wire id, so a message without one can't take part in a
    // thread.
    if (wireId === undefined || source.system) return [];
    return {
      id: wireId,
      parentId: parentWire,
      tag: echoTag ?? (mine ? myTag : ""),
      mine,
      byConductor: mine ? mayConduct : senderId === conductor,
      body: text,
      at: app.chatHistory.orderTime(source),
      removed: deleted,
      ...nothingPublic,
      source,
    };
  });
}

/** Only texts are posted there, and nobody has a face. */
const nothingPublic = {
  title: "",
  images: [],
  clip: undefined,
  audioId: undefined,
  badge: undefined,
  pav: undefined,
  voice: undefined,
  photo: undefined,
  echoId: undefined,
  quote: undefined,
  chapterRoot: false,
} as const;

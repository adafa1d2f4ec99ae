import { useEffect, useRef, useState } from "react";
import type { Remote } from "#platform/platform.ts";
import type { Conversation } from "#records/conversation.ts";
import { type Group, isMember } from "#records/group.ts";
import type { Message } from "#records/message.ts";
import type { VaroPost } from "#storage/history/messages/varo-posts.ts";
import type { MessageStore } from "#storage/message-store.ts";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { amplified } from "./private-varos.ts";

/** The chat of a private Varo with its group, for a view that follows both. Nothing once it is gone. */
export function useVaro(chat: string): (Conversation & { group: Group }) | undefined {
  const { conversation } = useApp(({ conversations }) => {
    const conversation = conversations.byId(chat);
    return { conversation, rev: conversation?.rev };
  });
  return conversation?.group?.echo ? (conversation as Conversation & { group: Group }) : undefined;
}

/** Why the user can't write there. */
export function closedNoteOf(group: Group, me: string | undefined): string | undefined {
  if (group.ended) return "This Varo is closed — read-only now.";
  return isMember(group, me) ? undefined : "You no longer follow it.";
}

/**
 * What the history has, read again whenever something in the chat has changed: a post may lie far behind its replies, so
 * the loaded messages don't tell. `read` has to stay the same for as long as it asks for the same.
 */
export function useVaroHistory<Found>(
  chat: string,
  read: (history: Remote<MessageStore>) => Promise<Found>,
): Found | undefined {
  const app = useAppState();
  const version = useApp(({ conversations }) => versionOf(conversations.byId(chat)));
  const [found, setFound] = useState<Found>();
  const order = useRef({ asked: 0, shown: 0 });
  // biome-ignore lint/correctness/useExhaustiveDependencies: each version is read once
  useEffect(() => {
    const mine = ++order.current.asked;
    const show = (next: Found) => {
      if (mine < order.current.shown) return;
      order.current.shown = mine;
      setFound(next);
    };
    app.aside("varo_read_fail", read(app.messageStore).then(show));
  }, [app, read, version]);
  return found;
}

/** The newest posts. One answer of the history holds only so much, and members choose how long their posts are. */
export async function readPosts(
  history: Remote<MessageStore>,
  chat: string,
  most: number,
): Promise<{ posts: readonly VaroPost[]; complete: boolean }> {
  const posts: VaroPost[] = [];
  for (;;) {
    const asked = { after: placeOf(posts.at(-1)?.post), like: amplified, most: most - posts.length };
    const page = await history.loadVaroPosts(chat, asked);
    posts.push(...page.posts);
    if (page.complete || posts.length >= most) return { posts, complete: page.complete };
  }
}

/** A post with all its replies. */
export async function readThread(
  history: Remote<MessageStore>,
  chat: string,
  post: string,
): Promise<readonly Message[]> {
  const messages: Message[] = [];
  for (;;) {
    const page = await history.loadVaroThread(chat, post, placeOf(messages.at(-1)));
    messages.push(...page.messages);
    if (page.complete) return messages;
  }
}

function placeOf(message: Message | undefined) {
  return message && { id: message.id, sentAt: message.sentAt };
}

/** Reactions and edits are changes of a message, and not of its chat. */
function versionOf(conversation: Conversation | undefined): number {
  return conversation?.messages.reduce((sum, { rev }) => sum + rev, conversation.rev) ?? -1;
}

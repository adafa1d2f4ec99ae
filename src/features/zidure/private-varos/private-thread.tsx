/*
 * Feeds the shared thread page with one private post and its replies. Messages come from the
 * history through readThread and become nodes, while likes and replies go back out through
 * privateVaros.
 */
import { useCallback, useMemo } from "react";
import type { PageProps } from "#core/pages.ts";
import type { Remote } from "#platform/platform.ts";
import type { MessageStore } from "#storage/message-store.ts";
import { useAppState } from "#ui/app-scope.tsx";
import { ThreadPage } from "../thread/thread-page.tsx";
import { privateThreadNodes } from "./private-nodes.ts";
import { amplified, amplitudeOf } from "./private-varos.ts";
import { closedNoteOf, readThread, useVaro, useVaroHistory } from "./use-varo.ts";

const gone = "This Varo is no longer on this device.";

/** A post of a private Varo with all its replies. */
export function PrivateThread({ chat, post }: { chat: string; post: string } & PageProps) {
  const app = useAppState();
  const { conversations, relayAccountId: me, zidure } = app;
  const { privateVaros } = zidure;
  const varo = useVaro(chat);
  const read = useCallback((history: Remote<MessageStore>) => readThread(history, chat, post), [chat, post]);
  const messages = useVaroHistory(chat, read);
  const group = varo?.group;
  // Stays empty until both the group and the messages are there. The waiting flag below tells
  // loading from a Varo that is gone.
  const nodes = useMemo(
    () => (group && messages ? privateThreadNodes(app, group, messages) : []),
    [app, group, messages],
  );
  return (
    <ThreadPage
      title={group?.echo ? `:::${group.echo.hd}` : "Varo"}
      rootId={post}
      nodes={nodes}
      waiting={varo !== undefined && !messages}
      closedNote={group ? closedNoteOf(group, me) : gone}
      myTag={group && privateVaros.echoTagFor(group.id)}
      likesOf={({ source }) => ({
        liked: me !== undefined && source.reactionsBy.get(me) === amplified,
        likes: amplitudeOf(source),
      })}
      onLike={async ({ source }) => {
        // Looked up again at each tap, as the conversation may have been deleted while the page
        // was open. The like is then dropped.
        const conversation = conversations.byId(chat);
        if (conversation) await privateVaros.amplify(conversation, source);
      }}
      onSend={async (parent, text) => {
        // The page gets undefined when the reply was sent, and otherwise the text that says why
        // not.
        const conversation = conversations.byId(chat);
        if (!conversation?.group) return gone;
        if (await privateVaros.sendResonance(conversation, text, { parent })) return undefined;
        // sendResonance only says false, so the reason is taken from the state of the group, with
        // the general note as the last resort.
        return closedNoteOf(conversation.group, me) ?? gone;
      }}
    />
  );
}

import { useEffect, useMemo } from "react";
import type { Conversation } from "../records/conversation.ts";
import type { Message } from "../records/message.ts";
import { useAppState } from "../ui/app-scope.tsx";
import { Composer } from "./composer/composer.tsx";
import { ChatHeader } from "./header/chat-header.tsx";
import { MessageList } from "./list/message-list.tsx";
import { type Drafts, Visit } from "./visit.ts";
import { VisitScope } from "./visit-scope.tsx";

export interface ChatDetailProps {
  conversation: Conversation;
  /** The next message answers this one. */
  replyTo?: Message | undefined;
  /** The id of the message at which it opens. */
  jumpToId?: string | undefined;
  drafts?: Drafts | undefined;
}

/** One conversation, as a page or beside the list of chats. */
export function ChatDetailScreen({ conversation, drafts }: ChatDetailProps) {
  const app = useAppState();
  const visit = useMemo(() => new Visit(app, conversation, drafts), [app, conversation, drafts]);
  useEffect(() => () => visit.leave(), [visit]);
  return (
    <VisitScope value={visit}>
      <div style={{ display: "flex", flexDirection: "column", height: "100%" }}>
        <ChatHeader />
        <MessageList />
        <Composer />
      </div>
    </VisitScope>
  );
}

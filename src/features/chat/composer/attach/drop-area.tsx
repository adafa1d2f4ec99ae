import { type ReactNode, useEffect, useEffectEvent } from "react";
import type { Transferred } from "#features/media/composing/transferred.ts";
import { useVisitState } from "../../visit-scope.tsx";
import { joined } from "../drafts/drafts.ts";
import { ChatDropZone } from "./chat-drop-zone.tsx";
import { useAttach } from "./use-attach.ts";

interface DropAreaProps {
  /** What was dropped on the chat before it was open. */
  dropped: Transferred | undefined;
  children: ReactNode;
}

/** Around the whole conversation: files that are dropped on it or pasted are sent, and texts go into the message. */
export function DropArea({ dropped, children }: DropAreaProps) {
  const { app, conversation, draft } = useVisitState();
  const attach = useAttach();
  const send = (files: Transferred) => attach((roads, gates) => roads.sendDropped(gates, files));
  const sendFirst = useEffectEvent(send);
  useEffect(() => {
    if (!dropped) return;
    sendFirst(dropped);
    app.home.settlePane("dropped");
  }, [app, dropped]);
  return (
    <ChatDropZone
      conversation={conversation}
      onDrop={send}
      onPaste={(files) => attach((roads, gates) => roads.pasteMedia(gates, files))}
      onText={(text) => {
        draft.type(draft.text ? joined(draft.text, text) : text);
        draft.focus();
      }}
    >
      {children}
    </ChatDropZone>
  );
}

import { useEffect, useState } from "react";
import type { PageProps } from "#core/pages.ts";
import type { Conversation } from "#records/conversation.ts";
import type { Message } from "#records/message.ts";
import { useCloseWhenGone, useRevealTime } from "../viewer/use-closing.ts";
import { MediaViewerHeader } from "../viewer/viewer-header.tsx";
import { ViewerPage } from "../viewer/viewer-page.tsx";
import { InlineVideoPlayer } from "./inline-video-player.tsx";

interface VideoPlayerScreenProps extends PageProps {
  conversation: Conversation;
  message: Message;
  /** Of a view-once message, which has been burnt by now: what it held. */
  remains?: Message;
}

/** One video on a page of its own. A view-once one closes when it has played through and its time is over. */
export function VideoPlayerScreen({ conversation, message, remains, close }: VideoPlayerScreenProps) {
  const [playedOnce, setPlayedOnce] = useState(false);
  const [revealOver, setRevealOver] = useState(false);
  useCloseWhenGone(conversation, message, close);
  useRevealTime(message, () => setRevealOver(true));
  useEffect(() => {
    if (playedOnce && revealOver) close();
  }, [close, playedOnce, revealOver]);
  return (
    <ViewerPage
      label="Video"
      caption={remains?.text}
      header={<MediaViewerHeader message={message} convo={conversation} />}
    >
      <InlineVideoPlayer message={remains ?? message} onEnded={() => setPlayedOnce(true)} />
    </ViewerPage>
  );
}

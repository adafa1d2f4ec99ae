/*
 * Draws one page of the pager: a notice for an item that has left, a pending view for one that can
 * be neither shown nor streamed, or else the picture or video under its safety veil. What it shows
 * follows from the app's state, read anew as that changes. The page in sight also starts the
 * download of a film that plays from the relay, so that it goes on from a local file later.
 * Neighbouring pages are drawn but stay inactive.
 */
import { useEffect, useState } from "react";
import type { AppState } from "#core/hall.ts";
import { SafetyVeil, useVeil } from "#features/safety/safety-veil.tsx";
import { type Conversation, isGone } from "#records/conversation.ts";
import { isOver, type Message } from "#records/message.ts";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import type { Size } from "#ui/elements/bytes-picture.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { ProgressRing } from "#ui/elements/progress-ring.tsx";
import { Text } from "#ui/text/text.tsx";
import { SealedImage } from "../pictures/sealed-image.tsx";
import { InlineVideoPlayer } from "../playing/inline-video-player.tsx";
import { GalleryZoom } from "../viewer/gallery-zoom.tsx";
import { Broken } from "../viewer/viewer-page.tsx";
import styles from "./media-pager.module.css";
import { PagerPending } from "./pager-pending.tsx";

interface PagerPageProps {
  message: Message;
  conversation: Conversation | undefined;
  /** It is the page in sight, and not one of its neighbours. */
  current: boolean;
  showControls: boolean;
  onTap: () => void;
  onZoom: (zoomed: boolean) => void;
}

/** Whether it was deleted, unsent, used up or has expired since the pager was opened. */
export function hasLeft(
  { connection, conversations }: AppState,
  chat: Conversation | undefined,
  message: Message,
): boolean {
  const { deleted, viewed, viewOnce } = message;
  // A view-once item counts as gone once it has been viewed. Expiry is measured on the shared
  // clock.
  if (deleted || (viewOnce && viewed) || isOver(message, connection.sharedNow)) return true;
  // Without a chat, just the checks above apply.
  return chat !== undefined && (isGone(chat, message) || !conversations.has(chat));
}

export function PagerPage(props: PagerPageProps) {
  const { message, conversation, current, showControls, onTap } = props;
  const app = useAppState();
  // `chatChanges` isn't drawn. It is there to run the effect below again when the chat's revision
  // changes.
  const { left, local, streams, chatChanges } = useApp(({ media }) => ({
    left: hasLeft(app, conversation, message),
    local: media.files.isLocal(message),
    streams: media.stream.canStream(message),
    chatChanges: conversation?.rev,
  }));

  // biome-ignore lint/correctness/useExhaustiveDependencies: any change of the chat may have been one of this message
  useEffect(() => {
    if (conversation) app.aside("media_list_fail", app.media.lists.catchUp(conversation, message));
  }, [app, conversation, message, chatChanges, current]);

  // False for neighbours, so paging past a film doesn't download it, and false again once the file
  // is here.
  const playsFromRelay = current && streams && !local;
  const { veil: due, onShow } = useVeil(message, conversation?.contact.accountId);
  // A film that is here at last, and that the user is watching by then, isn't taken away for its check.
  const [watched, setWatched] = useState(false);
  // Set during the render, so that no frame shows the veil in between. The check of `watched` ends
  // it after one more render.
  if (playsFromRelay && due === "none" && !watched) setWatched(true);
  // A film streams with no veil due, so `watched` is set; its file arrives and `due` turns to
  // "pending", but it plays on. Any other veil is still shown. A film that was here from the start
  // never sets `watched` and waits for its check.
  const veil = watched && due === "pending" ? "none" : due;
  useEffect(() => {
    if (playsFromRelay && conversation)
      app.aside("download_fail", app.media.downloads.ensureMediaLocal(conversation, message));
  }, [app, conversation, message, playsFromRelay]);

  // The returns come after all hooks, which React needs in the same order on each render.
  if (left) return <PagerNotice onClick={onTap} />;
  if (!local && !streams) return <PagerPending message={message} conversation={conversation} onTap={onTap} />;
  // A veiled item is inactive even in sight, so a video is told not to play behind its veil.
  const active = current && veil === "none";
  return (
    <SafetyVeil veil={veil} onShow={onShow} testId={`veil-${message.id}`}>
      {message.mediaKind === "video" ? (
        <InlineVideoPlayer active={active} message={message} showControls={showControls} onTap={onTap} />
      ) : (
        <PagerImage {...props} current={active} />
      )}
    </SafetyVeil>
  );
}

function PagerImage({ message, current, onTap, onZoom }: PagerPageProps) {
  // Unknown until the image reports it through `onSize`; the zoom has no content size before that.
  const [size, setSize] = useState<Size>();
  const waiting = (
    <span className={styles.waiting}>
      <ProgressRing size={36} stroke={3} label="Loading…" />
    </span>
  );
  return (
    <GalleryZoom contentSize={size} active={current} paged onTap={onTap} onZoom={onZoom}>
      <SealedImage
        message={message}
        fit="contain"
        placeholder={waiting}
        fallback={<Broken />}
        onSize={setSize}
      />
    </GalleryZoom>
  );
}

/**
 * Still takes taps, so the controls can be hidden and shown on this page too.
 */
function PagerNotice(taps: { onClick: () => void }) {
  return (
    <div className={styles.notice} role="status" {...taps}>
      <Icon name="block" size={40} />
      <Text>This was deleted</Text>
    </div>
  );
}

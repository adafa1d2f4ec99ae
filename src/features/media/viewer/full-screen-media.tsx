/*
 * Shows one photo from its bytes, zoomable, on a full page. The bytes pass through `admitPicture`
 * first, and whatever comes back is drawn inside `GalleryZoom`, with `Broken` in its place if
 * there is nothing. The drawn picture reports its size, which goes back up into `GalleryZoom` so
 * that panning knows the edges. Two hooks are handed `close` as well, so the page can end without
 * a tap.
 */
import { useMemo, useState } from "react";
import type { PageProps } from "#core/pages.ts";
import type { Conversation } from "#records/conversation.ts";
import { admitPicture } from "#records/media/picture.ts";
import type { Message } from "#records/message.ts";
import { BytesPicture, type Size } from "#ui/elements/bytes-picture.tsx";
import { GalleryZoom } from "./gallery-zoom.tsx";
import { useCloseWhenGone, useMayClose, useRevealTime } from "./use-closing.ts";
import { MediaViewerHeader } from "./viewer-header.tsx";
import { Broken, ViewerPage } from "./viewer-page.tsx";

interface FullScreenMediaProps extends PageProps {
  conversation: Conversation;
  message: Message;
  /** A view-once message has neither its file nor its text any more when it is shown. */
  bytes: Uint8Array;
  caption: string;
}

/** A photo from memory, on a page of its own. */
export function FullScreenMedia({ conversation, message, bytes, caption, close }: FullScreenMediaProps) {
  // Keyed on the array itself, so the same bytes aren't admitted anew each time `size` or
  // `mayClose` changes.
  const picture = useMemo(() => admitPicture(bytes, "message"), [bytes]);
  const [size, setSize] = useState<Size>();
  // Until this is true a single tap does nothing, as `GalleryZoom` then gets no `onTap`.
  const mayClose = useMayClose();
  useCloseWhenGone(conversation, message, close);
  useRevealTime(message, close);
  return (
    <ViewerPage
      label="Photo"
      caption={caption}
      header={<MediaViewerHeader message={message} convo={conversation} />}
    >
      <GalleryZoom contentSize={size} onTap={mayClose ? close : undefined}>
        {picture ? (
          <BytesPicture bytes={picture} fit="contain" broken={<Broken />} onSize={setSize} />
        ) : (
          <Broken />
        )}
      </GalleryZoom>
    </ViewerPage>
  );
}

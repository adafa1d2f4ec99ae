import type { AppState } from "#core/hall.ts";
import { openChatMediaPager } from "#features/media/pager/open-pager.ts";
import type { Conversation } from "#records/conversation.ts";
import type { Message } from "#records/message.ts";
import { attempt } from "#ui/attempt.ts";
import { lazyView } from "#ui/lazy-view.tsx";
import type { Place } from "#ui/over/place.ts";
import { deleteFlowFor } from "../actions/delete.tsx";

export const FullScreenMedia = lazyView(
  () => import("#features/media/viewer/full-screen-media.tsx"),
  "FullScreenMedia",
);
export const VideoPlayerScreen = lazyView(
  () => import("#features/media/playing/video-player-screen.tsx"),
  "VideoPlayerScreen",
);

/** Whether a tap shows it on a page. A received view-once message has a way of its own, which burns it. */
export function canOpen({ media }: AppState, message: Message): boolean {
  const { deleted, mine, viewOnce } = message;
  if (deleted || (viewOnce && !mine)) return false;
  return media.files.isLocal(message) || media.stream.canStream(message);
}

/** In the pager, among the chat's other photos and videos. With `videoAlone`, a video has a page to itself. */
export function openMedia(
  here: Place,
  conversation: Conversation,
  message: Message,
  videoAlone = false,
): void {
  const { app, layer } = here;
  if (!canOpen(app, message)) return;
  if (videoAlone && message.mediaKind === "video")
    app.pages.open(VideoPlayerScreen, { conversation, message }, { layer });
  else
    attempt(here, () =>
      openChatMediaPager(here, conversation, message, (there, item) =>
        deleteFlowFor(there, { conversation, message: item }),
      ),
    );
}

/**
 * For a tap on what is held or gone. The mark that was tapped shows how it goes. What the disk has no room for comes by itself once there
 * is some, so that leads to where files are deleted.
 */
export function fetchMedia(here: Place, conversation: Conversation, message: Message): void {
  const { downloads, lists } = here.app.media;
  if (downloads.stateOf(message) === "noRoom") lists.makeRoom();
  else attempt(here, () => downloads.ensureMediaLocal(conversation, message));
}

import { type Conversation, isGone } from "#records/conversation.ts";
import type { Message } from "#records/message.ts";
import { lazyView } from "#ui/lazy-view.tsx";
import type { Place } from "#ui/over/place.ts";
import type { DeleteMedia } from "../viewer/menu-verbs.ts";
import type { MediaPagerProps } from "./media-pager.tsx";
import { isPagerMedia } from "./pager-list.ts";

const MediaPagerScreen = lazyView(() => import("./media-pager.tsx"), "MediaPagerScreen");

/** Done when it is closed. */
export async function openMediaPager({ app, layer }: Place, props: MediaPagerProps): Promise<void> {
  // A double click asks twice before the first has covered what was clicked.
  if (props.items.length === 0 || app.pages.isOpen(MediaPagerScreen)) return;
  await app.pages.open<MediaPagerProps>(MediaPagerScreen, props, { layer }).answer;
}

/** With all photos and videos of the chat. One that isn't listed among them, such as a sticker, is shown alone. */
export async function openChatMediaPager(
  here: Place,
  conversation: Conversation,
  tapped: Message,
  onDelete?: DeleteMedia,
): Promise<void> {
  const { conversations, media } = here.app;
  // A view-once picture would be seen here without being used up.
  if (tapped.viewOnce && !tapped.mine) return;
  const listed = (await media.lists.loadConversationMedia(conversation)).filter(isPagerMedia);
  if (here.gone || !conversations.has(conversation) || isGone(conversation, tapped)) return;
  const initialIndex = listed.findIndex(({ id }) => id === tapped.id);
  const items = initialIndex < 0 ? [tapped] : listed;
  await openMediaPager(here, { items, initialIndex, convoOf: () => conversation, onDelete });
}

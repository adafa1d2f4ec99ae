/*
 * Opens a tapped photo or video in the full pager, with its neighbours from the grouped list
 * around it. The groups are flattened in display order, a window is cut around the tapped item,
 * and its messages are loaded and filtered to what the pager can show. A map from message to chat
 * then serves the pager for its order, its lookups and its deletions.
 */
import { whatElseGoes } from "#features/messaging/messages/what-else-goes.tsx";
import type { DataItem } from "#records/cards/data-item.ts";
import { velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import type { Place } from "#ui/over/place.ts";
import { openMediaPager } from "../pager/open-pager.ts";
import { isPagerMedia } from "../pager/pager-list.ts";
import type { DeleteMedia } from "../viewer/menu-verbs.ts";
import { removedHereOnly } from "./bulk-actions.ts";
import type { DataGroup } from "./grouping.ts";

/** The pager holds whole messages, so it gets at most so many on each side of the tapped one. */
const reach = 500;

/** Opens an item in the viewer, which pages in the order that the user sees. */
export async function openPager(here: Place, groups: readonly DataGroup[], tapped: DataItem): Promise<void> {
  const { conversations, media, messages } = here.app;
  const all = groups.flatMap(({ entries }) => entries);
  const at = all.indexOf(tapped);
  // Item 700 gives the slice from 200 up to but not including 1201. The lower bound is held at 0,
  // as a negative start would count from the end.
  const near = await media.data.messagesOf(all.slice(Math.max(0, at - reach), at + reach + 1));
  const shown = near.filter(({ message }) => isPagerMedia(message));
  // Loading and filtering can shift positions, so the tapped item is found again by chat and
  // message id.
  const initialIndex = shown.findIndex(
    ({ convo, message }) => convo.contact.id === tapped.chat && message.id === tapped.id,
  );
  // The place may have closed during the loading, and the tapped item may no longer be there or
  // may not suit the pager.
  if (initialIndex < 0 || here.gone) return;
  // Keyed by the message objects themselves, so later lookups need the same objects and not
  // copies. The keys keep the order of `shown`, which `initialIndex` counts on.
  const chats = new Map(shown.map(({ convo, message }) => [message, convo]));

  const onDelete: DeleteMedia = async (pager, message) => {
    const chat = chats.get(message);
    if (!chat) return false;
    const isSure = await velmuraConfirm(pager, {
      icon: "deleteOutline",
      title: message.mediaKind === "video" ? "Delete this video?" : "Delete this photo?",
      body: removedHereOnly,
      extra: await whatElseGoes(pager, { chat: chat.contact.id, messages: [message] }),
      confirmLabel: "Delete",
      danger: true,
    });
    // The chat is checked again because it may have gone while the dialog was open. False tells
    // the pager that nothing was deleted.
    if (!isSure || !conversations.has(chat)) return false;
    await messages.deleteForMe(chat, message, { single: true });
    return true;
  };
  await openMediaPager(here, {
    items: [...chats.keys()],
    initialIndex,
    convoOf: (one) => chats.get(one),
    onDelete,
  });
}

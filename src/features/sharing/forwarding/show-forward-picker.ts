import type { Conversation } from "#records/conversation.ts";
import { MediaAlbum, messagesOf } from "#records/media/media-album.ts";
import type { Message } from "#records/message.ts";
import { lazyView } from "#ui/lazy-view.tsx";
import type { Place } from "#ui/over/place.ts";
import { showVelmuraModal } from "#ui/over/sheets/sheets.tsx";
import type { Extra } from "./forward-all.ts";
import type { Source } from "./forwarding.ts";

const ForwardSheet = lazyView(() => import("./forward-sheet.tsx"), "ForwardSheet");

/** For what a viewer or a card shows: this message alone. */
export function showForwardPicker(
  here: Place,
  conversation: Conversation | undefined,
  message: Message,
): Promise<void> {
  return showForwardPickerMulti(here, [{ conversation, messages: [message] }]);
}

/** For a bubble, which stands for its whole album. */
export function forwardBubble(
  here: Place,
  { conversation, message }: { conversation: Conversation; message: Message },
): Promise<void> {
  return showForwardPickerMulti(here, [{ conversation, messages: here.app.media.albums.albumOf(message) }]);
}

/** Asks for the chats, forwards all sources to each, and tells how it went. */
export async function showForwardPickerMulti(
  here: Place,
  sources: readonly Source[],
  { title = "Forward to", ...extra }: Extra & { title?: string } = {},
): Promise<void> {
  if (sources.length === 0 && !extra.extraText?.trim()) return;
  const targets = await showVelmuraModal<{ title: string }, Conversation[]>(here, ForwardSheet, { title });
  if (!targets) return;
  await here.app.media.handovers.during(async () => {
    const { forwardAll } = await import("./forward-all.ts");
    await forwardAll(here, targets, sources, extra);
  });
}

/** What is forwarded: messages of a chat, in their order. Those of an album stay together. */
export function sourcesOf(conversation: Conversation, messages: readonly Message[]): Source[] {
  return MediaAlbum.rows(messages).map((row) => ({ conversation, messages: messagesOf(row) }));
}

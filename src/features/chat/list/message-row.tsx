/*
 * Draws one row of the chat, a single message or an album, as a selectable bubble. A parent's
 * redraw gets through only if the row's messages differ, while state read through the hooks can
 * redraw it by itself. Replies, jumps and long presses go back to the visit's draft, list and
 * selection.
 */
import { memo } from "react";
import { openQuotedPhoto } from "#features/people/pictures/open-avatar.ts";
import { type DisplayRow, messagesOf } from "#records/media/media-album.ts";
import { isProfilePhotoWire } from "#records/profile-photo-wire.ts";
import { useApp } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { Bubble } from "../bubble/bubble.tsx";
import { Selectable } from "../selection/selectable.tsx";
import { useChatPlace, useVisit, useVisitState } from "../visit-scope.tsx";

/** Is drawn again only when one of its messages has changed, or how it is marked. */
export const MessageRow = memo(function MessageRow({ row }: { row: DisplayRow }) {
  const { conversation, draft, hits, list, selection } = useVisitState();
  const here = useChatPlace();
  const messages = messagesOf(row);
  // The memo compares messages by identity, so a change inside one shows only here: revs 3 and 4
  // give 7, then 8 once the second becomes 5.
  useApp(() => messages.reduce((sum, { rev }) => sum + rev, 0));
  const marks = useVisit(() => ({
    highlighted: messages.some(({ id }) => id === list.highlightId),
    searchHit: messages.some(({ id }) => hits.hitIds.has(id)),
    selecting: selection.selecting,
  }));

  function jumpTo(target: string | undefined): void {
    if (!isProfilePhotoWire(target)) void list.jumpToMessage(target);
    else attempt(here, () => openQuotedPhoto(here, conversation, target, (quote) => draft.armReply(quote)));
  }

  return (
    <Selectable row={row}>
      <Bubble
        {...marks}
        conversation={conversation}
        message={row.message}
        album={row.album}
        albumCount={row.albumCount}
        albumGone={row.albumGone}
        onReply={(message) => draft.armReply(message)}
        onJumpTo={jumpTo}
        onLongPress={row.message.system ? undefined : () => selection.toggleRow(row)}
      />
    </Selectable>
  );
}, sameRow);

/**
 * A rebuilt row with the same message objects in the same order counts as unchanged. Without the
 * length check, an album growing from two to three would pass, since `every` walks only the old
 * ones.
 */
function sameRow({ row: a }: { row: DisplayRow }, { row: b }: { row: DisplayRow }): boolean {
  const before = messagesOf(a);
  const now = messagesOf(b);
  return before.length === now.length && before.every((message, index) => message === now[index]);
}

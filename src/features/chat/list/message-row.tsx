import { memo } from "react";
import { type DisplayRow, messagesOf } from "#records/media-album.ts";
import { useApp } from "#ui/app-scope.tsx";
import { Bubble } from "../bubble/bubble.tsx";
import { Selectable } from "../selection/selectable.tsx";
import { useVisit, useVisitState } from "../visit-scope.tsx";

/** Is drawn again only when one of its messages has changed, or how it is marked. */
export const MessageRow = memo(function MessageRow({ row }: { row: DisplayRow }) {
  const { conversation, draft, hits, list, selection } = useVisitState();
  const messages = messagesOf(row);
  useApp(() => messages.reduce((sum, { rev }) => sum + rev, 0));
  const marks = useVisit(() => ({
    highlighted: messages.some(({ id }) => id === list.highlightId),
    searchHit: messages.some(({ id }) => hits.hitIds.has(id)),
    selecting: selection.selecting,
  }));
  return (
    <Selectable row={row}>
      <Bubble
        {...marks}
        conversation={conversation}
        message={row.message}
        album={row.album}
        albumCount={row.albumCount}
        onReply={(message) => draft.armReply(message)}
        onJumpTo={(id) => list.jumpToMessage(id)}
        onLongPress={row.message.system ? undefined : () => selection.toggleRow(row)}
      />
    </Selectable>
  );
}, sameRow);

function sameRow({ row: a }: { row: DisplayRow }, { row: b }: { row: DisplayRow }): boolean {
  const [before, now] = [messagesOf(a), messagesOf(b)];
  return before.length === now.length && before.every((message, index) => message === now[index]);
}

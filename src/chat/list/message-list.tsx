/*
 * Draws the conversation's rows oldest first, each as a bubble in its own box, and hands what the
 * user does back to the visit: a reply arms the draft, a long press toggles the row unless it is a
 * system message.
 */
import { rowKey } from "../../records/media-album.ts";
import { useApp } from "../../ui/app-scope.tsx";
import { Bubble } from "../bubble/bubble.tsx";
import { Selectable } from "../selection/selectable.tsx";
import { useVisit, useVisitState } from "../visit-scope.tsx";

/** The messages, the newest at the bottom. */
export function MessageList() {
  const { conversation, draft, list, selection } = useVisitState();
  // The value goes unused, but selecting it redraws the list when `rev` rises; `useVisitState`
  // alone wouldn't.
  useApp(() => conversation.rev);
  const selecting = useVisit(({ selection }) => selection.selecting);
  return (
    <div style={{ flex: 1, overflowY: "auto", padding: 12 }}>
      {list.rows.map((row) => (
        <Selectable key={rowKey(row)} row={row}>
          <Bubble
            {...{ conversation, selecting }}
            message={row.message}
            album={row.album}
            albumCount={row.albumCount}
            highlighted={false}
            searchHit={false}
            onReply={(message) => draft.armReply(message)}
            onJumpTo={() => {}}
            onLongPress={row.message.system ? undefined : () => selection.toggleRow(row)}
          />
        </Selectable>
      ))}
    </div>
  );
}

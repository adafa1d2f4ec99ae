/*
 * Draws recordings, call notes and attachments as one list, mixed by time. For each kind `sources`
 * holds how its items are found and which row draws them. `CallRecordsList` puts the same query to
 * every kind, marks the items with their kind and sorts them together, and the mark later picks
 * the row.
 */
import type { ComponentType } from "react";
import type { AppState } from "#core/hall.ts";
import { useAppData } from "#ui/app-scope.tsx";
import { RowsInSight } from "#ui/lists/rows-in-sight.tsx";
import { IconOrb } from "#ui/settings/icon-orb.tsx";
import { Text } from "#ui/text/text.tsx";
import { CallAttachmentsRow } from "../notes/attachments-row.tsx";
import { CallNoteRow } from "../notes/note-row.tsx";
import { CallRecordingRow } from "./recording-row.tsx";
import { type RecordsQuery, recordingsFor } from "./recording-texts.ts";
import styles from "./records-list.module.css";

/** A kind of thing that calls leave behind. */
interface RecordsSource {
  /** By its id, with the time under which it stands. */
  itemsFor(app: AppState, query: RecordsQuery): readonly { id: string; ts: number }[];
  /**
   * The `name` is the `id` that `itemsFor` of the same kind gave, so the two have to agree on what
   * it means.
   */
  Row: ComponentType<{ name: string; tabIndex: number }>;
}

/** A feature adds its kind here. */
const sources = {
  rec: {
    itemsFor: (app, query) =>
      recordingsFor(app, query).map((id) => ({ id, ts: app.calls.recordings.get(id)?.ts ?? 0 })),
    Row: CallRecordingRow,
  },
  note: {
    // Orphaned notes have no place in the list of a single call, so they appear only when all
    // calls are shown.
    itemsFor: ({ calls }, { onlyCall }) =>
      onlyCall === undefined ? calls.notes.orphanCallNotes.map(([id, { ts }]) => ({ id, ts })) : [],
    Row: CallNoteRow,
  },
  files: { itemsFor: attachmentsFor, Row: CallAttachmentsRow },
} satisfies Record<string, RecordsSource>;

/**
 * `satisfies` keeps the literal keys, so this is `rec`, `note` or `files`, and a new entry in
 * `sources` widens it by itself.
 */
type Kind = keyof typeof sources;

/** All that calls have left on this device, or what one of them has, the newest first. */
export function CallRecordsList({ search, onlyCall }: RecordsQuery) {
  // The kind also keeps the keys of rows apart: a recording and a note that both had the id `5`
  // would be `rec-5` and `note-5`.
  const items = useAppData((app) =>
    (Object.keys(sources) as Kind[])
      .flatMap((kind) => sources[kind].itemsFor(app, { search, onlyCall }).map((item) => ({ ...item, kind })))
      .sort((a, b) => b.ts - a.ts),
  );
  if (items.length === 0) return <Nothing ofCall={onlyCall !== undefined} />;
  return (
    <div className={styles.scroller} data-scrolls>
      <RowsInSight name="Records" items={items} keyOf={({ id, kind }) => `${kind}-${id}`}>
        {({ id, kind }, tabIndex) => {
          const { Row } = sources[kind];
          return <Row name={id} tabIndex={tabIndex} />;
        }}
      </RowsInSight>
    </div>
  );
}

/** By the ids of their calls. The series of a group's recording ends with that id. */
function attachmentsFor({ calls, contacts, conversations }: AppState, { onlyCall, search }: RecordsQuery) {
  const wanted = search.trim().toLowerCase();
  return [...calls.attachments.all].flatMap(([id, attachments]) => {
    // The first attachment stands for the whole call when its chat is looked up.
    const chat = conversations.byId(attachments[0]?.convo ?? "");
    // Without a chat the name is empty, and then only an empty search finds the call.
    const name = chat ? contacts.contactDisplay(chat.contact).toLowerCase() : "";
    // For the series `g:G:7` the attachments under `7` are meant. The colon in the comparison
    // keeps those of `7` out of the series `g:G:17`.
    const isMeant = onlyCall === undefined || onlyCall === id || onlyCall.endsWith(`:${id}`);
    if (!isMeant || attachments.length === 0 || !name.includes(wanted)) return [];
    // The newest attachment decides where the call stands. With none, `Math.max` would give
    // `-Infinity`, which is why empty lists are turned away before.
    return [{ id, ts: Math.max(...attachments.map(({ ts }) => ts)) }];
  });
}

function Nothing({ ofCall }: { ofCall: boolean }) {
  if (ofCall)
    return (
      <div className={styles.nothing}>
        <Text data-testid="call-records-none-for-call">Nothing was recorded or shared during this call.</Text>
      </div>
    );
  return (
    <div className={styles.nothing}>
      <IconOrb name="fiberManualRecord" size={64} />
      <Text as="p">
        Call recordings live here. A call can be recorded only when the other side allows it, every time.
      </Text>
    </div>
  );
}

/*
 * Shows the entries it is given as rows to tick, narrowed by kind, and closes with the ids that
 * were picked. The kind on show and the picks are kept apart: changing the kind hides rows but
 * leaves their ticks, so picks can be gathered over several kinds. The button counts and hands
 * over all picks, also those that are out of view at that moment.
 */
import { useState } from "react";
import type { PageProps } from "#core/pages.ts";
import { useAppState } from "#ui/app-scope.tsx";
import { VelmuraButton } from "#ui/elements/buttons/buttons.tsx";
import { verbatim } from "#ui/language/lang.ts";
import { useLang } from "#ui/language/lang-scope.tsx";
import { RowsInSight } from "#ui/lists/rows-in-sight.tsx";
import { TickRow } from "#ui/lists/tick-row.tsx";
import { Text } from "#ui/text/text.tsx";
import { V4FilterCapsule } from "../elements/forms/choosers.tsx";
import { V4Hairline } from "../elements/forms/rules.tsx";
import styles from "./delete-sheet.module.css";
import { notifFilters } from "./filters.ts";
import type { NotifEntry } from "./notif-entry.ts";
import { notifTimeLabel } from "./notif-when.ts";

/**
 * Chat requests aren't entries of this list, so a capsule for them would always lead to an empty
 * one.
 */
const kinds = notifFilters.filter(({ value }) => value !== "requests");
/**
 * Stands outside the component so that it stays the same function at each drawing.
 */
const idOf = ({ id }: NotifEntry) => id;

interface DeleteSheetProps {
  entries: readonly NotifEntry[];
}

/** Lets the user pick notifications, and closes with their ids. */
export function DeleteSheet({ entries, close }: DeleteSheetProps & PageProps<ReadonlySet<string>>) {
  const lang = useLang();
  const { clock } = useAppState();
  const [kind, setKind] = useState("all");
  const [picked, setPicked] = useState<ReadonlySet<string>>(new Set());
  // Decides what the user sees and what "Select all" acts on, not what will be deleted.
  const shown = entries.filter((entry) => kind === "all" || entry.kind === kind);
  // The check of the length is needed because `every` is true for an empty list, which would show
  // the box as ticked.
  const isAll = shown.length > 0 && shown.every(({ id }) => picked.has(id));

  // Adds or removes just the given ids and leaves the others. With 2 likes picked and 3 replies on
  // show, "Select all" gives 5 picks, and a second tap on it brings them back to 2.
  function pick(ids: readonly string[], isPicked: boolean): void {
    // A copy, because React draws anew only when it gets another object than before.
    const next = new Set(picked);
    for (const id of ids)
      if (isPicked) next.add(id);
      else next.delete(id);
    setPicked(next);
  }

  return (
    <div>
      <div className={styles.kinds}>
        {kinds.map(({ label, value }) => (
          <V4FilterCapsule
            key={value}
            label={label}
            selected={value === kind}
            onTap={() => setKind(value)}
            testId={`v4-notif-del-kind-${value}`}
          />
        ))}
      </div>
      <TickRow
        leading={null}
        name={lang.tx("Select all")}
        ticked={isAll}
        barred={shown.length === 0}
        tabIndex={0}
        onToggle={() => pick(shown.map(idOf), !isAll)}
        testId="v4-notif-del-all"
      />
      <V4Hairline />
      {shown.length === 0 ? (
        <Text as="p" className={styles.none}>
          None of this kind.
        </Text>
      ) : (
        <div key={kind} className={styles.entries} data-scrolls>
          <RowsInSight name="Notifications" items={shown} keyOf={idOf}>
            {({ at, id, title }, tabIndex) => (
              <TickRow
                leading={null}
                name={lang.say(title)}
                lines={2}
                note={verbatim(notifTimeLabel(at, clock.now(), lang))}
                ticked={picked.has(id)}
                tabIndex={tabIndex}
                onToggle={() => pick([id], !picked.has(id))}
                testId={`v4-notif-del-${id}`}
              />
            )}
          </RowsInSight>
        </div>
      )}
      <div className={styles.go}>
        <VelmuraButton
          label={picked.size === 1 ? "Delete 1" : ["Delete {0}", picked.size]}
          icon="deleteOutline"
          kind="danger"
          onPressed={picked.size > 0 ? () => close(picked) : undefined}
          testId="v4-notif-del-go"
        />
      </div>
    </div>
  );
}

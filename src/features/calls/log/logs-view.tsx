/*
 * Shows the call log as a list that can be searched and filtered, and offers to export or clear
 * it. Entries are narrowed first by the search and then by the bucket of the chosen filter, and
 * `CallRow` draws those that remain. A spotlight from outside names one call to scroll to and
 * light up, and a new one resets the filter. Rows are keyed by the entry objects themselves, so
 * the list relies on the log keeping the same object for the same call.
 */
import { useLayoutEffect, useMemo, useRef, useState } from "react";
import { searchable } from "#core/searchable.ts";
import type { CallLogEntry } from "#records/conversation.ts";
import { useApp } from "#ui/app-scope.tsx";
import { GlassCard } from "#ui/elements/cards.tsx";
import { FilteredList } from "#ui/elements/choosers/filtered-list.tsx";
import type { IconName } from "#ui/elements/icons/icon.tsx";
import { noClickYet } from "#ui/gestures/no-click-yet.tsx";
import { tr } from "#ui/language/tr.ts";
import { RowsInSight } from "#ui/lists/rows-in-sight.tsx";
import { velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import type { Place } from "#ui/over/place.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { MenuButton } from "#ui/over/popups/menu-button.tsx";
import type { MenuItem } from "#ui/over/popups/popup-menu.tsx";
import { IconOrb } from "#ui/settings/icon-orb.tsx";
import { Text } from "#ui/text/text.tsx";
import { useTheme } from "#ui/theme/themed.tsx";
import { exportCallLog } from "./call-log-export.ts";
import { CallRow } from "./call-row.tsx";
import { type Bucket, bucketOf } from "./call-texts.ts";
import styles from "./calls-screen.module.css";
import type { CallsViewProps } from "./use-calls-view.ts";

/**
 * The chosen filter is kept as an index into this list, and 0 must stay "All", since a new
 * spotlight falls back to it.
 */
const filters: readonly { bucket?: Bucket; label: string; icon: IconName }[] = [
  { label: "All", icon: "call" },
  { bucket: "incoming", label: "Incoming", icon: "callReceived" },
  { bucket: "outgoing", label: "Outgoing", icon: "callMade" },
  { bucket: "missed", label: "Missed", icon: "callMissed" },
  { bucket: "cancelled", label: "Cancelled", icon: "callEnd" },
];

/** Every call that this device has placed or received. */
export function LogsView(props: CallsViewProps) {
  // Once the last entry is gone `CallList` is unmounted, and its filter and keys go with it; the
  // search text is held outside and comes in as a prop.
  const isEmpty = useApp(({ calls }) => calls.log.entries.length === 0);
  return isEmpty ? <NoCalls /> : <CallList {...props} />;
}

function CallList({ spotlight, isLit, search, onSearch }: CallsViewProps) {
  // `since` is the spotlight for which the filter was last reset. Setting state during rendering
  // makes React render again before the children, and as both are then equal it happens once for
  // each spotlight.
  const [{ filter, since }, narrow] = useState({ filter: 0, since: spotlight });
  // The filter could hide the call that is to be shown.
  if (since !== spotlight) narrow({ filter: 0, since: spotlight });
  const wanted = searchable(search.trim());
  // Wrapped, so that it is compared as a list and not by its items: an entry is corrected in place.
  const { entries } = useApp(({ calls }) => ({ entries: calls.log.entries }));
  // Names are looked up inside the selector, so a changed name can change what is found. Both
  // sides pass through `searchable`, and a search of blanks alone keeps every entry.
  const found = useApp(({ calls }) =>
    entries.filter(({ peer }) => !wanted || searchable(calls.log.nameOf(peer)).includes(wanted)),
  );
  // Also counts for the filter buttons, from what the search has left: 41 calls with 1 missed show
  // 41 at "All" and 1 at "Missed", whichever is chosen.
  const inBucket = (bucket: Bucket | undefined) =>
    found.filter((call) => !bucket || bucketOf(call) === bucket);
  const shown = inBucket(filters[filter]?.bucket);
  const keyOf = useEntryKeys();
  const rows = useRef<HTMLDivElement>(null);
  const before = useRef(entries);
  // A call that was missed without a ring moves the others, and a click that is on its way would ring a neighbour.
  useLayoutEffect(() => {
    // Compares the arrays by identity: an entry corrected in place does not hold up clicks, a new
    // array does. On the first run both are the same. A layout effect is used because it runs
    // before the browser paints the moved rows.
    if (before.current !== entries) noClickYet(rows.current);
    before.current = entries;
  }, [entries]);

  // The choice of a filter keeps `since`, or the check above would reset it at once. An empty
  // result blames the search only if there is one.
  return (
    <FilteredList
      search={{ hint: "Search :Handles", value: search, onChange: onSearch }}
      filters={{
        items: filters.map(({ bucket, ...look }) => ({ ...look, count: inBucket(bucket).length })),
        selected: filter,
        onSelect: (filter) => narrow({ filter, since }),
        keyPrefix: "calls-filter",
      }}
      none={shown.length > 0 ? undefined : search ? "No calls match." : "No calls here yet."}
      note="Call history lives only on this device — encrypted, never synced."
    >
      <div ref={rows}>
        <RowsInSight name="Calls" items={shown} keyOf={keyOf} scrollTo={isLit ? spotlight : undefined}>
          {(entry, tabIndex) => (
            <CallRow entry={entry} tabIndex={tabIndex} highlighted={isLit && entry === spotlight?.item} />
          )}
        </RowsInSight>
      </div>
    </FilteredList>
  );
}

/** Gives each entry a key. A new one has no id yet, and two calls of one person may have the same time. */
function useEntryKeys(): (entry: CallLogEntry) => string {
  // Keys are counted up as entries are first met: "0", "1", and "0" again for the first. They stay
  // the same when an entry's fields change, and the weak map does not keep removed entries alive.
  // Empty dependencies keep the one map for as long as the list is mounted.
  return useMemo(() => {
    const keys = new WeakMap<CallLogEntry, string>();
    let count = 0;
    return (entry) => {
      const key = keys.get(entry) ?? `${count++}`;
      keys.set(entry, key);
      return key;
    };
  }, []);
}

function NoCalls() {
  const { brand } = useTheme().colors;
  return (
    <div className={styles.empty}>
      <GlassCard inset={16} radius={12} edge={brand} raised={false}>
        <div className={styles.direct}>
          <IconOrb name="swapCalls" size={52} />
          <div>
            <Text as="h2">{tr("p2p_title")}</Text>
            <Text as="p">{tr("p2p_body")}</Text>
          </div>
        </div>
      </GlassCard>
      <div className={styles.middle}>
        <IconOrb name="call" size={72} />
        <Text as="h2">{tr("no_recent_calls")}</Text>
        <Text as="p">{tr("start_from_chat")}</Text>
      </div>
    </div>
  );
}

type Action = (here: Place) => Promise<void>;

const exportItem: MenuItem<Action> = {
  value: exportCallLog,
  icon: "iosShare",
  tone: "accent",
  label: "Export call logs",
};
/**
 * `confirmClear` can be named here, above its declaration, because function declarations are
 * hoisted.
 */
const clearItem: MenuItem<Action> = {
  value: confirmClear,
  icon: "deleteSweepOutlined",
  tone: "danger",
  label: "Clear call history",
};

export function LogsMenu() {
  const isEmpty = useApp(({ calls }) => calls.log.entries.length === 0);
  const here = usePlace();
  // Clearing is offered only while there are entries; the export stays available for an empty log.
  // The chosen item's value is itself the function to run, and it is given the place of this menu.
  return (
    <MenuButton
      size={22}
      entries={() => (isEmpty ? [exportItem] : [exportItem, clearItem])}
      onChosen={(action) => action(here)}
      testId="calls-menu"
    />
  );
}

async function confirmClear(here: Place): Promise<void> {
  const sure = await velmuraConfirm(here, {
    icon: "deleteSweepOutlined",
    title: "Clear call history?",
    body: "Removes every entry from this device. This only affects your own log.",
    confirmLabel: "Clear",
    danger: true,
  });
  // An emptied log makes `LogsView` change to `NoCalls`, and the menu drops its item for clearing.
  if (sure) await here.app.calls.log.clearCallLog();
}

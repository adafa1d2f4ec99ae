/*
 * Offers two menus for the list of pings: one narrows it, the other groups and orders it. Neither
 * keeps state here; both read the section and write back through its `choose`, handing over just
 * the part that changes. A set `scope` takes away the entries that deal with handles and adds a
 * button to reset it.
 */
import bar from "#features/media/data/data-hub.module.css";
import { ScopeReset } from "#features/media/data/data-hub-actions.tsx";
import { type HubSort, hubSorts } from "#features/media/data/grouping.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { MenuButton, marked } from "#ui/over/popups/menu-button.tsx";
import type { MenuEntry } from "#ui/over/popups/popup-menu.tsx";
import { Text } from "#ui/text/text.tsx";
import { showPingHandlesPicker } from "./handles-picker.tsx";
import { type PingFilter, type PingSort, pingsShown } from "./listing.ts";
import type { PingsSection } from "./use-pings-section.ts";

const filters = [
  { value: "upcoming", label: "Upcoming", icon: "schedule" },
  { value: "done", label: "Done", icon: "taskAlt" },
  { value: "all", label: "All Pings", icon: "notifications" },
] as const;

const sorts = [
  { value: "soonest", label: "Soonest first", icon: "arrowUpward" },
  { value: "latest", label: "Latest first", icon: "arrowDownward" },
] as const;

/** The controls in the bar of the Data tab while it shows the pings. */
export function PingMenus({ section }: { section: PingsSection }) {
  const here = usePlace();
  const { all, choose, filter, grouping, handles, scope, sort } = section;
  // "upcoming" is the resting state. Picked handles light the button as well, even while that
  // filter stands.
  const isNarrowed = filter !== "upcoming" || handles.size > 0;

  function filterEntries(): MenuEntry<PingFilter | "handles">[] {
    // Each count is what the list would hold under that filter, with the rest of the section as it
    // stands but without the search text.
    const entries = filters.map((entry) => ({
      ...entry,
      ...marked(entry.value, filter),
      after: <span>{pingsShown(all, { ...section, filter: entry.value, query: "" }).length}</span>,
      testId: `ping-filter-${entry.value}`,
    }));
    if (scope !== undefined) return entries;
    // An empty set means no narrowing, so it reads "All"; three picked handles read "3".
    const after = <Text>{handles.size === 0 ? "All" : String(handles.size)}</Text>;
    return [
      ...entries,
      {
        value: "handles",
        label: "By :Handles…",
        icon: "alternateEmail",
        weight: 500,
        after,
        testId: "ping-filter-handles",
      },
    ];
  }

  async function narrow(choice: PingFilter | "handles"): Promise<void> {
    if (choice !== "handles") return choose({ filter: choice });
    const picked = await showPingHandlesPicker(here, handles);
    // A picker that gives nothing back leaves the handles as they were. An empty set is truthy, so
    // picking none is still applied and lifts the narrowing.
    if (picked) choose({ handles: picked });
  }

  // One menu holds two independent choices, each with its own mark: the grouping above the divider
  // and the order below. `onChosen` tells them apart by value alone, so no grouping may be called
  // "soonest" or "latest".
  const sortEntries = (): MenuEntry<HubSort | PingSort>[] => [
    ...(Object.keys(hubSorts) as HubSort[])
      .filter((value) => value !== "handle" || scope === undefined)
      .map((value) => ({ ...hubSorts[value], ...marked(value, grouping), testId: `ping-group-${value}` })),
    "divider",
    ...sorts.map((entry) => ({ ...entry, ...marked(entry.value, sort), testId: `ping-sort-${entry.value}` })),
  ];

  return (
    <div className={bar.actions}>
      <MenuButton
        label="Filter"
        icon={isNarrowed ? "filterAlt" : "filterList"}
        isLit={isNarrowed}
        entries={filterEntries}
        onChosen={narrow}
        testId="ping-filter"
      />
      <MenuButton
        label="Sort"
        icon="sort"
        isLit={grouping !== "date" || sort !== "soonest"}
        entries={sortEntries}
        onChosen={(value) =>
          choose(value === "soonest" || value === "latest" ? { sort: value } : { grouping: value })
        }
        testId="ping-sort"
      />
      {scope !== undefined && <ScopeReset />}
    </div>
  );
}

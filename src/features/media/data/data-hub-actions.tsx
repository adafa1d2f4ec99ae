/*
 * Draws the controls in the Data tab's bar: the switch between grid and list, the filter and sort
 * menus, the way out of a scope, and the menu of bulk actions. A choice goes to the hub's
 * `choose`, and the controls are drawn from the hub's own fields, so they keep no state of their
 * own. Bulk actions travel as plain functions in the menu entries; the chosen one is called with
 * the items it should work on, and the selection is cleared when its answer is truthy.
 */
import { GradientIcon } from "#ui/elements/buttons/gradient.tsx";
import buttons from "#ui/elements/buttons/icon-button.module.css";
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import type { IconName } from "#ui/elements/icons/icon.tsx";
import { velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import { TipButton } from "#ui/over/notices/tip-button.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { MenuButton, marked } from "#ui/over/popups/menu-button.tsx";
import type { MenuEntry, MenuItem } from "#ui/over/popups/popup-menu.tsx";
import {
  type BulkAction,
  deleteItems,
  exportItems,
  forwardItems,
  nukeItems,
  shareItems,
} from "./bulk-actions.ts";
import styles from "./data-hub.module.css";
import { type HubSort, hubSorts } from "./grouping.ts";
import { sections } from "./sections.ts";
import { type DataHubController, going, type HubDirection } from "./use-data-hub.ts";

const directions: readonly { value: HubDirection; word: string; icon: IconName }[] = [
  { value: "sent", word: "Sent", icon: "northEast" },
  { value: "received", word: "Received", icon: "southWest" },
  { value: "all", word: "All", icon: "swapVert" },
];

/**
 * Each value is the function itself, so `run` can call what the menu hands back without a lookup.
 */
const withSelected: readonly MenuItem<BulkAction>[] = [
  { value: exportItems, label: "Export Selected", icon: "download" },
  { value: shareItems, label: "Share Selected", icon: "share" },
  { value: forwardItems, label: "Forward Selected", icon: "forward" },
  { value: deleteItems, label: "Delete Selected", icon: "deleteOutline" },
];

/** The controls in the bar of the Data tab. A picker has no quick actions. */
export function DataHubActions({ hub, quick }: { hub: DataHubController; quick: boolean }) {
  const { choose, direction, scope, section, sort, view } = hub;
  // The counts come from the section's list before the current direction is applied, so each entry
  // tells how many items choosing it would leave, whichever direction is set now.
  const directionEntries = () =>
    directions.map(({ icon, value, word }) => ({
      ...marked(value, direction),
      icon,
      label: `${word} ${sections[section].plural}`,
      after: <span>{going(hub.lists[section], value).length}</span>,
    }));
  // Sorting by handle is offered only while no scope is set; the other sorts stay in either case.
  const sortEntries = () =>
    (Object.keys(hubSorts) as HubSort[])
      .filter((value) => value !== "handle" || scope === undefined)
      .map((value) => ({ ...marked(value, sort), ...hubSorts[value] }));
  return (
    <div className={styles.actions}>
      {section === "media" && (
        <IconButton
          icon={view === "grid" ? "gridView" : "viewList"}
          label={view === "grid" ? "Switch to list" : "Switch to grid"}
          onClick={() => choose({ view: view === "grid" ? "list" : "grid" })}
        />
      )}
      <MenuButton
        label="Filter"
        icon={direction === "all" ? "filterList" : "filterAlt"}
        isLit={direction !== "all"}
        entries={directionEntries}
        onChosen={(direction) => choose({ direction })}
      />
      <MenuButton
        label="Sort"
        icon="sort"
        isLit={sort !== "date"}
        entries={sortEntries}
        onChosen={(sort) => choose({ sort })}
      />
      {scope !== undefined && <ScopeReset />}
      {quick && <QuickActions hub={hub} />}
    </div>
  );
}

function QuickActions({ hub }: { hub: DataHubController }) {
  const here = usePlace();
  const { lists, picked, section, visible } = hub;
  // A picked item that the filter of directions hides still counts, and one that the search hides doesn't.
  const pickedItems = () => lists[section].filter(({ key }) => picked.has(key));
  const entries = (): MenuEntry<BulkAction>[] => {
    // With nothing picked, the entries for the selection stay in the menu but are disabled.
    // Deleting everything doesn't depend on the selection.
    const disabled = pickedItems().length === 0;
    return [
      ...withSelected.map((entry) => ({ ...entry, disabled, weight: 500 })),
      "divider",
      {
        value: nukeItems,
        label: "Delete Everything",
        icon: "deleteSweepOutlined",
        tone: "danger",
        // A list that is still being read isn't everything.
        disabled: visible.length === 0 || !here.app.media.data.isComplete,
        testId: "hub-nuke",
      },
    ];
  };
  // Deleting everything works on what is visible, the other actions on what is picked. With five
  // items listed, three of them shown by the direction filter and the two others picked, the first
  // gets three items and "Delete Selected" gets two. A falsy answer keeps the selection, so the
  // user can try again.
  const run = async (action: BulkAction) => {
    if (await action(here, section, action === nukeItems ? visible : pickedItems())) hub.clear();
  };
  return <MenuButton label="Quick actions" entries={entries} onChosen={run} />;
}

export function ScopeReset() {
  const here = usePlace();
  async function ask(): Promise<void> {
    const isSure = await velmuraConfirm(here, {
      icon: "public",
      title: "Show all data?",
      body: "Data Tab will now render all the data on this device.",
      confirmLabel: "Confirm",
      cancelLabel: "Cancel",
    });
    // Without a yes the scope stays as it was.
    if (isSure) here.app.media.lists.clearDataScope();
  }
  return (
    <TipButton
      label="Show all data on this device"
      className={buttons.button}
      data-testid="data-scope-reset"
      onClick={ask}
    >
      <GradientIcon name="public" size={20} />
    </TipButton>
  );
}

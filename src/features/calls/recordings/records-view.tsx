/*
 * Shows what calls have left behind under a search field, and offers a menu that exports the
 * recordings matching the search. The search text and the choice of one call are held by the
 * caller: typing goes out through `onSearch`, and the bar that appears for a single call lifts the
 * choice through `onShowAll`.
 */
import { Icon } from "#ui/elements/icons/icon.tsx";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { MenuButton } from "#ui/over/popups/menu-button.tsx";
import { VelmuraSearchField } from "#ui/text/search-field.tsx";
import { Text } from "#ui/text/text.tsx";
import type { CallsViewProps } from "../log/use-calls-view.ts";
import { exportRecords } from "./records-export.ts";
import styles from "./records-list.module.css";
import { CallRecordsList } from "./records-list.tsx";

/** What calls have left here: of all of them, or of one. */
export function RecordsView({ search, onSearch, onlyCall, onShowAll }: CallsViewProps) {
  // The `key` makes React build the list anew when `onlyCall` changes, so the scroll position of
  // one list isn't carried over to another.
  return (
    <div className={styles.records}>
      <div className={styles.search}>
        <VelmuraSearchField hint="Search :Handles" value={search} onChange={onSearch} />
      </div>
      {onlyCall !== undefined && (
        <div className={styles.only} data-testid="calls-only-call">
          <Icon name="filterList" size={18} />
          <Text className={styles.which}>This call’s records</Text>
          <button
            type="button"
            className={styles.all}
            data-testid="calls-show-all-records"
            onClick={onShowAll}
          >
            <Text>Show all</Text>
          </button>
        </div>
      )}
      <div className={styles.list}>
        <CallRecordsList key={onlyCall ?? "all"} search={search} onlyCall={onlyCall} />
      </div>
    </div>
  );
}

export function RecordsMenu({ search }: CallsViewProps) {
  const here = usePlace();
  async function run(): Promise<void> {
    // False means that nothing matched. The export may take a while, so `here.gone` is asked after
    // it: no snack is shown in a place that has been left meanwhile.
    if (!(await exportRecords(here, search)) && !here.gone)
      showVelmuraSnack(here, "No call records to export.");
  }
  return (
    <MenuButton
      size={22}
      entries={() => [{ value: true, icon: "iosShare", tone: "accent", label: "Export call records" }]}
      onChosen={run}
      testId="calls-menu"
    />
  );
}

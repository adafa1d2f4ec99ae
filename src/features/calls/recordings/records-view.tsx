import { attempt } from "#ui/attempt.ts";
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { useMenu } from "#ui/over/popups/popup-menu.tsx";
import { VelmuraSearchField } from "#ui/text/search-field.tsx";
import { Text } from "#ui/text/text.tsx";
import type { CallsViewProps } from "../log/use-calls-view.ts";
import { exportRecords } from "./records-export.ts";
import styles from "./records-list.module.css";
import { CallRecordsList } from "./records-list.tsx";

/** What calls have left here: of all of them, or of one. */
export function RecordsView({ search, onSearch, onlyCall, onShowAll }: CallsViewProps) {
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
  const openMenu = useMenu();
  async function choose(below: HTMLElement): Promise<void> {
    const wanted = await openMenu(below, {
      name: "More",
      entries: [{ value: true, icon: "iosShare", tone: "accent", label: "Export call records" }],
    });
    if (wanted && !(await exportRecords(here, search)) && !here.gone)
      showVelmuraSnack(here, "No call records to export.");
  }
  return (
    <IconButton
      icon="moreVert"
      size={22}
      label="More"
      aria-haspopup="menu"
      data-testid="calls-menu"
      onClick={({ currentTarget }) => attempt(here, () => choose(currentTarget))}
    />
  );
}

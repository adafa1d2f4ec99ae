/*
 * Draws the body of the data screen and builds the title and actions for its bar, both from one
 * hub controller. The body stacks an optional chat line, a search field, a row of sections with
 * counts, and the content. Input goes back through the controller's `choose`, and the next render
 * reads the new lists from it. The bar and the body keep no state of their own, so they agree as
 * long as they get the same controller.
 */
import { type ComponentType, type ReactNode, useEffect } from "react";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { Avatar } from "#ui/avatars/avatar.tsx";
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import { FilterTitle, StackedFilterRow } from "#ui/elements/choosers/filter-row.tsx";
import { ProgressRing } from "#ui/elements/progress-ring.tsx";
import { IconOrb } from "#ui/settings/icon-orb.tsx";
import { VelmuraSearchField } from "#ui/text/search-field.tsx";
import { Text } from "#ui/text/text.tsx";
import { DataCollectionView } from "./data-collection-view.tsx";
import styles from "./data-hub.module.css";
import { DataHubActions } from "./data-hub-actions.tsx";
import type { ItemViewProps } from "./item-views.tsx";
import { type Section, sections } from "./sections.ts";
import type { DataHubController } from "./use-data-hub.ts";

/**
 * Any pick turns the bar into a selection bar: the count replaces the title, and a Done button
 * appears that empties the selection.
 */
export function barOf(hub: DataHubController, quick: boolean) {
  const count = hub.picked.size;
  return {
    title:
      count > 0 ? (
        <Text as="strong" slots={[count]} maxLines={1}>
          {"{0} selected"}
        </Text>
      ) : (
        <FilterTitle title="Data" filter={sections[hub.section].label} />
      ),
    actions: (
      <>
        {count > 0 && <IconButton icon="close" label="Done" onClick={hub.clear} />}
        <DataHubActions hub={hub} quick={quick} />
      </>
    ),
  };
}

interface SectionsProps {
  hub: DataHubController;
  offered: readonly Section[];
  /** They follow the offered sections. A picker has none. */
  pings?: { count: number; view: ReactNode };
  /** The tab is in front. */
  isShown: boolean;
  LinkRow?: ComponentType<ItemViewProps>;
  picksOne?: boolean;
  /** Of the row of sections. */
  testId?: string;
}

export function Sections({ hub, isShown, LinkRow, offered, picksOne = false, pings, testId }: SectionsProps) {
  const { data } = useAppState().media;
  // What `watch` returns serves as the effect's cleanup, so React ends the watching when the tab
  // goes behind or the component unmounts.
  useEffect(() => (isShown ? data.watch() : undefined), [data, isShown]);
  const isComplete = useApp(() => data.isComplete);
  const { choose, direction, lists, scope, section, sort, view } = hub;

  // The order of the checks matters. Items found so far are shown before the data is complete, and
  // a section is called empty only once it is complete.
  function content(): ReactNode {
    if (pings && hub.showsPings) return pings.view;
    // Another list begins at its top.
    if (hub.visible.length > 0)
      return (
        <DataCollectionView
          key={[section, scope, direction, sort, view, hub.query].join()}
          hub={hub}
          LinkRow={LinkRow}
          picksOne={picksOne}
        />
      );
    if (!isComplete)
      return (
        <div className={styles.empty}>
          <ProgressRing size={28} />
        </div>
      );
    // These lists are narrowed by scope and search but not yet by direction. Entries here while
    // none are visible mean that the sent or received filter hides them all.
    if (lists[section].length > 0)
      return <Text className={styles.empty}>Nothing here with these filters.</Text>;
    return (
      <div className={styles.empty}>
        <IconOrb name={sections[section].icon} size={64} />
        <Text>{sections[section].empty}</Text>
      </div>
    );
  }

  // In the row, the pings take the index just after the offered sections, which is 4 when four are
  // offered. No section has that index, so choosing the pings keeps the current section and sets
  // `showsPings`, and choosing a section unsets it.
  return (
    <div className={styles.screen}>
      {scope !== undefined && <ScopeLine chat={scope} />}
      <div className={styles.search}>
        <VelmuraSearchField
          hint="Search name, caption or :Handle"
          value={hub.query}
          onChange={(query) => choose({ query })}
        />
      </div>
      <div data-testid={testId}>
        <StackedFilterRow
          items={[
            ...offered.map((one) => ({ ...sections[one], count: lists[one].length })),
            ...(pings ? [{ label: "Pings", icon: "notificationsActive", count: pings.count } as const] : []),
          ]}
          selected={hub.showsPings ? offered.length : offered.indexOf(section)}
          onSelect={(index) =>
            choose({ section: offered[index] ?? section, showsPings: index === offered.length })
          }
        />
      </div>
      {content()}
    </div>
  );
}

function ScopeLine({ chat }: { chat: string }) {
  const { contacts, conversations } = useAppState();
  const conversation = conversations.byId(chat);
  // If the chat isn't found, the line stays with an empty name.
  const name = useApp(() => (conversation ? contacts.contactDisplay(conversation.contact) : ""));
  return (
    <div className={styles.scope} data-testid="data-scope-line">
      <Avatar of={conversation} size={20} />
      <Text verbatim maxLines={1}>
        {name}
      </Text>
    </div>
  );
}

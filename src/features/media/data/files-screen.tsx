/*
 * Draws the Data tab and a picker page from the same parts: `barOf` makes the bar's title and
 * actions, and `Sections` makes the search, the row of sections and the list. Both get their state
 * from `useDataHub`, and the parts change it through the hub they are handed. `Sections` also
 * keeps the index of files and links up to date by watching it while shown. The tab allows quick
 * actions on what is selected, whereas the picker closes with it.
 */
import { type ReactNode, useEffect } from "react";
import type { PageProps } from "#core/pages.ts";
import { tabs } from "#features/home/home.ts";
import type { DataItem } from "#records/data-item.ts";
import { VelmuraAppBar } from "#ui/app-bar.tsx";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { Avatar } from "#ui/avatars/avatar.tsx";
import { VelmuraButton } from "#ui/elements/buttons.tsx";
import { FilterTitle, StackedFilterRow } from "#ui/elements/filter-row.tsx";
import { IconButton } from "#ui/elements/icon-button.tsx";
import { ProgressRing } from "#ui/elements/progress-ring.tsx";
import { PageScaffold } from "#ui/page-scaffold.tsx";
import { IconOrb } from "#ui/settings/icon-orb.tsx";
import { VelmuraSearchField } from "#ui/text/search-field.tsx";
import { Text } from "#ui/text/text.tsx";
import { useTwoPane } from "#ui/two-pane.tsx";
import { useWayBack } from "#ui/use-way-back.ts";
import { DataCollectionView } from "./data-collection-view.tsx";
import { DataHubActions } from "./data-hub-actions.tsx";
import styles from "./files-screen.module.css";
import { type DataPickRequest, type Section, sections } from "./sections.ts";
import { type DataHubController, useDataHub } from "./use-data-hub.ts";

/**
 * The order of the keys in `sections` is the order of the row.
 */
const allSections = Object.keys(sections) as Section[];

/** The Data tab: what the chats have left on this device. */
export function FilesScreen() {
  const { lists } = useAppState().media;
  const { isFromChat, isShown } = useApp(({ home }) => ({
    isFromChat: lists.dataScopeFromChat,
    isShown: home.tab === tabs.data,
  }));
  const hub = useDataHub();
  // Going back first ends a selection, but only while this tab is shown; otherwise a selection
  // left here would catch the way back of another tab.
  useWayBack(isShown && hub.selecting, hub.clear);
  // The arrow needs a scope that was set from a chat, and gives way while the user is selecting.
  const leading = hub.scope !== undefined && isFromChat && !hub.selecting && (
    <IconButton
      icon="arrowBack"
      size={24}
      label="Back to the chat"
      data-testid="data-back-to-chat"
      onClick={() => lists.backToChatFromData()}
    />
  );
  // As high as the bar of the chat beside it.
  const tall = useTwoPane() !== undefined;
  const appBar = <VelmuraAppBar {...barOf(hub, true)} {...{ leading, tall }} testId="data-hub-appbar" />;
  return (
    <PageScaffold appBar={appBar}>
      <Sections hub={hub} offered={allSections} isShown={isShown} />
    </PageScaffold>
  );
}

/** The same as a page of its own, which closes with what the user has picked. */
export function DataPicker({ close, request }: { request: DataPickRequest } & PageProps<DataItem[]>) {
  const all = useDataHub(request);
  // When one item is wanted, picking it closes the page with a list of at most one. The hub's own
  // `setPicked` is never reached, so the selection stays empty.
  const hub = request.multi
    ? all
    : { ...all, setPicked: (items: readonly DataItem[]) => close(items.slice(0, 1)) };
  // The items go out in the order in which `picked` holds them.
  const attach = () => close([...hub.picked.values()]);
  const bottomBar = request.multi && (
    <div className={styles.bottom} data-testid="data-picker-bar">
      <VelmuraButton
        label="Attach"
        icon="attachFile"
        onPressed={hub.picked.size > 0 ? attach : undefined}
        testId="data-picker-attach"
      />
      <VelmuraButton label="Cancel" kind="secondary" onPressed={() => close()} testId="data-picker-cancel" />
    </div>
  );
  const appBar = <VelmuraAppBar {...barOf(hub, false)} testId="data-picker-appbar" />;
  return (
    <PageScaffold {...{ appBar, bottomBar }}>
      <Sections
        hub={hub}
        offered={request.tabs}
        picksOne={!request.multi}
        testId="data-picker-tabs"
        isShown
      />
    </PageScaffold>
  );
}

/**
 * The count of picked items decides the title: at 2 it reads "2 selected" and a button to end the
 * selection appears, at 0 it names the section instead.
 */
function barOf(hub: DataHubController, quick: boolean) {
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
        <DataHubActions {...{ hub, quick }} />
      </>
    ),
  };
}

interface SectionsProps {
  hub: DataHubController;
  offered: readonly Section[];
  isShown: boolean;
  picksOne?: boolean;
  /** Of the row of sections. */
  testId?: string;
}

function Sections({ hub, isShown, offered, picksOne = false, testId }: SectionsProps) {
  const { data } = useAppState().media;
  // The function that `watch` gives is the effect's cleanup, so hiding or leaving the view ends
  // its watch. The index counts its watchers, so each watch must be ended exactly once.
  useEffect(() => (isShown ? data.watch() : undefined), [data, isShown]);
  const isComplete = useApp(() => data.isComplete);
  const { choose, direction, lists, scope, section, sort, view } = hub;

  // The order of these cases matters. Items that are already there are shown even while more are
  // being read, and the list is called empty only after the reading is complete.
  function content(): ReactNode {
    // Another list begins at its top.
    if (hub.visible.length > 0)
      return (
        <DataCollectionView
          key={[section, scope, direction, sort, view, hub.query].join()}
          {...{ hub, isShown, picksOne }}
        />
      );
    if (!isComplete)
      return (
        <div className={styles.empty}>
          <ProgressRing size={28} />
        </div>
      );
    // The section has items but none is visible, so the filter hides them all.
    if (lists[section].length > 0)
      return <Text className={styles.empty}>Nothing here with these filters.</Text>;
    return (
      <div className={styles.empty}>
        <IconOrb name={sections[section].icon} size={64} />
        <Text>{sections[section].empty}</Text>
      </div>
    );
  }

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
          items={offered.map((one) => ({ ...sections[one], count: lists[one].length }))}
          selected={offered.indexOf(section)}
          onSelect={(index) => choose({ section: offered[index] ?? section })}
        />
      </div>
      {content()}
    </div>
  );
}

function ScopeLine({ chat }: { chat: string }) {
  const { contacts, conversations } = useAppState();
  const conversation = conversations.byId(chat);
  // Read inside `useApp`, so that the line follows a change of the contact's name. A chat that
  // can't be found gives an empty name.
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

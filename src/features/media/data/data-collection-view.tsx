import {
  type ComponentType,
  type KeyboardEvent,
  type RefObject,
  useLayoutEffect,
  useMemo,
  useRef,
} from "react";
import type { DataItem } from "#records/cards/data-item.ts";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { Avatar } from "#ui/avatars/avatar.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { useLongPress } from "#ui/gestures/long-press.ts";
import { useLang } from "#ui/language/lang-scope.tsx";
import { RowsInSight } from "#ui/lists/rows-in-sight.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { useRead } from "#ui/use-read.ts";
import { openDocument } from "../saving/documents.ts";
import styles from "./data-collection-view.module.css";
import type { DataPick } from "./data-index.ts";
import { type DataGroup, periodLabel } from "./grouping.ts";
import { spokenName } from "./item-texts.ts";
import { ItemRow, type ItemViewProps, MediaTile } from "./item-views.tsx";
import { openPager } from "./open-in-pager.ts";
import { type Section, sections } from "./sections.ts";
import type { DataHubController } from "./use-data-hub.ts";
import { VoiceCard } from "./voice-card.tsx";

const columns = 3;

const rows: Partial<Record<Section, ComponentType<ItemViewProps>>> = { voice: VoiceCard };

/** One row or three tiles of a group. The first line of a group has its heading above it. */
interface Line {
  readonly key: string;
  readonly group: DataGroup;
  readonly from: number;
}

interface CollectionProps {
  hub: DataHubController;
  /** There is no picking of whole groups. */
  picksOne: boolean;
  /** Shows a link. A picker has none, and the composers that open one can be reached from links. */
  LinkRow: ComponentType<ItemViewProps> | undefined;
}

/** The items of a section in their groups. Only those in sight are read and drawn. */
export function DataCollectionView({ hub, LinkRow, picksOne }: CollectionProps) {
  const { groups, section, view } = hub;
  const isGrid = section === "media" && view === "grid";
  const perLine = isGrid ? columns : 1;
  const lines = useMemo(() => linesOf(groups, perLine), [groups, perLine]);
  const Row = (section === "links" ? LinkRow : rows[section]) ?? ItemRow;
  const View = isGrid ? MediaTile : Row;
  const moving = useRef<string>(undefined);
  return (
    <div className={styles.scroller} data-scrolls>
      <RowsInSight name={sections[section].label} items={lines} keyOf={keyOfLine}>
        {({ from, group }, tabIndex) => (
          <>
            {from === 0 && <Heading group={group} hub={hub} picksOne={picksOne} tabIndex={tabIndex} />}
            {/* biome-ignore lint/a11y/noStaticElementInteractions: the keys come from the buttons in it */}
            <div className={isGrid ? styles.tiles : styles.row} onKeyDown={moveInLine}>
              {group.entries.slice(from, from + perLine).map((item) => (
                <Entry key={item.key} hub={hub} item={item} moving={moving} tabIndex={tabIndex} View={View} />
              ))}
            </div>
          </>
        )}
      </RowsInSight>
    </div>
  );
}

function linesOf(groups: readonly DataGroup[], perLine: number): Line[] {
  const lines: Line[] = [];
  for (const group of groups)
    for (let from = 0; from < group.entries.length; from += perLine)
      lines.push({ key: keyAt(group, from, perLine), group, from });
  return lines;
}

/** When a tile comes, the others move on by one. Their lines stay where they are, or all tiles would be drawn anew. */
function keyAt({ entries, groupId }: DataGroup, from: number, perLine: number): string {
  return perLine > 1 ? `${groupId} ${from}` : (entries[from]?.key ?? "");
}

function keyOfLine({ key }: Line): string {
  return key;
}

/** The list leads up and down. This leads sideways, and keeps from the list what a voice note's bar has taken. */
function moveInLine(event: KeyboardEvent<HTMLElement>): void {
  const line = event.currentTarget;
  if (event.defaultPrevented) event.stopPropagation();
  else if (event.key === "ArrowLeft" || event.key === "ArrowRight") {
    const isForward = (event.key === "ArrowRight") === (getComputedStyle(line).direction === "ltr");
    const stops = [...line.querySelectorAll<HTMLElement>("[tabindex='0']")];
    stops[stops.indexOf(event.target as HTMLElement) + (isForward ? 1 : -1)]?.focus();
  }
}

interface HeadingProps extends Pick<CollectionProps, "hub" | "picksOne"> {
  group: DataGroup;
  tabIndex: number;
}

function Heading({ group: { entries, groupId }, hub, picksOne, tabIndex }: HeadingProps) {
  const { clock, contacts, conversations } = useAppState();
  const lang = useLang();
  const { picked, sort } = hub;
  const chat = sort === "handle" ? conversations.byId(`${groupId}`) : undefined;
  const label = useApp(() => {
    if (sort !== "handle") return periodLabel(sort, Number(groupId), clock.now(), lang);
    return chat ? contacts.contactDisplay(chat.contact) : "";
  });
  const isAll = useMemo(() => entries.every(({ key }) => picked.has(key)), [entries, picked]);
  return (
    <div className={styles.heading}>
      {chat && <Avatar of={chat} size={22} />}
      <Text as="h2" verbatim maxLines={1}>
        {label}
      </Text>
      <span className={styles.count}>{entries.length}</span>
      {!picksOne && (
        <button
          type="button"
          className={styles.all}
          aria-pressed={isAll}
          aria-label={lang.tx("Select all: {0}", label)}
          tabIndex={tabIndex}
          // A picker gives them in the order of picking, and the newest stands first here.
          onClick={() => hub.setPicked(entries.toReversed(), !isAll)}
        >
          <Icon name={isAll ? "checkBox" : "checkBoxOutlineBlank"} size={20} />
        </button>
      )}
    </div>
  );
}

interface EntryProps extends Pick<CollectionProps, "hub"> {
  /** The key of the item that went with the cursor on it. */
  moving: RefObject<string | undefined>;
  item: DataItem;
  tabIndex: number;
  View: ComponentType<ItemViewProps>;
}

/** An item's own view, and over it what picks it. */
function Entry({ hub, item, moving, tabIndex, View }: EntryProps) {
  const here = usePlace();
  const lang = useLang();
  const found = useMessageOf(item);
  const { selecting } = hub;
  const isPicked = hub.picked.has(item.key);
  const toggle = () => hub.setPicked([item], !isPicked);
  const press = useLongPress(selecting ? undefined : toggle);
  const box = useRef<HTMLDivElement>(null);
  // An item that moves to another line is drawn anew there, and the cursor goes along.
  useLayoutEffect(() => {
    if (moving.current === item.key && document.activeElement === document.body)
      box.current?.focus({ preventScroll: true });
    return () => {
      if (box.current?.contains(document.activeElement)) moving.current = item.key;
    };
  }, [item.key, moving]);
  // The cursor goes on to whichever button has just come, or has taken the place of the one that had it.
  // biome-ignore lint/correctness/useExhaustiveDependencies: these two say which buttons there are
  useLayoutEffect(() => {
    if (box.current?.contains(document.activeElement))
      box.current.querySelector<HTMLElement>("[tabindex='0']")?.focus({ preventScroll: true });
  }, [found === undefined, selecting]);
  useApp(() => found?.message.rev);
  const open = useAction(({ message }: DataPick) =>
    item.kind === "file" ? openDocument(here, message) : openPager(here, hub.groups, item),
  );
  return (
    <div
      ref={box}
      className={styles.entry}
      data-waiting={!found}
      data-selecting={selecting}
      // The arrows may come here before the message does, and the cursor must not be lost then.
      tabIndex={found ? -1 : tabIndex}
      {...press}
    >
      {found && (
        <div inert={selecting}>
          <View {...found} tabIndex={selecting ? -1 : tabIndex} onOpen={() => open.run(found)} />
        </div>
      )}
      {found && selecting && (
        <button
          type="button"
          className={styles.pick}
          aria-pressed={isPicked}
          aria-label={spokenName(here.app, found, lang)}
          data-testid={`data-pick-${item.id}`}
          tabIndex={tabIndex}
          onClick={toggle}
        >
          <Icon name={isPicked ? "checkCircle" : "radioButtonUnchecked"} size={20} />
        </button>
      )}
    </div>
  );
}

/** The message of an item. One that has changed has a new item, and the old one shows until it is read. */
function useMessageOf(item: DataItem): DataPick | undefined {
  const { data } = useAppState().media;
  return useRead(() => data.messageToShow(item), [data, item]).value;
}

/*
 * Draws a sheet with three tabs of chats and circles, a search, a row that ticks all, and a send
 * button. All tabs share one set of picked chat ids: choicesAmong makes the rows, foundByName
 * narrows them, and every tick goes through toggled. A circle has no tick of its own, since its
 * row only reflects and changes the ids of its chats. On sending, the ids are turned back into
 * conversations and handed to onSend, which has to close the sheet.
 */
import { type ReactNode, useState } from "react";
import { foundByName } from "#features/people/contacts/found-by-name.ts";
import type { Conversation } from "#records/conversation.ts";
import { useAppData, useAppState } from "#ui/app-scope.tsx";
import { Avatar } from "#ui/avatars/avatar.tsx";
import { VelmuraButton, VelmuraButtonBar } from "#ui/elements/buttons/buttons.tsx";
import { GradientIcon } from "#ui/elements/buttons/gradient.tsx";
import { VelmuraCapsule } from "#ui/elements/choosers/capsule.tsx";
import { ChoiceSearch } from "#ui/elements/choosers/choice-search.tsx";
import type { IconName } from "#ui/elements/icons/icon.tsx";
import type { Words } from "#ui/language/lang.ts";
import { useLang } from "#ui/language/lang-scope.tsx";
import { RowsInSight } from "#ui/lists/rows-in-sight.tsx";
import { TickRow } from "#ui/lists/tick-row.tsx";
import { SheetGrabber } from "#ui/over/sheets/sheets.tsx";
import { Text, worded } from "#ui/text/text.tsx";
import { type Choice, choicesAmong, type ForwardTab } from "./choices.ts";
import { allPicked, type Picks, toggled } from "./picks.ts";
import styles from "./target-picker.module.css";

export interface TargetPickerProps {
  targets: readonly Conversation[];
  /** Begins the title and the button: "Forward to". */
  verb: string;
  /** Gets the picked chats in the order of `targets`, and all that were offered. Closing the sheet is up to it. */
  onSend: (picked: Conversation[], offered: readonly Conversation[]) => void;
  titleIcon: IconName;
  /**
   * Falls back to the "send" icon.
   */
  sendIcon?: IconName;
  header?: ReactNode;
  /**
   * Shown with or without targets; the send button needs targets.
   */
  extraButtons?: ReactNode;
  barNote?: Words | undefined;
  /**
   * Becomes the test id of barNote, not a key for its words.
   */
  barNoteKey?: string;
  /** In the place of the lists when there are no targets. */
  emptyView?: ReactNode;
  /**
   * Counts chats, not rows: a circle of five uses up five. Left out, there is no limit.
   */
  maxPicks?: number;
  /** Shown when `maxPicks` stops a pick. */
  limitNote?: Words;
  /** Ids of chats. Those that aren't among the targets still count towards `maxPicks`. */
  initialPicks?: ReadonlySet<string>;
  testId?: string;
}

/**
 * The order of the keys is the order of the capsules. The {0} in a title takes the translated
 * verb, and `satisfies` makes a tab without an entry fail to compile.
 */
const tabs = {
  handles: { label: "Handles", title: "{0} :Handles", hint: "Search :Handles" },
  groups: { label: "Groups", title: "{0} ::Groups", hint: "Search ::Groups" },
  circles: { label: "Circles", title: "{0} Circles", hint: "Search circles" },
} satisfies Record<ForwardTab, object>;

/** Lets the user pick several chats: one by one, by circle, or all that a search has found. For `showVelmuraModal`. */
export function VelmuraTargetPicker(props: TargetPickerProps) {
  const { barNote, barNoteKey, emptyView, extraButtons, header, limitNote, maxPicks } = props;
  const { contacts } = useAppState();
  const lang = useLang();
  // As they were when it opened: a chat that comes or goes must not move the rows under the pointer.
  const [targets, offer] = useState(props.targets);
  // A sheet that opened with nobody to show takes over the first targets that arrive. Once the
  // list has something in it, later changes of the prop are ignored. Setting state while rendering
  // is fine here, because the condition is false on the next pass.
  if (targets.length === 0 && props.targets.length > 0) offer(props.targets);
  const [tab, setTab] = useState<ForwardTab>("handles");
  const [query, setQuery] = useState("");
  // The initial picks are read only on the first render; a later change of the prop doesn't touch
  // what the user has ticked.
  const [picks, setPicks] = useState<Picks>({ ids: props.initialPicks ?? new Set(), atLimit: false });
  // Only the list of chats is frozen. Names and circles are worked out from the app's data, so
  // they can still change while the sheet is open.
  const choices = useAppData((app) => choicesAmong(app, targets));
  const shown = foundByName(choices[tab], query, (choice) => choice);
  const [first] = shown;
  // May hold an id twice: circles of a, b and of b, c give a, b, b, c. That does no harm, because
  // picks are a set and ticking all leaves three.
  const shownChats = shown.flatMap(({ chats }) => chats);
  // Goes through the targets rather than the ids, which gives onSend its order and leaves out
  // initial picks that aren't offered. With maxPicks at 3 and one such pick, two more can be
  // ticked, and the sheet says 2 picked.
  const picked = targets.filter(({ contact }) => picks.ids.has(contact.id));
  const verb = lang.tx(props.verb);
  // An undefined maxPicks makes toggled use its default of Infinity. When the limit stops a change
  // midway, the chats ticked up to then stay ticked.
  const toggle = (chats: readonly string[]) => setPicks(toggled(picks, chats, maxPicks));

  // Picks and the search text outlive a change of tab, so a selection can be put together from
  // several. Only the note about the limit goes, as it belonged to the last change.
  function show(next: ForwardTab): void {
    setTab(next);
    setPicks({ ...picks, atLimit: false });
  }

  // One picked chat is named, several are counted: the verb with a contact's name, or "Forward to
  // 3". With none picked the label asks for a pick, and the button has no action.
  function sendLabel(): Words {
    const [first, second] = picked;
    if (!first) return "Pick :Handles";
    return ["{0} {1}", verb, second ? picked.length : contacts.contactDisplay(first.contact)];
  }

  const lists = (
    <>
      <div className={styles.tabs}>
        {(Object.keys(tabs) as ForwardTab[]).map((one) => (
          <VelmuraCapsule
            key={one}
            compact
            label={tabs[one].label}
            count={choices[one].length}
            selected={one === tab}
            onTap={() => show(one)}
            testId={`forward-tab-${one}`}
          />
        ))}
      </div>
      <div className={styles.search}>
        <ChoiceSearch
          hint={tabs[tab].hint}
          value={query}
          onChange={setQuery}
          picked={picks.ids}
          pickFirst={first && (() => allPicked(picks, first.chats) || toggle(first.chats))}
        />
      </div>
      <div className={styles.all}>
        <TickRow
          leading={null}
          name={lang.tx(allPicked(picks, shownChats) ? "Clear all" : "Select all")}
          ticked={allPicked(picks, shownChats)}
          barred={shownChats.length === 0}
          tabIndex={0}
          onToggle={() => toggle(shownChats)}
          testId="forward-select-all"
        />
        <Text role="status" {...worded(["{0} picked", picked.length])} />
      </div>
      {picks.atLimit && limitNote && (
        <Text
          as="p"
          role="status"
          {...worded(limitNote)}
          className={styles.note}
          data-testid="forward-cap-note"
        />
      )}
      <div key={tab} className={styles.list} data-scrolls>
        {tab === "circles" && choices.circles.length === 0 && (
          <Text as="p" className={styles.empty}>
            No circles yet.
          </Text>
        )}
        {shown.length > 0 && (
          <RowsInSight name={tabs[tab].label} items={shown} keyOf={idOf}>
            {(choice, tabIndex) => {
              const Row = tab === "circles" ? CircleRow : ChatRow;
              // A circle shows as ticked once all its chats are, even if they were ticked one by
              // one in another tab. One without chats never does, because allPicked is false for
              // an empty list.
              const ticked = allPicked(picks, choice.chats);
              return (
                <Row
                  choice={choice}
                  tabIndex={tabIndex}
                  ticked={ticked}
                  onToggle={() => toggle(choice.chats)}
                />
              );
            }}
          </RowsInSight>
        )}
      </div>
    </>
  );
  const nobody = emptyView ?? <Text as="p">No connected :Handles yet.</Text>;
  // Tests the frozen targets, not the rows found, so a search without results keeps the tabs and
  // the search field in place.
  const hasTargets = targets.length > 0;
  return (
    <div className={styles.picker} data-testid={props.testId}>
      <SheetGrabber />
      <div className={styles.title}>
        <GradientIcon name={props.titleIcon} size={20} />
        <Text as="h2" {...worded([tabs[tab].title, verb])} maxLines={1} data-testid="forward-title" />
      </div>
      {header && <div className={styles.header}>{header}</div>}
      {hasTargets ? lists : <div className={styles.empty}>{nobody}</div>}
      {(hasTargets || extraButtons || barNote) && (
        <div className={styles.buttons}>
          <VelmuraButtonBar note={barNote} noteTestId={barNoteKey}>
            {hasTargets && (
              <VelmuraButton
                label={sendLabel()}
                icon={props.sendIcon ?? "send"}
                onPressed={picked.length > 0 ? () => props.onSend(picked, targets) : undefined}
                testId="forward-send"
              />
            )}
            {extraButtons}
          </VelmuraButtonBar>
        </div>
      )}
    </div>
  );
}

interface RowProps {
  choice: Choice;
  ticked: boolean;
  tabIndex: number;
  onToggle: () => void;
}

function ChatRow({ choice: { id, name }, ...row }: RowProps) {
  // The id of a chat's row is its contact's id, as set in choicesAmong.
  const chat = useAppState().conversations.byId(id);
  return (
    <TickRow {...row} leading={<Avatar of={chat} size={38} />} name={name} testId={`forward-to-${id}`} />
  );
}

/**
 * The number covers only the members that are among the targets, so it can be smaller than the
 * circle. At zero the row is barred and says why.
 */
function CircleRow({ choice: { chats, id, name }, ...row }: RowProps) {
  const members: Words = chats.length === 1 ? "1 :Handle" : ["{0} :Handles", chats.length];
  const badge = (
    <span className={styles.badge}>
      <GradientIcon name="workspaces" size={20} />
    </span>
  );
  return (
    <TickRow
      {...row}
      leading={badge}
      name={name}
      note={chats.length > 0 ? members : "Nobody to forward to"}
      barred={chats.length === 0}
      testId={`forward-circle-${id}`}
    />
  );
}

function idOf({ id }: Choice): string {
  return id;
}

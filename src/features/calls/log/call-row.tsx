/*
 * Draws one entry of the call log as a row and carries out what a user does with it. `factsOf`
 * turns the app's state, the entry and the language into all the texts of the row, so `CallRow`
 * itself only lays them out and picks the action for a tap. A long press goes through
 * `offerRemoval`, which shows `RowMenu` in a sheet, then asks for confirmation, and only then
 * deletes from the log. Calling back and removing both run inside `attempt`, with the row's own
 * place.
 */
import type { AppState } from "#core/hall.ts";
import type { PageProps } from "#core/pages.ts";
import type { CallLogEntry } from "#records/conversation.ts";
import { useApp } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { Avatar } from "#ui/avatars/avatar.tsx";
import { Icon, type IconName } from "#ui/elements/icons/icon.tsx";
import { useLongPress } from "#ui/gestures/long-press.ts";
import { type Lang, verbatim } from "#ui/language/lang.ts";
import { useLang } from "#ui/language/lang-scope.tsx";
import { velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import type { Place } from "#ui/over/place.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { SheetLine } from "#ui/over/sheets/sheet-line.tsx";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import { IconOrb } from "#ui/settings/icon-orb.tsx";
import { Text } from "#ui/text/text.tsx";
import { callPerson } from "../screen/call-buttons.tsx";
import { ledKeys } from "../screen/led-keys.ts";
import { isGroupPeer } from "./call-log.ts";
import styles from "./call-row.module.css";
import { type Bucket, bucketOf, callWhen, durationOrOutcome, outcomeLabel } from "./call-texts.ts";

/**
 * Placed calls share one arrow whether or not they connected; the words beside the icon tell the
 * two apart.
 */
const icons: Record<Bucket, IconName> = {
  missed: "callMissed",
  incoming: "callReceived",
  outgoing: "callMade",
  cancelled: "callMade",
};

interface CallRowProps {
  entry: CallLogEntry;
  highlighted: boolean;
  tabIndex: number;
}

/** One call. A tap on the person calls back, and one on a group opens its chat. */
export function CallRow({ entry, highlighted, tabIndex }: CallRowProps) {
  const here = usePlace();
  const lang = useLang();
  const { bucket, chat, line, result, title, when } = useApp((app) => factsOf(app, entry, lang));
  const press = useLongPress(() => attempt(here, () => offerRemoval(here, entry, title)));
  // Without a known conversation this is false and `open` does nothing, though the button can
  // still be focused.
  const callsBack = chat !== undefined && !chat.group;

  function open(): void {
    // The call back repeats the kind of the entry: a video call is returned as video, a voice call
    // as voice.
    if (callsBack) attempt(here, () => callPerson(here, chat, entry.video));
    else if (chat) here.app.home.openPane(chat);
  }

  return (
    <div
      className={styles.row}
      data-bucket={bucket}
      data-highlighted={highlighted}
      data-testid="call-row"
      {...press}
    >
      {/* Never `disabled`: the keyboard reaches the row's menu through it. */}
      <button
        type="button"
        className={styles.who}
        tabIndex={tabIndex}
        aria-disabled={!chat}
        aria-description={callsBack ? lang.tx("Call back") : undefined}
        onClick={open}
        {...(callsBack && ledKeys)}
      >
        {chat ? <Avatar of={chat} size={46} /> : <IconOrb name="person" size={46} />}
        <span className={styles.lines}>
          <Text verbatim maxLines={1} className={styles.title}>
            {title}
          </Text>
          <span className={styles.second}>
            <Icon name={icons[bucket]} size={15} />
            <Text verbatim maxLines={1} className={styles.line}>
              {line}
            </Text>
          </span>
        </span>
      </button>
      <span className={styles.end}>
        <Text verbatim maxLines={1} className={styles.result} data-connected={entry.connected}>
          {result}
        </Text>
        <Text verbatim className={styles.when}>
          {when}
        </Text>
      </span>
    </div>
  );
}

/**
 * Runs as the selector of `useApp`, so it must only read. A group video call that was placed and
 * found busy gets the line "Busy · Group video", each half translated on its own.
 */
function factsOf({ calls, clock }: AppState, entry: CallLogEntry, lang: Lang) {
  const { peer, video } = entry;
  const isGroup = isGroupPeer(peer);
  const [videoKind, voiceKind] = isGroup ? ["Group video", "Group voice"] : ["Video", "Voice"];
  // An empty name falls back to "Group call", or for a person to the first six characters of the
  // peer: "stranger" reads "velmura:strang".
  return {
    chat: calls.log.callConvo(peer),
    title: calls.log.nameOf(peer) || (isGroup ? lang.tx("Group call") : `velmura:${peer.slice(0, 6)}`),
    bucket: bucketOf(entry),
    line: `${lang.tx(outcomeLabel(entry))} · ${lang.tx(video ? videoKind : voiceKind)}`,
    result: durationOrOutcome(entry, lang),
    when: callWhen(entry.ts, clock.now(), lang),
  };
}

/**
 * Both answers are needed, and a falsy one at either step leaves the log untouched. The title is
 * marked verbatim because it may be a person's name, which must not be looked up as a translatable
 * text.
 */
async function offerRemoval(here: Place, entry: CallLogEntry, title: string): Promise<void> {
  if (!(await showVelmuraSheet(here, RowMenu, {}, { menu: true, title: verbatim(title) }))) return;
  const sure = await velmuraConfirm(here, {
    icon: "delete",
    title: "Remove this call?",
    body: "Removes this entry from your call history on this device.",
    confirmLabel: "Remove",
    danger: true,
  });
  if (sure) await here.app.calls.log.deleteCallLogEntry(entry);
}

/**
 * The `true` handed to `close` is the answer that `offerRemoval` awaits before it asks for
 * confirmation.
 */
function RowMenu({ close }: PageProps<boolean>) {
  return <SheetLine icon="delete" label="Remove from call history" danger onTap={() => close(true)} />;
}

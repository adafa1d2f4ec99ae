/*
 * Draws one recording of the list, looked up by the name of its sealed file. A video gets a card
 * with a still that opens a player page; a recording of sound alone gets an audio row that plays
 * in place. Both share the menu, the action buttons and the badge, which work on the same `shown`
 * object. Its `stop` reaches the audio player through a ref, so that a verb can silence the row
 * before it touches the file.
 */
import { type RefObject, useMemo, useRef } from "react";
import { SealedAudioRow } from "#features/media/audio-row/sealed-audio-row.tsx";
import { dateAndTime } from "#features/media/data/item-texts.ts";
import { useApp } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { GradientIcon } from "#ui/elements/buttons/gradient.tsx";
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import { BytesPicture } from "#ui/elements/bytes-picture.tsx";
import { SurfaceCard } from "#ui/elements/cards.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { useLongPress } from "#ui/gestures/long-press.ts";
import { verbatim } from "#ui/language/lang.ts";
import { useLang } from "#ui/language/lang-scope.tsx";
import { TipButton } from "#ui/over/notices/tip-button.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { type MenuItem, useMenu } from "#ui/over/popups/popup-menu.tsx";
import { IconOrb } from "#ui/settings/icon-orb.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { useRead } from "#ui/use-read.ts";
import { CallVideoPlayerScreen } from "./call-video-player-screen.tsx";
import styles from "./recording-row.module.css";
import { recordingSource } from "./recording-source.ts";
import { lengthOf, titleOf } from "./recording-texts.ts";
import {
  type RecordingAction,
  type RecordingVerb,
  recordingActions,
  recordingVerbs,
  type ShownRecording,
  shareRecording,
} from "./recording-verbs.ts";
import { isVideo } from "./recordings.ts";

interface RecordingRowProps {
  /** Of its sealed file. */
  name: string;
  /**
   * Handed down to the menu button, the action buttons and the still.
   */
  tabIndex: number;
}

/** One recorded call: it plays here, or as a video on a page of its own, and has all that belongs to it. */
export function CallRecordingRow({ name, tabIndex }: RecordingRowProps) {
  const lang = useLang();
  // The title is worked out together with the recording, since it can come from the chat's name
  // and not just from the recording's own label.
  const { recording, title } = useApp((app) => {
    const recording = app.calls.recordings.get(name);
    return { recording, title: recording && titleOf(app, recording, lang) };
  });
  // Filled by the audio row alone. For a video it stays null, and `stop` does nothing.
  const player = useRef<{ stop(): void }>(null);
  // The recording may have been deleted since the list was drawn.
  if (!recording || title === undefined) return null;
  // `stop` looks into the ref when it is called, not now: during the first render no player is
  // there yet.
  const shown = { name, recording, title, stop: () => player.current?.stop() };
  return <Row shown={shown} player={player} tabIndex={tabIndex} />;
}

interface RowProps {
  shown: ShownRecording;
  player: RefObject<{ stop(): void } | null>;
  tabIndex: number;
}

function Row({ shown, player, tabIndex }: RowProps) {
  const here = usePlace();
  const { name, recording, title } = shown;
  const row = useRef<HTMLDivElement>(null);
  // The menu opens by its button or by a long press. It is placed at the button in the one case
  // and at the whole row in the other.
  const openMenu = useRecordingMenu(shown);
  const press = useLongPress(() => row.current && openMenu(row.current));
  // The source remembers which plain copy belongs to which address. One made anew at each render
  // would start with an empty map, and releasing an address opened by the one before would find no
  // copy to dispose of.
  const source = useMemo(() => recordingSource(here.app, name), [here.app, name]);
  const date = <Text verbatim>{dateAndTime(recording.ts)}</Text>;
  const menu = (
    <IconButton
      icon="moreVert"
      size={20}
      label="Options"
      aria-haspopup="menu"
      tabIndex={tabIndex}
      data-testid="recording-menu"
      onClick={({ currentTarget }) => openMenu(currentTarget)}
    />
  );
  const badge = recording.noExport && <RecordOnly />;
  const actions = <Actions shown={shown} tabIndex={tabIndex} />;
  // The handlers of the long press sit on the outer element, so they serve both kinds of row. The
  // audio row takes its length in seconds: 75500 ms become 75.5. Where `ms` is 0 the length counts
  // as unknown, and a key made from the name is passed instead.
  return (
    <div ref={row} className={styles.row} data-testid={`rec-${name}`} {...press}>
      {isVideo(recording) ? (
        <SurfaceCard inset={12} emphasis>
          <div className={styles.video}>
            <div className={styles.head}>
              <Text verbatim maxLines={1} className={styles.title}>
                {title}
              </Text>
              {badge}
              <span className={styles.date}>{date}</span>
              {menu}
            </div>
            {actions}
            <Still shown={shown} tabIndex={tabIndex} />
          </div>
        </SurfaceCard>
      ) : (
        <SealedAudioRow
          ref={player}
          fullLayout
          actionsBelow
          kind="call"
          title={verbatim(title)}
          sideLabel={verbatim(dateAndTime(recording.ts))}
          badge={badge}
          menu={menu}
          actions={recordingActions.length > 0 && actions}
          source={source}
          knownLength={recording.ms > 0 ? recording.ms / 1000 : undefined}
          lengthKey={recording.ms > 0 ? undefined : `rec:${name}`}
        />
      )}
    </div>
  );
}

/**
 * Gives back a function, so that the entries are worked out when the menu is opened and fit the
 * recording's state at that moment.
 */
function useRecordingMenu(shown: ShownRecording): (below: HTMLElement) => void {
  const here = usePlace();
  const openMenu = useMenu();
  return (below) =>
    attempt(here, async () => {
      // A verb without `allows` is offered; one that has it must answer true. The order of the
      // list is kept.
      const entries = recordingVerbs
        .filter(({ allows }) => allows?.(here, shown) ?? true)
        .map((verb): MenuItem<RecordingVerb> => {
          const { danger, icon, label } = verb;
          // The verb itself is the entry's value, so what the menu answers can be run without a
          // lookup. Spreading a `danger` that is undefined adds no tone.
          return { value: verb, icon, label: label(here, shown), ...(danger && { tone: "danger" }) };
        });
      // When the menu yields no verb, nothing is run. The verb is awaited inside the attempt, so a
      // failure in it arrives there too.
      const verb = await openMenu(below, { name: "Options", entries });
      await verb?.run(here, shown);
    });
}

/**
 * The tip is translated by hand, because it goes into a plain attribute and not through the text
 * element.
 */
function RecordOnly() {
  const lang = useLang();
  return (
    <span
      className={styles.only}
      data-tip={lang.tx("Record only: kept in Velmura, never shared")}
      data-testid="record-only"
    >
      <Icon name="lock" size={13} />
      <Text>Record only</Text>
    </span>
  );
}

function Actions({ shown, tabIndex }: { shown: ShownRecording; tabIndex: number }) {
  const here = usePlace();
  const lang = useLang();
  // What is opened may have to be read first, and a second click would open it twice.
  const start = useAction((run: RecordingAction["run"]) => run(here, shown));
  // Each action on offer becomes one string: "+" and its label where there is something to be
  // seen, "-" and its label where a tap would make it. One that isn't allowed is missing
  // altogether. This needs labels that differ from each other, as do the keys below.
  const offered = useApp(() =>
    recordingActions
      .filter(({ allows }) => allows?.(here, shown) ?? true)
      .map(({ isActive, label }) => `${isActive(here, shown) ? "+" : "-"}${label}`),
  );
  if (offered.length === 0) return null;
  return (
    <div className={styles.actions}>
      {recordingActions.map((action) => {
        const { icon, label, run } = action;
        // An action X is active if "+X" is found and merely offered if "-X" is. With neither of
        // them it is left out. An inactive one has "Make" put before its label in the tip.
        const isActive = offered.includes(`+${label}`);
        if (!isActive && !offered.includes(`-${label}`)) return null;
        return (
          <TipButton
            key={label}
            label={isActive ? label : `Make ${lang.tx(label)}`}
            className={styles.action}
            data-active={isActive}
            tabIndex={tabIndex}
            data-testid={`recording-${label}`}
            onClick={() => start.run(run)}
          >
            {isActive ? <GradientIcon name={icon} size={22} /> : <Icon name={icon} size={22} />}
            <Text>{label}</Text>
          </TipButton>
        );
      })}
    </div>
  );
}

/** A video's still picture, whose tap plays it. */
function Still({ shown, tabIndex }: { shown: ShownRecording; tabIndex: number }) {
  const here = usePlace();
  const { app } = here;
  const { name, recording } = shown;
  const lang = useLang();
  // Until the still is read, or where there is none, the button shows a camera icon. It can be
  // tapped all the same.
  const { value: still } = useRead(() => app.calls.recordings.thumbOf(name), [app, name]);
  // False for a length of 0, which leaves it out of both the spoken label and the corner of the
  // picture. 4503000 ms give "75:03", since minutes aren't turned into hours.
  const length = recording.ms > 0 && lengthOf(recording.ms);
  // The page is titled with the user's own label, or with general words if that is missing or
  // blank, not with the chat's name. Sharing is handed over only if the recording may leave the
  // app. The page gets a source of its own, which keeps track of the copies it opens.
  function play(): void {
    const label = recording.label?.trim();
    const title = label ? verbatim(label) : "Video call recording";
    const onShare = recording.noExport ? undefined : () => shareRecording(here, shown);
    const source = recordingSource(app, name);
    app.pages.open(CallVideoPlayerScreen, { title, source, onShare }, { layer: here.layer });
  }
  return (
    <button
      type="button"
      aria-label={[lang.tx("Play"), length].filter(Boolean).join(" ")}
      className={styles.still}
      tabIndex={tabIndex}
      data-testid="recording-play"
      onClick={play}
    >
      {still ? <BytesPicture bytes={still} /> : <Icon name="videocam" size={34} />}
      <span className={styles.play}>
        <IconOrb name="playArrow" size={46} />
      </span>
      {length && (
        <span className={styles.length}>
          <Icon name="videocam" size={13} />
          <Text verbatim>{length}</Text>
        </span>
      )}
    </button>
  );
}

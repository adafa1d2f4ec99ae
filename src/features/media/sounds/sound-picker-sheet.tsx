/*
 * Shows the sheet in which a ringtone, a notification sound or a caller tune is chosen. Each
 * choice is a string; the sheet marks the current one, hands a new one to `onChosen` and lets
 * `media.sounds` play previews. The rows all come from one `row` function, which the part that
 * looks up the device's own sounds borrows. A track of the user's own is first copied by
 * `keepRingTrack` and then chosen like any other sound.
 */
import { type ReactNode, useId, useState } from "react";
import { SoundChoice, tunes } from "#features/notifications/sound-choice.ts";
import { logError } from "#platform/log-error.ts";
import type { SoundUse } from "#platform/platform.ts";
import { useApp } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { ProgressRing } from "#ui/elements/progress-ring.tsx";
import { verbatim, type Words } from "#ui/language/lang.ts";
import { useLang } from "#ui/language/lang-scope.tsx";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { scrollable } from "#ui/scrollable.ts";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { useRead } from "#ui/use-read.ts";
import styles from "./sound-picker-sheet.module.css";
import { SoundRow, TrackPickRow } from "./sound-row.tsx";
import type { SoundKind } from "./sounds.ts";

export interface SoundPickerProps {
  /**
   * Decides the title, the sections that are shown and the way a preview is played.
   */
  kind: SoundKind;
  /**
   * Read when the sheet opens. After that the sheet follows its own state, so a new value here
   * doesn't move the mark.
   */
  current: string;
  subtitle: string;
  /** Told each choice at once. The sheet stays open. */
  onChosen: (choice: string) => unknown;
  /** For a contact's ringtone: the name of the general one. */
  defaultLabel?: string;
}

const titles = { ringtone: "Ringtone", notification: "Notification sound", callerTune: "My caller tune" };

/**
 * `sound-picker.ts` loads this component by its name in a string, so a new name has to be changed
 * there too.
 */
export function SoundPickerSheet({
  kind,
  current: first,
  subtitle,
  onChosen,
  defaultLabel,
}: SoundPickerProps) {
  const here = usePlace();
  const lang = useLang();
  const { log, media, program } = here.app;
  const group = useId();
  const [current, setCurrent] = useState(first);
  // A preview also ends without a tap, after its time or when another player starts, so the rows
  // follow the shared state instead of keeping their own.
  const playingId = useApp(() => media.sounds.playingId);
  const hasTrack = SoundChoice.isFile(current);

  // Marks the choice before it is stored, so that the row answers at once, and takes the mark back
  // if storing fails.
  async function choose(choice: string): Promise<void> {
    const before = current;
    setCurrent(choice);
    // Goes back only if this choice is still the marked one. If B is being stored and the user
    // taps C, a failure of B leaves the mark on C.
    if (!(await attempt(here, () => onChosen(choice)))) setCurrent((now) => (now === choice ? before : now));
  }

  // Shared by previews and by the file chooser. The log gets the error in any case, the user a
  // notice only while the sheet's place is still there.
  function refuse(event: string, error: unknown): void {
    logError(log, event, error);
    if (!here.gone) showVelmuraSnack(here, "Could not read that track.");
  }

  const pickTrack = useAction(async () => {
    try {
      const [file] = await program.platform.desk.chooseFiles({ kinds: ["audio/*"] });
      // Throws for a track that can't be played, which leads to `refuse` and leaves the mark where
      // it was. Without a file nothing happens.
      const kept = file && (await media.sounds.keepRingTrack(file));
      // Closing the sheet deletes the tracks that aren't chosen, also one that is still being copied.
      if (kept && !here.gone) await choose(kept);
    } catch (error) {
      refuse("ring_track_fail", error);
    }
  });

  // `choice` is the key, the value that is stored and what both marks are compared with, as a
  // whole string. Two rows in one list must therefore not share a choice. "default" gets no play
  // button, since it stands for a sound that is settled elsewhere.
  const row = (choice: string, testId: string, label: Words, line?: Words) => (
    <SoundRow
      key={choice}
      group={group}
      label={label}
      testId={testId}
      subtitle={line}
      selected={choice === current}
      playing={choice === playingId}
      onTap={() => choose(choice)}
      onPlay={
        choice === "default"
          ? undefined
          : () => media.sounds.togglePreview(choice, kind).catch((error) => refuse("preview_fail", error))
      }
    />
  );

  return (
    <div className={styles.sheet}>
      <h2 className={styles.title}>
        <Icon name={kind === "notification" ? "notifications" : "musicNote"} size={20} />
        <Text>{titles[kind]}</Text>
      </h2>
      <Text as="p" className={styles.subtitle}>
        {subtitle}
      </Text>
      <div ref={scrollable} className={styles.list} data-scrolls>
        {kind === "callerTune" &&
          row("default", "sound-ringback", "Standard ringback", "The ringing tone every phone plays")}
        {defaultLabel &&
          row("default", "sound-default", "Default", [
            "The ringtone in Settings: {0}",
            lang.tx(defaultLabel),
          ])}
        <Heading>{kind === "notification" ? "VELMURA" : "VELMURA’S TUNES"}</Heading>
        {kind === "notification"
          ? row("velmura", "sound-pulse", "Velmu Buzz", "Velmura’s own notification sound")
          : [...tunes].map(([id, label]) => row(id, `sound-${id}`, label))}
        {kind !== "callerTune" && <OwnSoundRows use={kind} current={current} row={row} />}
        {kind === "ringtone" && (
          <>
            <Heading>A TRACK OF YOUR OWN</Heading>
            {hasTrack &&
              row(
                current,
                "sound-track",
                verbatim(SoundChoice.label(current)),
                "Kept in Velmura; the original may be moved or deleted",
              )}
            <TrackPickRow
              label={hasTrack ? "Choose another track…" : "Choose a track…"}
              busy={pickTrack.busy}
              onTap={pickTrack.run}
            />
          </>
        )}
      </div>
    </div>
  );
}

interface OwnSoundRowsProps {
  /**
   * Caller tunes are left out before this is rendered, which is why the narrower type fits.
   */
  use: SoundUse;
  /**
   * Needed beside `row`, because a system sound is matched here by its id and not by its whole
   * string.
   */
  current: string;
  row: (choice: string, testId: string, label: Words, line?: Words) => ReactNode;
}

/** The sounds of the computer itself, which it takes a moment to find. */
function OwnSoundRows({ use, current, row }: OwnSoundRowsProps) {
  const { speaker } = usePlace().app.program.platform;
  const { busy, value: own } = useRead(() => speaker.own(use), [speaker, use]);
  const all = own?.all ?? [];
  // Without one that is made for it, a notice still comes with whatever sound the system gives it.
  const hasUsual = own?.hasUsual || use === "notification";
  // The section is dropped only once the search is over and has found nothing. Until then its
  // heading stays, with a ring below it.
  if (!busy && !hasUsual && all.length === 0) return null;
  const label = use === "ringtone" ? "This device’s ringtone" : "This device’s notification sound";
  return (
    <>
      <Heading>THIS DEVICE</Heading>
      {hasUsual && row("phone", "sound-phone", label, "As set in the device’s own settings")}
      {busy ? (
        <span className={styles.pending}>
          <ProgressRing size={18} />
        </span>
      ) : (
        all.map(({ id, title }) => {
          // This sound may have had another title when it was chosen.
          const isCurrent = SoundChoice.isSystem(current) && SoundChoice.target(current) === id;
          // `row` compares whole strings, and the title is part of this one. Handing back the
          // stored string keeps a renamed sound marked, and tapping it stores the same choice
          // again.
          return row(isCurrent ? current : SoundChoice.system(id, title), `sound-own-${id}`, verbatim(title));
        })
      )}
    </>
  );
}

function Heading({ children }: { children: string }) {
  return (
    <Text as="h3" className={styles.heading}>
      {children}
    </Text>
  );
}

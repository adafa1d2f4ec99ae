/*
 * Draws a card that plays one sound, in a compact or a full layout. One hook owns the player and
 * makes the button and the bar, and the layouts only place them. The length shown comes from the
 * player, from the caller or from the store of lengths that rows share. A row with a key and no
 * known length asks that store to probe for it, and what the player learns is noted there too.
 */
import { type ReactNode, type Ref, useEffect, useEffectEvent, useImperativeHandle } from "react";
import { useApp } from "#ui/app-scope.tsx";
import { SurfaceCard } from "#ui/elements/cards.tsx";
import { Icon, type IconName } from "#ui/elements/icons/icon.tsx";
import { ProgressRing } from "#ui/elements/progress-ring.tsx";
import type { Words } from "#ui/language/lang.ts";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import { TipButton } from "#ui/over/notices/tip-button.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text, worded } from "#ui/text/text.tsx";
import { type Colour, contrast, css } from "#ui/theme/colour.ts";
import { useTheme } from "#ui/theme/themed.tsx";
import { useAction } from "#ui/use-action.ts";
import { ScrubBar, useScrub } from "../playing/scrub-bar.tsx";
import type { Source } from "../playing/sources.ts";
import { usePlayer } from "../playing/use-player.ts";
import { fmtDur } from "../recording-time.ts";
import type { LengthProbe } from "./lengths.ts";
import styles from "./sealed-audio-row.module.css";

/**
 * `kind` is "voice" unless given. `loadBytes` is optional: without it a probe has only the player
 * to ask.
 */
interface Sound extends Pick<LengthProbe, "loadBytes"> {
  title: Words;
  source: Source;
  kind?: "voice" | "call";
  /** In seconds. */
  knownLength?: number | undefined;
  /** Under this key its length is remembered. Without one, it isn't looked for before the sound is played. */
  lengthKey?: string | undefined;
  /** Lets its owner stop it, as before deleting the file. */
  ref?: Ref<{ stop(): void }>;
}

/** One line: a round button, and beside it the title, the subtitle and the bar. */
interface CompactLayout {
  /**
   * May be left out, which makes compact the default. The value tells the two layouts apart, so
   * the compiler knows which props there are.
   */
  fullLayout?: false;
  subtitle: Words;
  icon: IconName;
  accent: Colour;
}

/** A line for the title, one for the player and one for the actions. */
interface FullLayout {
  fullLayout: true;
  sideLabel?: Words | undefined;
  badge?: ReactNode;
  menu?: ReactNode;
  actions?: ReactNode;
  footnote?: ReactNode;
  /** Puts the actions below the player, and not above it. */
  actionsBelow?: boolean;
  cardColor?: Colour | undefined;
}

/** A card that plays one sound outside the chats. Nothing is loaded before a tap, unless its length is missing. */
export function SealedAudioRow(props: Sound & (CompactLayout | FullLayout)) {
  // The hook runs before the layout is chosen, so both have the same player logic. The full layout
  // has no `icon` prop and shows the play arrow.
  const { bar, button } = useAudioRow(props, props.fullLayout ? "playArrow" : props.icon);
  const title = <Text {...worded(props.title)} maxLines={1} className={styles.title} />;
  if (props.fullLayout) return <Full {...props} parts={{ bar, button, title }} />;
  return (
    <SurfaceCard inset={12}>
      <div className={styles.compact} style={{ color: css(props.accent) }}>
        {button}
        <div className={styles.words}>
          {title}
          <Text {...worded(props.subtitle)} maxLines={1} className={styles.subtitle} />
          <div className={styles.line}>{bar}</div>
        </div>
      </div>
    </SurfaceCard>
  );
}

/**
 * Arranges the finished parts. Everything but the title, the button and the bar is optional, and
 * the actions line is placed either above or below the player.
 */
function Full(props: FullLayout & { parts: Record<"bar" | "button" | "title", ReactNode> }) {
  const { parts, sideLabel, badge, menu, actions, footnote, actionsBelow = false, cardColor } = props;
  const { colors, tokens } = useTheme();
  // The accent counts as visible from a contrast of 1.6 with the card: 1.5 gives false, and the
  // style sheet is told so through `data-accent`.
  const accentShows = contrast(colors.brand, cardColor ?? tokens.surface) >= 1.6;
  // A footnote alone is enough for this line only when the actions go below. Above the player, a
  // footnote without actions isn't drawn.
  const actionsLine = (actions || (actionsBelow && footnote)) && (
    <div className={styles.actions} data-below={actionsBelow} data-testid="audio-actions-line">
      <div className={styles.line}>{actions}</div>
      <div className={styles.footnote}>{footnote}</div>
    </div>
  );
  return (
    <SurfaceCard inset={12} color={cardColor} emphasis>
      <div className={styles.full} data-accent={accentShows}>
        <div className={styles.line}>
          {parts.title}
          {sideLabel && <Text {...worded(sideLabel)} className={styles.footnote} />}
          {badge}
          {menu}
        </div>
        {!actionsBelow && actionsLine}
        <div className={styles.line} data-testid="audio-player-line">
          {parts.button}
          {parts.bar}
        </div>
        {actionsBelow && actionsLine}
      </div>
    </SurfaceCard>
  );
}

/** The button, and the bar with the time, which both layouts have. */
function useAudioRow(
  { source, kind = "voice", knownLength, lengthKey, loadBytes, ref }: Sound,
  icon: IconName,
) {
  const here = usePlace();
  const { lengths } = here.app.media;
  const [player, state] = usePlayer({ kind, source });
  const { duration, playing } = state;
  // 0 stands for "not known", both without a key and before the store has an answer.
  const probed = useApp(() => (lengthKey === undefined ? 0 : lengths.lengthOf(lengthKey)));
  // The first length that isn't 0 or missing wins. With a duration of 0, no known length and 12
  // probed, the bar counts to 12.
  const scrub = useScrub(state, duration || knownLength || probed);
  // A failed start is reported only if the row's place is still there, and not when the player
  // says that it lacks room.
  const toggle = useAction(async () => {
    if (!(await player.toggle()) && !player.lacksRoom && !here.gone)
      showVelmuraSnack(here, "Could not open this item.", { kind: "error" });
  });
  // The owner's `stop` unloads the sound altogether and doesn't merely pause it.
  useImperativeHandle(ref, () => ({ stop: () => player.unload() }), [player]);

  // An effect event sees the latest `loadBytes` and `player`. The effect below therefore needn't
  // list them, and a new function from the parent doesn't start another probe.
  const probe = useEffectEvent((key: string, unwanted: AbortSignal) => {
    // A sound that can't be loaded answers 0, which the store may keep as its length.
    const askPlayer = async () => ((await player.load()) ? player.state.duration : 0);
    // Nobody waits for this promise, which is fine because `probeLength` never rejects.
    lengths.probeLength(key, { loadBytes, askPlayer }, unwanted);
  });
  // Probes queue behind those of other rows. When this row goes, or its key changes, the signal
  // fires, and a probe whose turn hasn't come does nothing.
  useEffect(() => {
    const over = new AbortController();
    if (lengthKey !== undefined && knownLength === undefined) probe(lengthKey, over.signal);
    return () => over.abort();
  }, [knownLength, lengthKey]);
  // The player's own duration replaces whatever was noted under the key, even a 0 from a failed
  // probe.
  useEffect(() => {
    if (lengthKey !== undefined && duration > 0) lengths.note(lengthKey, duration);
  }, [duration, lengthKey, lengths]);

  // Dashes stand in until some length is known. The text also goes into `data-widest`, in the form
  // of shown time and total together.
  const total = scrub.total > 0 ? fmtDur(scrub.total) : "—:—";
  const button = (
    <TipButton
      label={playing ? "Pause" : "Play"}
      className={styles.button}
      data-testid={playing ? "audio-pause" : "audio-play"}
      onClick={() => toggle.run()}
    >
      {toggle.busy ? <ProgressRing size={18} /> : <Icon name={playing ? "pause" : icon} />}
    </TipButton>
  );
  const bar = (
    <>
      {/* biome-ignore lint/a11y/useMediaCaption: what people record has no captions */}
      <audio ref={player.attach} />
      <ScrubBar
        scrub={scrub}
        onSeek={(fraction) => player.playFrom(fraction, scrub.total)}
        testId="audio-scrub"
      />
      <Text
        verbatim
        className={styles.time}
        dir="ltr"
        data-widest={`${total} / ${total}`}
        data-testid="audio-length"
      >
        {scrub.isUnderWay ? `${fmtDur(scrub.shown)} / ${total}` : total}
      </Text>
    </>
  );
  // The bar carries the audio element that is attached to the player, so a layout has to draw the
  // bar even if it wanted only the button.
  return { bar, button };
}

/*
 * Draws the page on which a picture, a clip or bare words are made ready and posted. The page
 * makes one draft and begins and ends it with its own time on the screen. The stages and the text
 * parts read from that draft what they need, and write framing and words straight back into it, so
 * they hold no copies. Only the choice of ground and whether the user is writing belong to the
 * page. A post that succeeds closes it with true, the back button with false.
 */
import { type CSSProperties, useEffect, useRef, useState } from "react";
import type { PageProps } from "#core/pages.ts";
import { BackButton } from "#ui/elements/buttons/back-button.tsx";
import { BytesPicture } from "#ui/elements/bytes-picture.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { ProgressRing } from "#ui/elements/progress-ring.tsx";
import { PinchArea } from "#ui/gestures/pinch-area.tsx";
import { TipButton } from "#ui/over/notices/tip-button.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { TextField } from "#ui/text/text-field.tsx";
import { useTheme } from "#ui/theme/themed.tsx";
import { useAction } from "#ui/use-action.ts";
import { useAskBeforeClosing } from "#ui/use-ask-before-closing.tsx";
import { useNoWayBack, useWayBack } from "#ui/use-way-back.ts";
import { useDraft } from "../../composer/use-draft.ts";
import styles from "./flash-canvas.module.css";
import { FlashDraft } from "./flash-draft.ts";
import type { FlashMedia } from "./flash-media.ts";
import { framedBy } from "./framing.ts";
import { backgroundOf, flashGrounds } from "./grounds.ts";

/**
 * Both the limit of the field and the number in its counter, so the two can't disagree.
 */
const longestText = 500;
/** As far as they fit into the frame. */
const mostLines = 20;

export interface FlashCanvasProps {
  /** Without any, it is words alone. */
  media: FlashMedia | undefined;
}

/** Where a Vazad gets its frame and its words. It closes with whether it was posted. */
export function V4FlashCanvas({ close, media }: FlashCanvasProps & PageProps<boolean>) {
  const here = usePlace();
  const { tokens } = useTheme();
  // Made once by the initializer. A new draft on each render would lose the words and the framing,
  // and a later change of media isn't picked up.
  const [draft] = useState(() => new FlashDraft(here, media));
  const { busy, canPost, isKept, status } = useDraft(draft, ({ busy, canPost, isKept, status }) => ({
    busy,
    canPost,
    isKept,
    status,
  }));
  // With nothing but words to show, the page opens with the field; a picture or a clip is shown
  // first.
  const [editing, setEditing] = useState(!media);
  // An index and not the colours themselves, so the grounds can be worked out anew when the theme
  // changes.
  const [ground, setGround] = useState(0);
  // Leaving has to reach the draft: its end gets rid of the copy of a clip and decides whether the
  // words are kept for later.
  useEffect(() => {
    draft.begin();
    return () => draft.end();
  }, [draft]);
  // Only "Back" leaves it, or a stray Escape or a tap on its tab would lose all of it.
  useNoWayBack(busy || isKept);
  // After it, since the way back ends the latest first.
  useWayBack(editing && isKept, () => setEditing(false));
  useAskBeforeClosing(busy || isKept);

  const grounds = flashGrounds(tokens);
  // Goes round: with 4 grounds, 3 leads to (3 + 1) % 4 = 0. The button is painted with this one,
  // so it shows what a tap will bring.
  const next = (ground + 1) % grounds.length;
  // Fills what the picture leaves free in the frame. The same colour goes along when posting, so
  // the painted picture gets the borders seen here.
  const paper = tokens.palette.brightness === "dark" ? "#000000" : "#ffffff";
  const post = useAction(async () => {
    setEditing(false);
    // Words on black are shown as they are, without a picture of their ground.
    const under = media ? [paper] : ground > 0 ? grounds[ground] : undefined;
    // On false the page stays open with the draft as it was, so the user can change it or try
    // again.
    if (await draft.post(under)) close(true);
  });

  return (
    <main className={styles.page}>
      <div className={styles.stage}>
        {!media ? (
          <div
            className={styles.frame}
            style={{ background: backgroundOf(grounds[ground] ?? []) }}
            data-testid="v4-flash-ground-fill"
          />
        ) : media.video ? (
          <ClipStage draft={draft} />
        ) : (
          <PictureStage draft={draft} paper={paper} />
        )}
        {editing ? (
          <Writing draft={draft} veiled={media !== undefined} />
        ) : (
          <Words draft={draft} alone={!media} onTap={() => setEditing(true)} />
        )}
        <BackButton className={styles.back} disabled={busy} onClick={() => close(false)} />
        {editing ? (
          <button
            type="button"
            className={styles.done}
            data-testid="v4-flash-text-done"
            onClick={() => setEditing(false)}
          >
            <Text>Done</Text>
          </button>
        ) : (
          <TipButton
            label="Text"
            className={styles.letters}
            disabled={busy}
            data-testid="v4-flash-aa"
            onClick={() => setEditing(true)}
          >
            <Text verbatim>Aa</Text>
          </TipButton>
        )}
        {!media && (
          <TipButton
            label="Background"
            className={styles.ground}
            style={{ background: backgroundOf(grounds[next] ?? []) }}
            disabled={busy}
            data-testid="v4-flash-ground"
            onClick={() => setGround(next)}
          />
        )}
        {status && (
          <Text className={styles.status} role="status">
            {status}
          </Text>
        )}
      </div>
      <button
        type="button"
        className={styles.post}
        disabled={!canPost}
        data-testid="v4-flash-it"
        onClick={post.run}
      >
        {busy ? <ProgressRing size={22} label="Please wait" /> : <Text>Vazad it</Text>}
      </button>
    </main>
  );
}

function Waiting() {
  return <ProgressRing size={28} label="Loading…" />;
}

/**
 * Shows the picture as it will be framed. Each gesture changes the draft's framing, and the
 * draft's notice brings the new transform back here.
 */
function PictureStage({ draft, paper }: { draft: FlashDraft; paper: string }) {
  const frame = useRef<HTMLDivElement>(null);
  const { framing, picture } = useDraft(draft, ({ framing, shown }) => ({ framing, picture: shown }));
  if (!picture) return <Waiting />;
  // Both shifts count in widths of the frame, but CSS takes the second percentage from the height,
  // hence 9/16. In a frame of 360 by 640, a y of 0.16 gives 9%, which is 57.6 pixels, the same as
  // 0.16 of 360. The shift stands before the scale, so zooming doesn't multiply it.
  const { x, y, zoom } = framing;
  // In parts of the picture's own box, which is as large as the frame.
  const transform = `translate(${100 * x}%, ${(100 * y * 9) / 16}%) scale(${zoom})`;
  // A pinch builds on the draft's framing of that moment, not on the one last drawn, so quick
  // steps add up. The width falls back to 1 while there is no element or it has no width.
  return (
    <div ref={frame} className={styles.frame} style={{ background: paper }}>
      <PinchArea
        label="The picture. Move it with the arrow keys, zoom with plus and minus."
        className={styles.framing}
        testId="v4-flash-framing"
        onPinch={(step) => draft.place(framedBy(draft.framing, step, frame.current?.clientWidth || 1))}
      >
        <div className={styles.picture} style={{ transform }}>
          <BytesPicture bytes={picture} fit="contain" />
        </div>
      </PinchArea>
    </div>
  );
}

/**
 * A clip is shown by its first picture and can't be moved or zoomed; the draft uploads its copy
 * without any framing.
 */
function ClipStage({ draft }: { draft: FlashDraft }) {
  const poster = useDraft(draft, ({ shown }) => shown);
  if (!poster) return <Waiting />;
  return (
    <div className={styles.clip}>
      <BytesPicture bytes={poster} fit="contain" />
      <Icon name="playArrow" size={64} />
    </div>
  );
}

interface WordsProps {
  draft: FlashDraft;
  /** Nothing else is shown. */
  alone: boolean;
  onTap: () => void;
}

/**
 * Words of spaces alone count as none, so there is nothing to tap then and the "Aa" button is the
 * way to the field.
 */
function Words({ alone, draft, onTap }: WordsProps) {
  const { busy, words } = useDraft(draft, ({ busy, words }) => ({ busy, words: words.trim() }));
  if (!words) return null;
  // The cast is needed because the type of styles doesn't know custom properties.
  const style = { "--size": alone ? 30 : 24 } as CSSProperties;
  return (
    <button
      type="button"
      className={styles.words}
      style={style}
      disabled={busy}
      data-testid="v4-flash-words"
      onClick={onTap}
    >
      <Text verbatim dir="auto">
        {words}
      </Text>
    </button>
  );
}

/**
 * Each change goes into the draft at once, so "Done" has nothing to save and only hides the field.
 * The text is kept untrimmed here, so spaces at its ends count too, and the counter takes UTF-16
 * units: many an emoji counts as 2.
 */
function Writing({ draft, veiled }: { draft: FlashDraft; veiled: boolean }) {
  const words = useDraft(draft, ({ words }) => words);
  return (
    <div className={styles.writing} data-veiled={veiled}>
      <TextField
        name="Type something"
        hint="Type something"
        value={words}
        onChange={(text) => draft.write(text)}
        maxLines={mostLines}
        maxLength={longestText}
        capitalization="sentences"
        autofocus
        className={styles.input}
        testId="v4-flash-input"
      />
      <Text verbatim className={styles.counter}>
        {`${words.length}/${longestText}`}
      </Text>
    </div>
  );
}

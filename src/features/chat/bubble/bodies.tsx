import type { ComponentType } from "react";
import { CallLogCard } from "#features/calls/log/call-log-card.tsx";
import { VidovArBody } from "#features/calls/vidovars/vidovar-body.tsx";
import { ContactBody } from "#features/cards/contact/contact-card.tsx";
import { LocationBody } from "#features/cards/location/location-card.tsx";
import { PayBody } from "#features/cards/pay/pay-card.tsx";
import { PollBody } from "#features/cards/poll/poll-card.tsx";
import { DorideZedeBubble } from "#features/faces/expressions/doridezede-bubble.tsx";
import { isWritten, preview, previewIsLabel } from "#features/messaging/kinds/message-kinds.ts";
import { isAudioNoteMessage } from "#records/media/audio-note.ts";
import type { MediaKind, Message } from "#records/message.ts";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { tr } from "#ui/language/tr.ts";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { useChatPlace } from "../visit-scope.tsx";
import { revealAndBurn } from "./actions/view-once.tsx";
import styles from "./bodies.module.css";
import type { BubbleProps } from "./bubble-props.ts";
import { AlbumGrid } from "./media/album-grid.tsx";
import { FileBody, VoiceBody } from "./media/cards.tsx";
import { MediaThumb, Sticker } from "./media/tiles.tsx";
import { isOnlyLink } from "./text/only-link.ts";

/** The view for each kind of content, drawn above the caption. Kinds that aren't listed show their preview text. */
const bodies: Partial<Record<MediaKind, ComponentType<BubbleProps>>> = {
  none: () => null,
  image: MediaThumb,
  video: MediaThumb,
  file: FileBody,
  voice: VoiceBody,
  sticker: Sticker,
  contact: ContactBody,
  pay: PayBody,
  location: LocationBody,
  poll: PollBody,
  expression: DorideZedeBubble,
  callLog: CallLogCard,
  callSchedule: VidovArBody,
};

/**
 * How the frame lies around a body. "edge": the body fills it. "bare": there is no frame to see.
 * "card": as usual, but the body has the footer in it.
 */
export type Framing = "usual" | "edge" | "bare" | "card";

const framings: Partial<Record<MediaKind, Framing>> = {
  image: "edge",
  video: "edge",
  sticker: "bare",
  expression: "bare",
  voice: "card",
};

/** More characters than two lines can hold in any window. */
const longestPreview = 1000;

/** Nothing of what it holds may be shown: neither its text, nor its caption, nor the card of its link. */
function isHiddenAsViewOnce({ deleted, mine, viewOnce, viewed }: Message): boolean {
  return deleted || (viewOnce && (viewed || !mine));
}

/** `host` is the website of the build. The card of a link to Zidure stands for a text that says nothing else. */
export function showsText(message: Message, host: string): boolean {
  const isSaid = isWritten(message) && message.text.trim() !== "";
  return isSaid && !isHiddenAsViewOnce(message) && !isOnlyLink(message, host);
}

/** A file of sound is shown like a voice note. */
function shownKind(message: Message): MediaKind {
  return isAudioNoteMessage(message) ? "voice" : message.mediaKind;
}

export function framingOf(message: Message): Framing {
  return isHiddenAsViewOnce(message) ? "usual" : (framings[shownKind(message)] ?? "usual");
}

export function Body(row: BubbleProps) {
  const { message } = row;
  if (message.deleted) return <Text className={styles.quiet}>{tr("msg_deleted")}</Text>;
  if (isHiddenAsViewOnce(message)) return message.viewed ? <Opened /> : <Unopened {...row} />;
  if (row.album) return <AlbumGrid {...row} />;
  const Kind = bodies[shownKind(message)] ?? Preview;
  return <Kind {...row} />;
}

/** The caption is left out, since the bubble draws it below. */
function Preview({ message }: BubbleProps) {
  const alone = { ...message, text: isWritten(message) ? "" : message.text.slice(0, longestPreview) };
  return (
    <Text className={styles.preview} verbatim={!previewIsLabel(alone)} maxLines={2}>
      {preview(alone)}
    </Text>
  );
}

function Unopened(row: BubbleProps) {
  const here = useChatPlace();
  // The message may take a moment to load, and a second tap would read the file while it is moved.
  const open = useAction(() => revealAndBurn(here, row));
  return (
    <button type="button" className={styles.unopened} aria-busy={open.busy} onClick={() => open.run()}>
      <Icon name="localFireDepartment" size={17} />
      <Text>{tr("view_once_tap")}</Text>
    </button>
  );
}

function Opened() {
  return (
    <span className={styles.quiet}>
      <Icon name="checkCircleOutline" size={15} />
      <Text>{tr("view_once_opened")}</Text>
    </span>
  );
}

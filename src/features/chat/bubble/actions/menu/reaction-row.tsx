import type { AppState } from "#core/hall.ts";
import type { PageProps } from "#core/pages.ts";
import { type Conversation, isGone } from "#records/conversation.ts";
import { MediaAlbum } from "#records/media/media-album.ts";
import type { Message } from "#records/message.ts";
import { quickReactions } from "#records/reactions.ts";
import { EmojiGlyph } from "#ui/emoji/emoji-glyph.tsx";
import { showFullEmojiPicker } from "#ui/emoji/emoji-sheet.ts";
import { ReactionPlus } from "#ui/emoji/reaction-buttons.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import type { Place } from "#ui/over/place.ts";
import { showVelmuraModal } from "#ui/over/sheets/sheets.tsx";
import type { Target } from "../../bubble-props.ts";
import { showGone } from "../show-gone.ts";
import styles from "./reaction-row.module.css";

/** An emoji, or the wish to see them all. */
export type Reaction = string | typeof anyOther;
const anyOther = Symbol("any other emoji");

/** The emoji that one tap reacts with, and the way to the others. */
export function ReactionRow({ size, onPick }: { size: number; onPick: (reaction: Reaction) => void }) {
  return (
    <fieldset className={styles.row} aria-label={useLang().tx("Reactions")}>
      {quickReactions.map((emoji) => (
        <button
          key={emoji}
          type="button"
          className={styles.emoji}
          style={{ fontSize: size }}
          onClick={() => onPick(emoji)}
        >
          <EmojiGlyph emoji={emoji} size={size} />
        </button>
      ))}
      <ReactionPlus compact onTap={() => onPick(anyOther)} />
    </fieldset>
  );
}

/** Opens a sheet with only the reactions, without the rest of the menu. */
export async function pickReaction(here: Place, target: Target): Promise<void> {
  const reaction = await showVelmuraModal<object, Reaction>(here, ReactionPicker, {}, { name: "Reactions" });
  if (reaction && !here.gone) await react(here, target, reaction);
}

function ReactionPicker({ close }: PageProps<Reaction>) {
  return (
    <div className={styles.picker}>
      <ReactionRow size={30} onPick={close} />
    </div>
  );
}

/** The message that takes the reaction: of an album, what has one already, since its first item may have been another then. */
function reactedIn(
  { relayAccountId: me = "" }: AppState,
  { group, messages }: Conversation,
  message: Message,
): Message {
  const album = MediaAlbum.membersOf(messages, message);
  return album.find((one) => (group ? one.reactionsBy.has(me) : one.reaction)) ?? message;
}

export async function react(
  here: Place,
  { conversation, message }: Target,
  reaction: Reaction,
): Promise<void> {
  const emoji = typeof reaction === "string" ? reaction : await showFullEmojiPicker(here);
  if (!emoji || here.gone) return;
  if (isGone(conversation, message)) return showGone(here);
  await here.app.messages.react(conversation, reactedIn(here.app, conversation, message), emoji);
}

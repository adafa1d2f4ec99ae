/*
 * Draws a row of emoji buttons, and can open a sheet that holds nothing but this row. In the
 * sheet, a tapped emoji goes to `close`, becomes the sheet's answer and is then sent as the
 * reaction.
 */
import type { PageProps } from "#core/pages.ts";
import { useLang } from "#ui/language/lang-scope.tsx";
import type { Place } from "#ui/over/place.ts";
import { showVelmuraModal } from "#ui/over/sheets.tsx";
import type { Target } from "../bubble-props.ts";
import styles from "./reaction-row.module.css";
import { quickReactions } from "./reactions.ts";

/** The emoji that one tap reacts with. */
export function ReactionRow({ size, onPick }: { size: number; onPick: (emoji: string) => void }) {
  return (
    <fieldset className={styles.row} style={{ fontSize: size }} aria-label={useLang().tx("Reactions")}>
      {quickReactions.map((emoji) => (
        <button key={emoji} type="button" className={styles.emoji} onClick={() => onPick(emoji)}>
          {emoji}
        </button>
      ))}
    </fieldset>
  );
}

/** Opens a sheet with only the reactions, without the rest of the menu. */
export async function pickReaction(here: Place, { conversation, message }: Target): Promise<void> {
  const emoji = await showVelmuraModal<object, string>(here, ReactionPicker, {});
  // Without a pick there is no emoji to send, and the place may have gone while the sheet was
  // open. In both cases nothing is sent.
  if (emoji && !here.gone) await here.app.messages.react(conversation, message, emoji);
}

function ReactionPicker({ close }: PageProps<string>) {
  return (
    <div className={styles.picker}>
      <ReactionRow size={30} onPick={close} />
    </div>
  );
}

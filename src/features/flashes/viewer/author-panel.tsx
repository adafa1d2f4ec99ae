/*
 * Draws what stands under one of the user's own Flashes: a line with the number and names of its
 * viewers, a second line with the reactions, and two buttons. Each button opens another view
 * through `useAction` and calls `restart` when that view's promise resolves, so the page beneath
 * begins its time again instead of going on from where it was covered.
 */
import { Icon, type IconName } from "#ui/elements/icons/icon.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { showStoryComposer } from "../composer/show-composer.ts";
import { openStoryHistory } from "../history/open-history.ts";
import type { StoryItem } from "../story-item.ts";
import styles from "./panels.module.css";

interface PanelProps {
  item: StoryItem;
  /** Shows the page anew, with all of its time. */
  restart: () => void;
}

/** Below one of the user's own: who has seen it, and what they can do about their Flashes. */
export function AuthorPanel({ item, restart }: PanelProps) {
  const here = usePlace();
  const lang = useLang();
  const { reactions, viewers } = item;
  const add = useAction(() => showStoryComposer(here).then(restart));
  const look = useAction(() => openStoryHistory(here).then(restart));
  // With the viewers Ann and Ben this reads “Seen by 2 · Ann, Ben”. Only the phrase with the count
  // goes through `tx`; the names are joined on afterwards.
  const seen =
    viewers.length > 0
      ? `${lang.tx("Seen by {0}", viewers.length)} · ${viewers.join(", ")}`
      : lang.tx("No views yet");
  // Entries are pairs of name and emoji, so two of them give “❤️ Ann  🔥 Ben”. Without reactions
  // the string is empty, and the second line is left out below.
  const reacted = [...reactions].map(([name, emoji]) => `${emoji} ${name}`).join("  ");
  return (
    <div className={styles.author}>
      <Icon name="visibility" size={20} />
      <Text verbatim as="p" maxLines={2} className={styles.seen} data-testid="story-seen">
        {reacted ? `${seen}\n${reacted}` : seen}
      </Text>
      <div className={styles.buttons}>
        <Pill icon="add" label="Add" testId="flash-add" onTap={add.run} />
        <Pill icon="autoAwesomeMotion" label="My Flashbacks" testId="flash-flashbacks" onTap={look.run} />
      </div>
    </div>
  );
}

interface PillProps {
  icon: IconName;
  label: string;
  testId: string;
  onTap: () => void;
}

function Pill({ icon, label, onTap, testId }: PillProps) {
  return (
    <button type="button" className={styles.pill} data-testid={testId} onClick={onTap}>
      <Icon name={icon} size={18} />
      <Text>{label}</Text>
    </button>
  );
}

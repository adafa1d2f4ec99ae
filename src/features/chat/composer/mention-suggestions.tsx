/*
 * Draws the list of people, or the whole group, that the draft's mentions offer, and applies the
 * one that is clicked. The cursor stays in the text field, which points at the marked option
 * through an id made of the list's id and the index. Both sides must build that id alike.
 */
import { Avatar } from "#ui/avatars/avatar.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { useVisit, useVisitState } from "../visit-scope.tsx";
import styles from "./mention-suggestions.module.css";

/** Whom the word at the cursor may mean. The keys that choose among them are pressed in the field. */
export function MentionSuggestions({ id }: { id: string }) {
  const { mentions } = useVisitState().draft;
  const { items, marked } = useVisit(() => ({ items: mentions.items, marked: mentions.marked }));
  const lang = useLang();
  if (items.length === 0) return null;
  return (
    <div id={id} role="listbox" aria-label={lang.tx("Mentions")} className={styles.list}>
      {items.map(({ text, accountId }, index) => (
        <button
          key={accountId ?? text}
          ref={index === marked ? bringIntoSight : undefined}
          id={`${id}-${index}`}
          type="button"
          role="option"
          tabIndex={-1}
          aria-selected={index === marked}
          className={styles.item}
          onClick={() => mentions.applyMention(index)}
        >
          {accountId ? (
            <Avatar of={accountId} size={32} />
          ) : (
            <span className={styles.everyone}>
              <Icon name="groups" size={18} />
            </span>
          )}
          <span className={styles.texts}>
            <Text verbatim maxLines={1} className={styles.name}>
              {text}
            </Text>
            {!accountId && <Text className={styles.note}>Everyone in the group</Text>}
          </span>
        </button>
      ))}
    </div>
  );
}

/**
 * React calls this with the element when an option becomes marked and with null when it no longer
 * is. Being one constant function, it doesn't run again on other renders. "nearest" leaves an
 * option alone that is already in view.
 */
function bringIntoSight(item: HTMLElement | null): void {
  item?.scrollIntoView({ block: "nearest" });
}

/*
 * Lets the user file one post in any number of collections. Each collection is a switch whose
 * state is read from the store, so a tap changes the store and the row follows. Below them the
 * sheet may offer a new collection named after the post's topic, and then a button that turns into
 * a name field. Both ways of creating go through create, which files the post in the new
 * collection at once.
 */
import { type CSSProperties, useState } from "react";
import { EchoTopics } from "#records/zidure/topics.ts";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { VelmuraButton } from "#ui/elements/buttons/buttons.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { OnOffBadge } from "#ui/settings/switch-tile.tsx";
import { Text } from "#ui/text/text.tsx";
import { TextField } from "#ui/text/text-field.tsx";
import { topicIcon } from "../elements/topics/topic-icons.ts";
import { CollectionRow } from "./collection-row.tsx";
import { longestName, type StoredCard } from "./collections.ts";
import styles from "./saved.module.css";
import { countOf } from "./words.ts";

export interface FocusSheetProps {
  card: StoredCard;
  postKey: string;
  community?: boolean;
  /** The code of what the post is about. */
  topic?: string | undefined;
}

/** Each tap on a collection files the post there, or takes it out again. */
export function FocusSheet({ card, postKey, community = false, topic: code = "" }: FocusSheetProps) {
  const { collections } = useAppState().zidure;
  const lang = useLang();
  const all = useApp(() => collections.all);
  // Undefined means that the name field is closed and its button shows; an empty string means that
  // it is open with nothing typed yet.
  const [name, setName] = useState<string>();
  const [problem, setProblem] = useState<string>();
  const topic = EchoTopics.byCode(code);
  const topicName = topic && lang.tx(topic.label);
  // Compared with the translated label and without regard to case, because that label is the name
  // the new collection would get. A match takes the offer away, as the switch for that collection
  // is already in the list.
  const hasTopic = all.some(({ name }) => name.toLowerCase() === topicName?.toLowerCase());

  function toggle(id: string): void {
    collections.toggleInFocus(id, postKey, card, { community });
  }

  function create(wanted: string): void {
    // The text field has its own limit, but a topic's name comes here without passing through it,
    // so the length is cut for both.
    const made = collections.newFocus(wanted.slice(0, longestName));
    if (!made) {
      // The store answers a blank name and one already in use alike, with nothing, so the name
      // itself decides which message is shown.
      setProblem(wanted.trim() ? "You already have a Reruv with that name" : "Give it a name");
      return;
    }
    // A new collection doesn't hold the post yet, so this toggle files it. Clearing the name
    // afterwards closes the field.
    toggle(made.id);
    setName(undefined);
    setProblem(undefined);
  }

  return (
    <div className={styles.sheet}>
      {all.map((one) => {
        const holds = one.keys.includes(postKey);
        return (
          <CollectionRow
            key={one.id}
            name={one.name}
            subtitle={[countOf(one), one.keys.length]}
            trailing={<OnOffBadge on={holds} />}
            role="switch"
            aria-checked={holds}
            testId={`v4-focus-pick-${one.id}`}
            onClick={() => toggle(one.id)}
          />
        );
      })}
      {topic && topicName && !hasTopic && (
        <button
          type="button"
          className={styles.row}
          style={{ "--tone": topic.colour } as CSSProperties}
          data-testid="v4-focus-topic"
          onClick={() => create(topicName)}
        >
          <span className={styles.topic}>
            <Icon name={topicIcon(topic)} size={24} />
          </span>
          <span className={styles.texts}>
            <Text verbatim className={styles.name}>{`${lang.tx("New Reruv")}: ${topicName}`}</Text>
            <Text className={styles.subtitle}>Named after this post's topic</Text>
          </span>
        </button>
      )}
      {name === undefined ? (
        <button type="button" className={styles.new} data-testid="v4-focus-new" onClick={() => setName("")}>
          <Icon name="add" />
          <Text>New Reruv</Text>
        </button>
      ) : (
        <div className={styles.naming}>
          <TextField
            name="Name your Reruv"
            hint="Name your Reruv"
            value={name}
            onChange={setName}
            maxLength={longestName}
            capitalization="sentences"
            autofocus
            problem={problem}
            testId="v4-focus-name"
          />
          <VelmuraButton label="Create" testId="v4-focus-create" onPressed={() => create(name)} />
        </div>
      )}
    </div>
  );
}

/*
 * Looks up emoji while the user types and gives the picked one, in the chosen skin, to the caller.
 * The matches are worked out again when the words or the tone change. Their order is that of
 * findEmoji, and both the list and Enter in the field rely on it: Enter picks the emoji that leads
 * the list.
 */
import { useMemo, useRef, useState } from "react";
import { IconButton } from "../elements/buttons/icon-button.tsx";
import { useLang } from "../language/lang-scope.tsx";
import { useCursor } from "../lists/use-cursor.tsx";
import { VelmuraSearchField } from "../text/search-field.tsx";
import { Text } from "../text/text.tsx";
import { findEmoji, withTone } from "./emoji.ts";
import { EmojiGlyph } from "./emoji-glyph.tsx";
import styles from "./emoji-search.module.css";

interface BrandEmojiSearchProps {
  tone: number;
  onPick: (emoji: string) => void;
  leave: () => void;
}

/** Finds emoji by their names. Enter picks the first one. */
export function BrandEmojiSearch({ tone, onPick, leave }: BrandEmojiSearchProps) {
  const [wanted, look] = useState("");
  const found = useMemo(
    () => findEmoji(wanted).map((emoji) => ({ text: withTone(emoji, tone), name: emoji.name })),
    [wanted, tone],
  );
  // Undefined while nothing matches. A status line then takes the place of the list, and Enter
  // does nothing.
  const [first] = found;
  // The words are the key of the list, so each change of them builds a new one, and neither its
  // cursor nor its scrolling carries over to other matches.
  return (
    <div className={styles.search}>
      {first ? (
        <Found key={wanted} found={found} onPick={onPick} />
      ) : (
        <Text as="p" className={styles.none} role="status">
          {wanted.trim() ? "No matches" : "Type to search every emoji"}
        </Text>
      )}
      <div className={styles.row}>
        <IconButton icon="arrowBack" label="Back" onClick={leave} />
        <VelmuraSearchField
          hint="Search emoji"
          autofocus
          value={wanted}
          onChange={look}
          onSubmit={() => first && onPick(first.text)}
        />
      </div>
    </div>
  );
}

interface Result {
  text: string;
  name: string;
}

function Found({ found, onPick }: { found: readonly Result[]; onPick: (emoji: string) => void }) {
  const list = useRef<HTMLUListElement>(null);
  // Just the button at the stop is reached with Tab. The others have a tabIndex of -1 and are left
  // to the arrow keys.
  const { stop, listProps, itemProps } = useCursor(list, { items: found, keyOf: ({ text }) => text });
  // Relies on the list having one child for each item, in the same order. Another element among
  // them would shift the index.
  const reveal = (index: number) => list.current?.children[index]?.scrollIntoView({ inline: "nearest" });
  return (
    <ul
      ref={list}
      className={styles.found}
      aria-label={useLang().tx("Search results")}
      {...listProps({ ArrowRight: 1, ArrowLeft: -1 }, reveal)}
    >
      {found.map(({ text, name }, index) => (
        <li key={text} {...itemProps(index)}>
          <button
            type="button"
            className={styles.one}
            aria-label={name}
            data-tip={name}
            tabIndex={index === stop ? 0 : -1}
            onClick={() => onPick(text)}
          >
            <EmojiGlyph emoji={text} size={26} />
          </button>
        </li>
      ))}
    </ul>
  );
}

/*
 * Lets the user pick an emoji from the grid of a category or from a search, which replaces the
 * grid while it is open. Both hand the choice to the same function, which remembers it and then
 * closes the picker with it. The skin tone is a setting: the menu button at the end of the
 * categories writes it, and the picker reads it and passes it to the grid and the search.
 */
import { useState } from "react";
import type { PageProps } from "#core/pages.ts";
import { Icon, type IconName } from "../elements/icons/icon.tsx";
import { GridInSight } from "../lists/grid-in-sight.tsx";
import { TipButton } from "../over/notices/tip-button.tsx";
import { useMenu } from "../over/popups/popup-menu.tsx";
import { Text } from "../text/text.tsx";
import { useTyped } from "../text/use-typing.tsx";
import { useSetting } from "../use-setting.ts";
import { useWayBack } from "../use-way-back.ts";
import { type EmojiGroup, emojiOf, nameOfEmoji, skinTones, withTone } from "./emoji.ts";
import { EmojiGlyph } from "./emoji-glyph.tsx";
import styles from "./emoji-picker.module.css";
import { BrandEmojiSearch } from "./emoji-search.tsx";

type Category = "recents" | EmojiGroup;

/**
 * The buttons appear in this order. The type asks for an entry for each group of emoji, so a new
 * group doesn't compile until it has a label and an icon here.
 */
const categories: Record<Category, { label: string; icon: IconName }> = {
  recents: { label: "Recently used", icon: "history" },
  smileys: { label: "Smileys", icon: "emojiEmotions" },
  people: { label: "People", icon: "emojiPeople" },
  animals: { label: "Animals and nature", icon: "emojiNature" },
  food: { label: "Food and drink", icon: "emojiFoodBeverage" },
  travel: { label: "Travel and places", icon: "emojiTransportation" },
  activities: { label: "Activities", icon: "emojiEvents" },
  objects: { label: "Objects", icon: "emojiObjects" },
  symbols: { label: "Symbols", icon: "emojiSymbols" },
  flags: { label: "Flags", icon: "flag" },
};

/**
 * The position of a label is the number of its tone, in step with skinTones: 3 is "Medium skin"
 * and 🏽. Moving a label alone would make the menu set another tone than it names.
 */
const tones = [
  "No skin tone",
  "Light skin",
  "Medium-light skin",
  "Medium skin",
  "Medium-dark skin",
  "Dark skin",
];

/** How many are remembered. */
const mostRecents = 28;

/** Every emoji, by category and by name. It closes with the one that is picked. */
export function EmojiPicker({ close }: PageProps<string>) {
  const [recents, rememberRecents] = useSetting("emojiRecents");
  const [tone] = useSetting("emojiTone");
  // Decided once, on opening. Without recent emoji it starts with the smileys, as the grid would
  // be empty.
  const [category, open] = useState<Category>(recents.length > 0 ? "recents" : "smileys");
  const [searching, search] = useState(false);
  useWayBack(searching, () => search(false));
  useTyped(() => search(true));

  function pick(emoji: string): void {
    // Taking the emoji out of its old place first keeps it from being listed twice. With 28
    // remembered, a new one pushes out the last, while one of the 28 just moves to the front. The
    // text includes the skin, so 👍 and 👍🏽 count as two.
    rememberRecents([emoji, ...recents.filter((one) => one !== emoji)].slice(0, mostRecents));
    close(emoji);
  }

  if (searching) return <BrandEmojiSearch tone={tone} onPick={pick} leave={() => search(false)} />;
  // The key gives each category a grid of its own, so that the next one doesn't start where the
  // last was scrolled to.
  return (
    <div className={styles.picker}>
      <EmojiGrid key={category} category={category} recents={recents} tone={tone} onPick={pick} />
      <BrandEmojiBar search={() => search(true)} />
      <div className={styles.categories}>
        {Object.entries(categories).map(([key, { label, icon }]) => (
          <TipButton
            key={key}
            className={styles.category}
            label={label}
            aria-pressed={key === category}
            onClick={() => open(key as Category)}
          >
            <Icon name={icon} size={20} />
          </TipButton>
        ))}
        <SkinTone />
      </div>
    </div>
  );
}

interface EmojiGridProps {
  category: Category;
  recents: readonly string[];
  tone: number;
  onPick: (emoji: string) => void;
}

function EmojiGrid({ category, recents, tone, onPick }: EmojiGridProps) {
  // Recent emoji are stored in the skin they were picked in and shown just so, whatever the tone
  // is now. The other categories get the current tone here. The name is without a skin in both
  // cases: 👍🏽 is "thumbs up".
  const shown =
    category === "recents"
      ? recents.map((text) => ({ text, name: nameOfEmoji(text) }))
      : emojiOf[category].map((emoji) => ({ text: withTone(emoji, tone), name: emoji.name }));
  return (
    <div className={styles.emoji} data-scrolls>
      {shown.length === 0 && (
        <Text as="p" className={styles.none}>
          No Recents
        </Text>
      )}
      <GridInSight name={categories[category].label} items={shown} keyOf={({ text }) => text} leastWidth={42}>
        {({ text, name }, tabIndex) => (
          <button
            type="button"
            className={styles.one}
            aria-label={name}
            data-tip={name}
            tabIndex={tabIndex}
            onClick={() => onPick(text)}
          >
            <EmojiGlyph emoji={text} size={28} />
          </button>
        )}
      </GridInSight>
    </div>
  );
}

function BrandEmojiBar({ search }: { search: () => void }) {
  return (
    <button type="button" className={styles.bar} onClick={search}>
      <Icon name="search" size={24} />
      <Text>Search every emoji</Text>
    </button>
  );
}

/** Which skin people have, in all categories. */
function SkinTone() {
  const [tone, choose] = useSetting("emojiTone");
  const openMenu = useMenu();
  // Hand 3 is ✋🏽. A number outside the list adds nothing and leaves the plain hand.
  const hand = (index: number) => (
    <span aria-hidden>
      <EmojiGlyph emoji={`✋${skinTones[index] ?? ""}`} size={20} />
    </span>
  );

  async function ask(below: HTMLElement): Promise<void> {
    const entries = tones.map((label, value) => ({
      value,
      label,
      chosen: value === tone,
      after: hand(value),
    }));
    const chosen = await openMenu(below, { name: "Skin tone", entries });
    // Compared with undefined because 0, no skin tone, is a choice too and would fail a plain
    // truth test.
    if (chosen !== undefined) choose(chosen);
  }

  return (
    <TipButton
      className={styles.category}
      label="Skin tone"
      aria-haspopup="menu"
      onClick={({ currentTarget }) => ask(currentTarget)}
    >
      {hand(tone)}
    </TipButton>
  );
}

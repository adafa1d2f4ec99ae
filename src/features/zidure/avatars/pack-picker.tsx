/*
 * Lets a face be picked from the pack. The search text and the tone are its state, and the grid
 * follows from both on each render. Tapping a tone only recolours the faces; tapping a face closes
 * the picker with the code made of that face and the tone. Closing with an empty text is an answer
 * too, which the caller has to tell apart from undefined.
 */
import { useState } from "react";
import type { PageProps } from "#core/pages.ts";
import { AvatarPack } from "#records/zidure/avatar-pack.ts";
import { TextButton } from "#ui/elements/buttons/buttons.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { GridInSight } from "#ui/lists/grid-in-sight.tsx";
import { TipButton } from "#ui/over/notices/tip-button.tsx";
import { SheetCloseButton } from "#ui/over/sheets/corner-close.tsx";
import { VelmuraSearchField } from "#ui/text/search-field.tsx";
import { Text } from "#ui/text/text.tsx";
import { EchoPnAvatar, packGround } from "./pack-avatar.tsx";
import styles from "./pack-picker.module.css";
import { searchPack } from "./pack-words.ts";

/**
 * `forVoice` changes the texts and also withholds the button that closes with an empty text; that
 * button needs a `current` as well.
 */
export interface PackPickerProps {
  /** The face that the user has. */
  current: string | undefined;
  /** It is for their @handle, and not for one Varo. */
  forVoice: boolean;
}

/**
 * The numbers from 0 to AvatarPack.tones - 1, as packGround and AvatarPack.code take them. Labels
 * count from 1.
 */
const tones = Array.from({ length: AvatarPack.tones }, (_, tone) => tone);

/** All drawn faces in one of their tones. It closes with the code of the one that was chosen. */
export function PackPicker({ current, forVoice, close }: PackPickerProps & PageProps<string>) {
  const lang = useLang();
  // Begins with the tone of the face they have, or with 0 when there is no code that can be
  // parsed. `current` counts here on the first render only; a later change of it doesn't move the
  // tone.
  const [tone, setTone] = useState(AvatarPack.parse(current)?.tone ?? 0);
  const [query, setQuery] = useState("");
  const found = searchPack(query);
  return (
    <div className={styles.picker} data-testid="pack-picker">
      <div className={styles.title}>
        <Text as="h2">{forVoice ? "A mark for your profile" : "Your mark in this Varo"}</Text>
        {!forVoice && current !== undefined && (
          <TextButton label="Use wave-mark" onPressed={() => close("")} testId="pack-none" />
        )}
        <SheetCloseButton />
      </div>
      <Text as="p" className={styles.note}>
        {forVoice
          ? "A mark from the built-in pack. Everyone who sees your profile sees the one you choose."
          : "Chosen from the pack, never a photo — nothing here can tie your wave-mark to a face. The same mark in two Varos is a small hint you are the same person; pick freely."}
      </Text>
      <VelmuraSearchField
        hint="Search the pack — rabbit, moon, rocket, tea…"
        value={query}
        onChange={setQuery}
        testId="pack-search"
      />
      {/* biome-ignore lint/a11y/useSemanticElements: it isn't part of a form */}
      <div className={styles.tones} role="group" aria-label={lang.tx("Colour")}>
        {tones.map((one) => (
          <button
            key={one}
            type="button"
            className={styles.tone}
            style={{ background: packGround(one) }}
            aria-label={lang.tx("Colour {0}", one + 1)}
            aria-pressed={one === tone}
            data-testid={`pack-tone-${one}`}
            onClick={() => setTone(one)}
          />
        ))}
      </div>
      <div className={styles.faces} data-scrolls>
        {found.length === 0 ? (
          <Text as="p" className={styles.none}>
            Nothing in the pack matches that.
          </Text>
        ) : (
          <GridInSight name="Marks" items={found} keyOf={String} leastWidth={54} gap={10}>
            {(glyph, tabIndex) => {
              // The code holds the face and the tone together. With `paw:0` as `current`, choosing
              // tone 1 leaves no face pressed, since none of the codes in the grid equals it any
              // more.
              const code = AvatarPack.code(glyph, tone);
              return (
                <TipButton
                  className={styles.face}
                  label={glyph}
                  tabIndex={tabIndex}
                  aria-pressed={code === current}
                  data-testid={`pack-${glyph}`}
                  onClick={() => close(code)}
                >
                  <EchoPnAvatar code={code} size={52} />
                </TipButton>
              );
            }}
          </GridInSight>
        )}
      </div>
    </div>
  );
}

/*
 * Lets the user pick one colour and hands the pick to whoever opened the sheet. A tap on a swatch
 * closes it at once, either with no code for the theme's colour or with the swatch's index. The
 * bars and the hex field only change a draft held here, which becomes a pick when its button is
 * pressed.
 */
import { useState } from "react";
import type { PageProps } from "#core/pages.ts";
import { VelmuraButton, VelmuraButtonBar } from "#ui/elements/buttons/buttons.tsx";
import { Icon, type IconName } from "#ui/elements/icons/icon.tsx";
import type { Words } from "#ui/language/lang.ts";
import { useLang } from "#ui/language/lang-scope.tsx";
import { type Colour, css, inkOn } from "#ui/theme/colour.ts";
import { type ColourCode, colourOfCode, customCode, hexOf, skinSwatches } from "#ui/theme/skin-colours.ts";
import { EditorNote, SheetColumn, SheetHeading } from "../editor-parts.tsx";
import { VelmuraColourPicker } from "./colour-picker.tsx";
import styles from "./palette-sheet.module.css";

export interface PaletteSheetProps {
  /** What the colour is for. */
  title: string;
  /** The user's choice so far. */
  code: ColourCode | undefined;
  /** What it is while the user has chosen none. */
  themeColour: Colour;
}

/** Without a code, the user wants the theme's own colour. */
export interface ColourPick {
  /**
   * Undefined is a pick of its own. Closing the sheet without any pick is something else, and
   * leaves the earlier choice as it was.
   */
  code: ColourCode | undefined;
}

/** Offers the theme's colour, the swatches and any other, and closes with the one that is picked. It stores nothing. */
export function PaletteSheet({ title, code, themeColour, close }: PaletteSheetProps & PageProps<ColourPick>) {
  // The draft starts from the user's colour, or from the theme's where there is none. The picker
  // reads it only once, so later changes flow from the picker to here and not back.
  const [own, setOwn] = useState(colourOfCode(code) ?? themeColour);
  // A preset's code is its place in `skinSwatches`: the swatch at index 3 closes with code 3 and
  // is marked when the code is 3. Reordering that list would change what existing codes mean.
  return (
    <SheetColumn>
      <EditorNote text="The first swatch is the theme's own colour." />
      <div className={styles.swatches}>
        <Swatch
          name="The theme's own"
          colour={themeColour}
          icon="autoAwesome"
          selected={code === undefined}
          onTap={() => close({ code: undefined })}
          testId={`palette-${title}-theme`}
        />
        {skinSwatches.map(({ name, colour }, preset) => (
          <Swatch
            key={name}
            name={name}
            colour={colour}
            icon={preset === code ? "check" : undefined}
            selected={preset === code}
            onTap={() => close({ code: preset })}
            testId={`palette-${title}-${preset}`}
          />
        ))}
      </div>
      <div>
        <SheetHeading title="Your own colour" />
        <EditorNote text="Slide along the bars, or type a hex code." />
      </div>
      <VelmuraColourPicker initial={own} onChanged={setOwn} />
      <VelmuraButtonBar>
        <VelmuraButton
          icon="colorize"
          label={["Use {0}", hexOf(own)]}
          onPressed={() => close({ code: customCode(own) })}
          testId={`palette-${title}-own`}
        />
      </VelmuraButtonBar>
    </SheetColumn>
  );
}

interface SwatchProps {
  name: Words;
  colour: Colour;
  /**
   * Undefined leaves the swatch bare, as with presets that aren't chosen.
   */
  icon: IconName | undefined;
  selected: boolean;
  onTap: () => void;
  testId: string;
}

function Swatch({ name, colour, icon, selected, onTap, testId }: SwatchProps) {
  // The button shows at most an icon, so the translated name serves both as its accessible label
  // and as its tip.
  const label = useLang().say(name);
  return (
    <button
      type="button"
      className={styles.swatch}
      style={{ backgroundColor: css(colour), color: css(inkOn(colour)) }}
      aria-label={label}
      aria-pressed={selected}
      data-tip={label}
      data-testid={testId}
      onClick={onTap}
    >
      {icon && <Icon name={icon} size={20} />}
    </button>
  );
}

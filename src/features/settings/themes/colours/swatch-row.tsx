import type { ReactNode } from "react";
import { Icon, type IconName } from "#ui/elements/icons/icon.tsx";
import type { Words } from "#ui/language/lang.ts";
import { useLang } from "#ui/language/lang-scope.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import { PanelRow } from "#ui/settings/panel-row.tsx";
import { type Colour, css, withAlpha } from "#ui/theme/colour.ts";
import { type ColourCode, colourOfCode } from "#ui/theme/skin-colours.ts";
import { type ColourPick, PaletteSheet, type PaletteSheetProps } from "./palette-sheet.tsx";
import styles from "./swatch-row.module.css";

interface SwatchRowProps extends Omit<PaletteSheetProps, "title"> {
  label: string;
  icon: IconName;
  /** Without a code, the user wants the theme's own colour again. */
  onPick: (code: ColourCode | undefined) => void;
  /** Shown while the user has chosen none. */
  hint?: string | undefined;
  /** Takes the place of whatever else the row would say. */
  warning?: Words | undefined;
  testId?: string;
}

/** One colour that the user can choose. */
export function SwatchRow({
  label,
  icon,
  code,
  onPick,
  hint = "The theme's own",
  warning,
  testId,
  ...row
}: SwatchRowProps) {
  const here = usePlace();
  const lang = useLang();
  // Some inks are translucent, and would show the ground of the swatch rather than their own.
  const themeColour = withAlpha(row.themeColour, 1);

  async function openPalette(): Promise<void> {
    const palette = { title: label, code, themeColour };
    const pick = await showVelmuraSheet<PaletteSheetProps, ColourPick>(here, PaletteSheet, palette, {
      title: label,
    });
    if (pick) onPick(pick.code);
  }

  return (
    <PanelRow
      icon={icon}
      title={label}
      subtitle={warning ?? (code === undefined ? hint : "Your choice")}
      onTap={openPalette}
      testId={testId}
      control={
        <SwatchButton
          icon="palette"
          label={["Choose the {0} colour", lang.tx(label)]}
          onTap={openPalette}
          testId={`swatch-${label}`}
        >
          <ColourSample colour={colourOfCode(code) ?? themeColour} />
        </SwatchButton>
      }
    />
  );
}

function ColourSample({ colour }: { colour: Colour }) {
  return <span className={styles.colour} style={{ background: css(colour) }} />;
}

interface SwatchButtonProps {
  icon: IconName;
  label: Words;
  onTap: () => void;
  testId: string;
  /** A sample of what is chosen. */
  children: ReactNode;
}

/** Stands at the end of a row that does the same, so the Tab key stops only at the row. */
export function SwatchButton({ icon, label, onTap, testId, children }: SwatchButtonProps) {
  return (
    <button
      type="button"
      className={styles.button}
      tabIndex={-1}
      aria-label={useLang().say(label)}
      data-testid={testId}
      onClick={onTap}
    >
      <span className={styles.chip} data-testid="swatch-chip">
        {children}
      </span>
      <Icon name={icon} size={18} />
    </button>
  );
}

import { type ComponentProps, useEffect, useRef, useState } from "react";
import { SpectrumBar } from "#ui/settings/spectrum-bar.tsx";
import { Text } from "#ui/text/text.tsx";
import { TextField } from "#ui/text/text-field.tsx";
import { type Colour, css } from "#ui/theme/colour.ts";
import { hexOf, parseHex } from "#ui/theme/skin-colours.ts";
import styles from "./colour-picker.module.css";
import { colourOfHsv, type Hsv, hsvOf } from "./hsv.ts";

interface VelmuraColourPickerProps {
  /** Read only once. */
  initial: Colour;
  /** Told at every move of a bar, and of every code that is typed in full. */
  onChanged: (colour: Colour) => void;
}

const pureHue = (hue: number) => colourOfHsv({ hue, saturation: 1, value: 1 });
const rainbow = [pureHue(0), ...Array.from({ length: 12 }, (_, step) => pureHue(30 * (step + 1)))] as const;

/** At 360 the thumb would be back at the start of its bar. */
const lastHue = 359.9;

const digitsOf = (colour: Colour) => hexOf(colour).slice(1);

/** Any opaque colour, by its code or along three bars. */
export function VelmuraColourPicker({ initial, onChanged }: VelmuraColourPickerProps) {
  const [hsv, setHsv] = useState(() => hsvOf(initial));
  const [typed, setTyped] = useState(() => digitsOf(initial));
  const colourWith = (change: Partial<Hsv>) => colourOfHsv({ ...hsv, ...change });
  const isBad = typed !== "" && parseHex(typed) === undefined;
  const picker = useRef<HTMLDivElement>(null);
  // Whoever types another one at once replaces it: behind it, that would be no code.
  useEffect(() => picker.current?.querySelector("input")?.select(), []);

  function slide(change: Partial<Hsv>): void {
    setHsv({ ...hsv, ...change });
    setTyped(digitsOf(colourWith(change)));
    onChanged(colourWith(change));
  }

  function type(text: string): void {
    setTyped(text);
    const colour = parseHex(text);
    if (colour === undefined) return;
    setHsv(hsvOf(colour));
    onChanged(colour);
  }

  return (
    <div ref={picker} className={styles.picker} data-testid="colour-picker">
      <div className={styles.code}>
        <span
          className={styles.swatch}
          style={{ background: css(colourOfHsv(hsv)) }}
          data-testid="colour-picker-swatch"
        />
        <TextField
          name="Hex code"
          hint="RRGGBB"
          leading="#"
          plain
          capitalization="characters"
          value={typed}
          onChange={type}
          // While the code isn't whole, Enter does nothing. It would take the last whole code in place of what stands there.
          onEnter={isBad ? () => {} : undefined}
          limit={(_, text) => text.replace(/[^#\da-f]/gi, "").slice(0, "#RRGGBB".length)}
          problem={isBad ? "Six letters or numbers, 0–9 and A–F, like 3A7BD5" : undefined}
          problemTestId="colour-picker-hex-bad"
          className={styles.hex}
          testId="colour-picker-hex"
        />
      </div>
      <LabelledBar
        name="Colour"
        colors={rainbow}
        value={hsv.hue / 360}
        onChanged={(at) => slide({ hue: Math.min(at * 360, lastHue) })}
        testId="spectrum-hue"
      />
      <LabelledBar
        name="Strength"
        colors={[colourWith({ saturation: 0 }), colourWith({ saturation: 1 })]}
        value={hsv.saturation}
        onChanged={(saturation) => slide({ saturation })}
        testId="spectrum-saturation"
      />
      <LabelledBar
        name="Brightness"
        colors={[colourWith({ value: 0 }), colourWith({ value: 1 })]}
        value={hsv.value}
        onChanged={(value) => slide({ value })}
        testId="spectrum-value"
      />
    </div>
  );
}

function LabelledBar(bar: ComponentProps<typeof SpectrumBar>) {
  return (
    <div>
      <Text as="div" className={styles.label} aria-hidden>
        {bar.name}
      </Text>
      <SpectrumBar {...bar} />
    </div>
  );
}

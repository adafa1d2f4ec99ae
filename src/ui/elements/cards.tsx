/*
 * Wraps contents in a box whose measures and colours come from props as inline styles, while data
 * attributes tell the stylesheet about emphasis and raising. A colour that is left out sets no
 * inline style, so the stylesheet's own value holds.
 */
import type { ReactNode } from "react";
import type { Words } from "../language/lang.ts";
import { Text, worded } from "../text/text.tsx";
import { type Colour, css, withAlpha } from "../theme/colour.ts";
import { useTheme } from "../theme/themed.tsx";
import styles from "./cards.module.css";

interface SurfaceCardProps {
  /** The room inside, as CSS writes a padding. */
  inset: string | number;
  color?: Colour | undefined;
  /** Stands out from the cards beside it. */
  emphasis?: boolean;
  testId?: string;
  children: ReactNode;
}

export function SurfaceCard({ inset, color, emphasis = false, testId, children }: SurfaceCardProps) {
  const background = color === undefined ? undefined : css(color);
  return (
    <div
      className={styles.surface}
      style={{ padding: inset, background }}
      data-emphasis={emphasis}
      data-testid={testId}
    >
      {children}
    </div>
  );
}

interface GlassCardProps {
  inset: string | number;
  /**
   * The card adds 1.25 to it, and React writes plain numbers as pixels: 12 becomes a corner of
   * 13.25px.
   */
  radius: number;
  /** Colours its edge, to say what it is about. */
  edge?: Colour | undefined;
  /**
   * Reaches the page as the text "true" or "false", so a style rule has to compare the value, not
   * just look for the attribute.
   */
  raised?: boolean;
  testId?: string | undefined;
  children: ReactNode;
}

export function GlassCard({ inset, radius, edge, raised = false, testId, children }: GlassCardProps) {
  // Only matters with an `edge`, whose opacity is 0.55 on a dark theme and 0.5 otherwise.
  const dark = useTheme().tokens.palette.brightness === "dark";
  return (
    <div
      className={styles.glass}
      style={{
        padding: inset,
        borderRadius: radius + 1.25,
        borderColor: edge === undefined ? undefined : css(withAlpha(edge, dark ? 0.55 : 0.5)),
      }}
      data-raised={raised}
      data-testid={testId}
    >
      {children}
    </div>
  );
}

/** A quiet word under cards and lists. */
export function CardNote({ text, testId = "card-note" }: { text: Words; testId?: string }) {
  return <Text as="p" {...worded(text)} className={styles.note} data-testid={testId} />;
}

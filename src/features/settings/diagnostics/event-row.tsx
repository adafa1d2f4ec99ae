/*
 * Draws one event of the log as a row: a dot, the action, a badge with the category, the time and,
 * if there are any, the fields. The category picks one colour from the theme, and the dot, the
 * badge's fill and its ink are all derived from that.
 */
import { memo } from "react";
import type { DiagEvent } from "#storage/event-log.ts";
import { Text } from "#ui/text/text.tsx";
import { type Colour, css, over, readable, textContrast, withAlpha } from "#ui/theme/colour.ts";
import type { VelmuraTheme } from "#ui/theme/theme.ts";
import { useTheme } from "#ui/theme/themed.tsx";
import { fieldsText, hhmmss } from "./diagnostics-texts.ts";
import styles from "./event-row.module.css";

/**
 * `memo` compares the event by identity, so a new list that holds the same event objects doesn't
 * draw their rows again.
 */
export const EventRow = memo(function EventRow({ event: { t, cat, action, data } }: { event: DiagEvent }) {
  const theme = useTheme();
  const { page, ink2 } = theme.tokens;
  const colour = catColor(cat, theme);
  const fill = withAlpha(colour, 0.14);
  // Amber, for one, can't be read on a light page. The dot and the fill still show it.
  const ink = readable(colour, over(fill, page), ink2, textContrast);
  // An event without data gives undefined, and one whose fields are all undefined gives "{}".
  // Neither gets a line of its own.
  const fields = data && fieldsText(data);
  return (
    <div className={styles.row} data-selectable>
      <span className={styles.dot} style={{ background: css(colour) }} />
      <div className={styles.title}>
        <Text verbatim maxLines={1} className={styles.action}>
          {action}
        </Text>
        <Text verbatim className={styles.badge} style={{ background: css(fill), color: css(ink) }}>
          {cat}
        </Text>
      </div>
      <Text as="time" verbatim>
        {hhmmss(t)}
      </Text>
      {fields && fields !== "{}" && (
        <Text verbatim className={styles.fields}>
          {fields}
        </Text>
      )}
    </div>
  );
});

function catColor(category: string, { colors, tokens }: VelmuraTheme): Colour {
  const colours: Partial<Record<string, Colour>> = {
    relay: colors.brand,
    msg: tokens.green,
    media: tokens.magenta,
    contact: 0xfff5a623,
    error: colors.danger,
  };
  // A category that isn't listed, such as "net", is drawn muted.
  return colours[category] ?? tokens.muted;
}

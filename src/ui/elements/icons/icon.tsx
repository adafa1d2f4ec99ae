import type { CSSProperties } from "react";
import styles from "./icon.module.css";
import * as drawings from "./icons.ts";

const icons = { ...drawings };
export type IconName = keyof typeof icons;

export interface IconProps {
  name: IconName;
  size?: number;
  /** Only where no text beside it says the same. */
  label?: string | undefined;
}

/** A rounded icon in the colour of the text around it. Beside a text, it grows with what people read. */
export function Icon({ name, size = 24, label }: IconProps) {
  const drawing = icons[name];
  const shapes = drawing.slice(drawing.indexOf(">") + 1, drawing.lastIndexOf("<"));
  const named = label ? { role: "img", "aria-label": label } : { "aria-hidden": true };
  return (
    <svg
      className={styles.icon}
      style={{ "--size": size } as CSSProperties}
      viewBox="0 0 24 24"
      {...named}
      // biome-ignore lint/security/noDangerouslySetInnerHtml: the drawings are part of the program
      dangerouslySetInnerHTML={{ __html: shapes }}
    />
  );
}

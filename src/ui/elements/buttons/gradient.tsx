import { Text, type TextProps } from "../../text/text.tsx";
import { Icon, type IconProps } from "../icons/icon.tsx";
import styles from "./gradient.module.css";

/** An icon in the accent of the theme. Among settings on a dark ground it is white. */
export function GradientIcon(icon: IconProps) {
  return (
    <span className={styles.icon}>
      <Icon {...icon} />
    </span>
  );
}

/** A text in the accent of the theme. */
export function GradientText({ style, ...text }: TextProps) {
  return <Text {...text} style={{ ...style, color: "var(--green)" }} />;
}

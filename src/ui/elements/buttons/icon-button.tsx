/*
 * Draws one icon inside a `TipButton`. A caller's class is added to the button's own, and the
 * remaining props go on to the `TipButton` unchanged.
 */
import { TipButton, type TipButtonProps } from "../../over/notices/tip-button.tsx";
import { Icon, type IconName } from "../icons/icon.tsx";
import styles from "./icon-button.module.css";

interface IconButtonProps extends Omit<TipButtonProps, "children"> {
  icon: IconName;
  size?: number;
}

/** A compact button that is only an icon. */
export function IconButton({ icon, size = 20, className = "", ...rest }: IconButtonProps) {
  return (
    <TipButton className={`${styles.button} ${className}`} {...rest}>
      <Icon name={icon} size={size} />
    </TipButton>
  );
}

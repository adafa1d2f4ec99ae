import type { ButtonHTMLAttributes, Ref } from "react";
import { Icon, type IconName } from "./icon.tsx";
import styles from "./icon-button.module.css";
import { useLang } from "./lang-scope.tsx";

interface IconButtonProps extends Omit<ButtonHTMLAttributes<HTMLButtonElement>, "children" | "title"> {
  icon: IconName;
  /** What it does: read out, and shown when the pointer rests on it. */
  label: string;
  size?: number;
  ref?: Ref<HTMLButtonElement>;
}

/** A compact button that is only an icon. */
export function IconButton({ icon, label, size = 20, className = "", ...rest }: IconButtonProps) {
  const said = useLang().tx(label);
  return (
    <button
      type="button"
      className={`${styles.button} ${className}`}
      aria-label={said}
      data-tip={said}
      {...rest}
    >
      <Icon name={icon} size={size} />
    </button>
  );
}

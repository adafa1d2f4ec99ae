import type { CSSProperties } from "react";
import { attempt } from "../../attempt.ts";
import { GradientIcon } from "../../elements/buttons/gradient.tsx";
import buttons from "../../elements/buttons/icon-button.module.css";
import { Icon, type IconName } from "../../elements/icons/icon.tsx";
import { TipButton } from "../notices/tip-button.tsx";
import { usePlace } from "../place-scope.tsx";
import { type MenuEntry, useMenu } from "./popup-menu.tsx";

interface MenuButtonProps<Value> {
  label?: string;
  icon?: IconName;
  size?: number;
  /** Something other than the usual is chosen. */
  isLit?: boolean;
  entries: () => readonly MenuEntry<Value>[];
  onChosen: (value: Value) => unknown;
  style?: CSSProperties;
  testId?: string;
}

/** An icon that opens a menu. */
export function MenuButton<Value>({
  entries,
  icon = "moreVert",
  isLit = false,
  label = "More",
  onChosen,
  size = 20,
  style,
  testId,
}: MenuButtonProps<Value>) {
  const here = usePlace();
  const openMenu = useMenu();
  const Sign = isLit ? GradientIcon : Icon;
  async function open(below: HTMLElement): Promise<void> {
    const value = await openMenu(below, { name: label, entries: entries() });
    if (value !== undefined) await attempt(here, () => onChosen(value));
  }
  return (
    <TipButton
      label={label}
      className={buttons.button}
      style={style}
      aria-haspopup="menu"
      data-testid={testId}
      onClick={({ currentTarget }) => open(currentTarget)}
    >
      <Sign name={icon} size={size} />
    </TipButton>
  );
}

/** How the entry looks that is chosen among several. */
export function marked<Value>(value: Value, current: Value) {
  const chosen = value === current;
  return { value, chosen, weight: chosen ? 700 : 500, ...(chosen && { tone: "accent" as const }) };
}

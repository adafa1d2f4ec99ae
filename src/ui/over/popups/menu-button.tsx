/*
 * Draws an icon button that opens a menu below itself and hands the chosen value to its owner. A
 * press builds the entries, waits for the menu's answer and runs `onChosen` through `attempt`.
 * `marked` gives an owner the fields that tell the selected entry from the others in a menu with a
 * single choice.
 */
import { attempt } from "../../attempt.ts";
import { GradientIcon } from "../../elements/buttons/gradient.tsx";
import buttons from "../../elements/buttons/icon-button.module.css";
import { Icon, type IconName } from "../../elements/icons/icon.tsx";
import { TipButton, type TipButtonProps } from "../notices/tip-button.tsx";
import { usePlace } from "../place-scope.tsx";
import { type MenuEntry, useMenu } from "./popup-menu.tsx";

interface MenuButtonProps<Value> extends Pick<TipButtonProps, "className" | "style" | "tabIndex"> {
  label?: string;
  icon?: IconName;
  size?: number;
  /** Something other than the usual is chosen. */
  isLit?: boolean;
  entries: () => readonly MenuEntry<Value>[];
  onChosen: (value: Value) => unknown;
  testId?: string;
}

/** An icon that opens a menu. */
export function MenuButton<Value>({
  className = "",
  entries,
  icon = "moreVert",
  isLit = false,
  label = "More",
  onChosen,
  size = 20,
  testId,
  ...rest
}: MenuButtonProps<Value>) {
  const here = usePlace();
  const openMenu = useMenu();
  const Sign = isLit ? GradientIcon : Icon;
  async function open(below: HTMLElement): Promise<void> {
    const value = await openMenu(below, { name: label, entries: entries() });
    // A menu left without a choice gives undefined, so an entry whose own value is undefined would
    // never reach `onChosen`. Null, 0 and an empty string do.
    if (value !== undefined) await attempt(here, () => onChosen(value));
  }
  return (
    <TipButton
      label={label}
      className={`${buttons.button} ${className}`}
      aria-haspopup="menu"
      data-testid={testId}
      onClick={({ currentTarget }) => open(currentTarget)}
      {...rest}
    >
      <Sign name={icon} size={size} />
    </TipButton>
  );
}

/** How the entry looks that is chosen among several. */
export function marked<Value>(value: Value, current: Value) {
  const chosen = value === current;
  // `chosen` is there even when it is false, since that is what makes the entry a radio item.
  // `marked("a", "b")` gives weight 500 and no tone.
  return { value, chosen, weight: chosen ? 700 : 500, ...(chosen && { tone: "accent" as const }) };
}

import type { IconName } from "#ui/elements/icons/icon.tsx";
import type { Words } from "#ui/language/lang.ts";
import type { MenuItem } from "#ui/over/popups/popup-menu.tsx";

interface V4MenuItemOptions {
  /** One of several, of which this is the one in force. */
  checked?: boolean;
  danger?: boolean;
  testId?: string;
}

/** A row of a menu of the public side. */
export function v4MenuItem<Value>(
  value: Value,
  icon: IconName,
  label: Words,
  { checked, danger = false, testId }: V4MenuItemOptions = {},
): MenuItem<Value> {
  return {
    value,
    icon,
    label,
    weight: checked ? 800 : 500,
    ...(danger && { tone: "danger" }),
    ...(checked !== undefined && { chosen: checked }),
    ...(testId && { testId }),
  };
}

/*
 * Draws a setting as its header and a box with the label of the current choice, and opens a menu
 * of all choices when the box is clicked. The row holds no state: `value` comes from the caller, a
 * pick goes out through `onChanged`, and the box changes once the caller passes the new value
 * back.
 */
import { Icon } from "../elements/icons/icon.tsx";
import { useLang } from "../language/lang-scope.tsx";
import { useMenu } from "../over/popups/popup-menu.tsx";
import { Text } from "../text/text.tsx";
import { PanelRow } from "./panel-row.tsx";
import { type SettingsChoice, type SettingsHeader, SettingsRadioMark } from "./settings-choice.tsx";
import styles from "./settings-dropdown-row.module.css";

interface SettingsDropdownRowProps<Value> extends SettingsHeader {
  choices: readonly SettingsChoice<Value>[];
  value: Value;
  /** Without it the row can be read, but not changed. */
  onChanged?: ((value: Value) => void) | undefined;
  testId?: string;
}

/** A setting with more values than one wants to see at once. */
export function SettingsDropdownRow<Value extends string | number>({
  choices,
  value,
  onChanged,
  testId,
  ...header
}: SettingsDropdownRowProps<Value>) {
  const lang = useLang();
  const openMenu = useMenu();
  // Undefined if no choice has this value: the box then shows a dash, and no entry of the menu is
  // marked.
  const current = choices.find((choice) => choice.value === value);
  const { label = "—", verbatim = false } = current ?? {};
  // An `aria-label` replaces the content of the button for screen readers, so it has to name both
  // the setting and its value, as in "Back up automatically: Weekly".
  const said = [lang.say(header.title), verbatim ? label : lang.tx(label)].join(": ");

  async function open(box: HTMLElement): Promise<void> {
    const picked = await openMenu<Value>(box, {
      name: header.title,
      className: styles.options,
      entries: choices.map((choice) => ({
        ...choice,
        chosen: choice === current,
        weight: choice === current ? 800 : 600,
        after: <SettingsRadioMark selected={choice === current} />,
        testId: `dropdown-option-${choice.value}`,
      })),
    });
    // Neither an undefined result nor picking the current value again reports a change.
    if (picked !== undefined && picked !== value) onChanged?.(picked);
  }

  return (
    <div data-testid={testId}>
      <PanelRow {...header} />
      <button
        type="button"
        className={styles.box}
        data-testid="settings-dropdown-box"
        aria-haspopup="menu"
        aria-label={said}
        // Not disabled, since the focus would be lost while a choice is carried out.
        aria-disabled={!onChanged}
        onClick={({ currentTarget }) => onChanged && open(currentTarget)}
      >
        <Text verbatim={verbatim} maxLines={1}>
          {label}
        </Text>
        <span className={styles.arrow} data-testid="settings-dropdown-arrow">
          <Icon name="expandMore" size={20} />
        </span>
      </button>
    </div>
  );
}

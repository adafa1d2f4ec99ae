/*
 * Renders settings with all their values in sight: radio rows for one of several, switch rows for
 * things that are each on or off, and the heading above them. The groups are controlled: they draw
 * what the props say, report clicks through `onChanged`, and look different only after the caller
 * renders them with the new value. Both kinds of row share one inner layout, while the element
 * around it brings the role and the click.
 */
import { type ReactNode, useId } from "react";
import { GradientIcon } from "../elements/buttons/gradient.tsx";
import type { IconName } from "../elements/icons/icon.tsx";
import { useLang } from "../language/lang-scope.tsx";
import { Text } from "../text/text.tsx";
import { PanelRow } from "./panel-row.tsx";
import { type SettingsChoice, type SettingsHeader, SettingsRadioMark } from "./settings-choice.tsx";
import styles from "./settings-rows.module.css";
import { OnOffBadge } from "./switch-tile.tsx";

interface SettingsRadioGroupProps<Value> extends SettingsHeader {
  /**
   * The labels are the React keys of the rows, so two choices of a group must not have the same
   * one.
   */
  choices: readonly SettingsChoice<Value>[];
  value: Value | undefined;
  onChanged: (value: Value) => void;
  /** Further controls, shown below a value while it is the selected one. */
  extras?: ReadonlyMap<Value, ReactNode>;
  testId?: string;
}

/** A setting with one of several values, all of them shown. */
export function SettingsRadioGroup<Value>({
  choices,
  value,
  onChanged,
  extras,
  testId,
  ...header
}: SettingsRadioGroupProps<Value>) {
  const lang = useLang();
  // The browser treats radio inputs of the same name as one group, so two groups on a page need
  // different names, or selecting in one would clear the other.
  const group = useId();
  // Shown below the row whose value is selected. Without a value or an entry for it, nothing is
  // drawn there.
  const extra = value !== undefined && extras?.get(value);
  return (
    <div className={styles.group} role="radiogroup" aria-label={lang.say(header.title)} data-testid={testId}>
      <PanelRow {...header} />
      {choices.map((choice) => (
        <div key={choice.label}>
          <SettingsRadioRow {...choice} group={group} chosen={value} onChanged={onChanged} />
          {choice.value === value && extra && <div className={styles.extra}>{extra}</div>}
        </div>
      ))}
    </div>
  );
}

interface SettingsRadioRowProps<Value> extends SettingsChoice<Value> {
  /** A name that only the rows of one group share. */
  group: string;
  chosen: Value | undefined;
  onChanged: (value: Value) => void;
}

/** One value of a radio group. Its handler is also called when it is selected already. */
export function SettingsRadioRow<Value>({
  value,
  group,
  chosen,
  onChanged,
  ...texts
}: SettingsRadioRowProps<Value>) {
  // Compared by identity, so a value that is an object must be the very same one as in the
  // choices.
  const selected = value === chosen;
  // The label passes a click anywhere in the row on to the input. It listens to `onClick`, since a
  // radio input that is checked already fires no change event, and `readOnly` tells React that
  // `checked` without `onChange` is intended.
  return (
    <label className={`${styles.row} ${styles.radio}`}>
      <input type="radio" name={group} checked={selected} readOnly onClick={() => onChanged(value)} />
      <SettingsChildRow {...texts} trailing={<SettingsRadioMark selected={selected} />} />
    </label>
  );
}

export interface SettingsToggle<Id extends string = string> {
  id: Id;
  label: string;
  icon: IconName;
}

interface SettingsToggleGroupProps<Id extends string> extends SettingsHeader {
  /**
   * Their ids become React keys and test ids, so each may occur only once in a group.
   */
  toggles: readonly SettingsToggle<Id>[];
  isOn: (id: Id) => boolean;
  /**
   * Gets the value that the toggle should have next, not the one it had.
   */
  onChanged: (id: Id, value: boolean) => void;
  testId?: string;
}

/** Several things that are each on or off. */
export function SettingsToggleGroup<Id extends string>({
  toggles,
  isOn,
  onChanged,
  testId,
  ...header
}: SettingsToggleGroupProps<Id>) {
  const lang = useLang();
  return (
    <fieldset className={styles.group} aria-label={lang.say(header.title)} data-testid={testId}>
      <PanelRow {...header} />
      {toggles.map(({ id, ...toggle }) => (
        <SettingsToggleRow
          key={id}
          {...toggle}
          value={isOn(id)}
          onChanged={(value) => onChanged(id, value)}
          testId={`toggle-${id}`}
        />
      ))}
    </fieldset>
  );
}

interface SettingsToggleRowProps {
  label: string;
  icon: IconName;
  value: boolean;
  onChanged: (value: boolean) => void;
  testId?: string;
}

/**
 * Reports the opposite of the value it was drawn with: a row that is on calls `onChanged(false)`.
 * The badge is hidden from screen readers, so they learn the state from `aria-checked`.
 */
function SettingsToggleRow({ label, icon, value, onChanged, testId }: SettingsToggleRowProps) {
  return (
    <button
      type="button"
      className={`${styles.row} ${styles.toggle}`}
      role="switch"
      aria-checked={value}
      data-testid={testId}
      onClick={() => onChanged(!value)}
    >
      <SettingsChildRow label={label} icon={icon} trailing={<OnOffBadge on={value} />} />
    </button>
  );
}

interface SettingsChildRowProps extends Omit<SettingsChoice<unknown>, "value"> {
  trailing: ReactNode;
}

/** What is in a row below another one. */
function SettingsChildRow({ label, verbatim = false, subtitle, icon, trailing }: SettingsChildRowProps) {
  // A fragment of spans, since a label or a button may only contain inline content, and so the
  // parts are direct children of the row.
  return (
    <>
      {icon && (
        <span className={styles.icon}>
          <GradientIcon name={icon} size={21} />
        </span>
      )}
      <span className={styles.texts}>
        <Text verbatim={verbatim} className={styles.label}>
          {label}
        </Text>
        {subtitle && <Text className={styles.subtitle}>{subtitle}</Text>}
      </span>
      <span className={styles.trailing}>{trailing}</span>
    </>
  );
}

interface SettingsLabelProps {
  text: string;
  /** "h2" on a page, where only its title stands above it. */
  as?: "h2" | "h3";
  testId?: string;
}

/** Says what the settings below it are about. */
export function SettingsLabel({ text, as = "h3", testId }: SettingsLabelProps) {
  return (
    <Text as={as} className={styles.heading} data-testid={testId}>
      {text}
    </Text>
  );
}

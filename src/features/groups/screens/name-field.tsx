/*
 * Draws the field for a group's name beside an icon. It keeps no state: typed text appears once
 * the caller passes back through `value` what `onChanged` gave.
 */
import { GradientIcon } from "#ui/elements/buttons/gradient.tsx";
import { TextField } from "#ui/text/text-field.tsx";
import styles from "./name-field.module.css";

/** Where a new group gets its name. */
export function NameField({ value, onChanged }: { value: string; onChanged: (name: string) => void }) {
  return (
    <div className={styles.box}>
      <GradientIcon name="groups" size={22} />
      <TextField
        name="Group name"
        hint="Group name"
        value={value}
        onChange={onChanged}
        capitalization="words"
        bare
      />
    </div>
  );
}

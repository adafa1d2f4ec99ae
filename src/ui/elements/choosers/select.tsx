import type { Words } from "../../language/lang.ts";
import { useLang } from "../../language/lang-scope.tsx";
import { useMenu } from "../../over/popups/popup-menu.tsx";
import { Text, worded } from "../../text/text.tsx";
import { Icon } from "../icons/icon.tsx";
import styles from "./select.module.css";

interface VelmuraSelectProps<Option> {
  /** Its name for screen readers. */
  name: string;
  value: Option | undefined;
  options: readonly Option[];
  labelOf: (option: Option) => Words;
  /** Without it the value can be read, but not changed. */
  onChanged?: ((option: Option) => void) | undefined;
  testId?: string;
}

/** One of several values, chosen from a menu. */
export function VelmuraSelect<Option>({
  name,
  value,
  options,
  labelOf,
  onChanged,
  testId,
}: VelmuraSelectProps<Option>) {
  const lang = useLang();
  const openMenu = useMenu();
  const label = value === undefined ? "" : labelOf(value);

  async function open(field: HTMLElement): Promise<void> {
    const entries = options.map((option) => ({
      // Wrapped, so that an option that is `undefined` can be told from a menu that was dismissed.
      value: { option },
      label: labelOf(option),
      chosen: option === value,
    }));
    const picked = await openMenu(field, { name, entries });
    if (picked) onChanged?.(picked.option);
  }

  return (
    <button
      type="button"
      className={styles.field}
      aria-haspopup="menu"
      aria-label={[lang.tx(name), lang.say(label)].join(": ")}
      disabled={!onChanged}
      data-testid={testId}
      onClick={({ currentTarget }) => open(currentTarget)}
    >
      <Text {...worded(label)} className={styles.value} maxLines={1} />
      <Icon name="expandMore" />
    </button>
  );
}

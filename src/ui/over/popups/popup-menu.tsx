import { type KeyboardEvent, type ReactNode, useEffect, useLayoutEffect, useRef } from "react";
import type { PageProps } from "#core/pages.ts";
import { Icon, type IconName } from "../../elements/icons/icon.tsx";
import type { Words } from "../../language/lang.ts";
import { useLang } from "../../language/lang-scope.tsx";
import { Text, worded } from "../../text/text.tsx";
import { MenuScope } from "../../theme/themed.tsx";
import { usePlace } from "../place-scope.tsx";
import { floatAt } from "./float.ts";
import { lastWasKey, type Press } from "./last-press.tsx";
import styles from "./popup-menu.module.css";

export type MenuEntry<Value> = MenuItem<Value> | { heading: string } | "divider";

export interface MenuItem<Value> {
  value: Value;
  label: Words;
  /** For a label that people wrote. */
  verbatim?: boolean;
  subtitle?: string;
  icon?: IconName;
  /** The colour of its icon. A danger colours the label too. */
  tone?: "accent" | "brand" | "danger";
  /** In a menu with a single choice, whether this item is the selected one. */
  chosen?: boolean;
  /** It can be reached and read, but not chosen. */
  disabled?: boolean;
  weight?: number;
  /** What follows the label. */
  after?: ReactNode;
  testId?: string;
}

interface Menu<Value> {
  /** The menu's name for screen readers. */
  name: Words;
  entries: readonly MenuEntry<Value>[];
  className?: string | undefined;
}

/** Opens a menu below an element, or where it was asked for. It gives the value of what was chosen, or nothing. */
export function useMenu(): <Value>(
  below: HTMLElement | Press,
  menu: Menu<Value>,
) => Promise<Value | undefined> {
  const { app, layer } = usePlace();
  return <Value,>(below: HTMLElement | Press, menu: Menu<Value>) =>
    app.pages.open<PopupMenuProps, unknown>(PopupMenu, { below, ...menu }, { over: true, layer })
      .answer as Promise<Value | undefined>;
}

interface PopupMenuProps extends Menu<unknown> {
  below: HTMLElement | Press;
}

function PopupMenu({ below, name, entries, className = "", close }: PopupMenuProps & PageProps<unknown>) {
  const lang = useLang();
  const menu = useRef<HTMLDivElement>(null);

  useLayoutEffect(
    () => (menu.current ? floatAt(below, menu.current, "bottom-start", close) : undefined),
    [below, close],
  );

  useEffect(() => {
    const focusVisible = lastWasKey();
    const chosen = menu.current?.querySelector<HTMLElement>("[aria-checked=true]");
    const first = focusVisible ? menu.current?.querySelector("button") : menu.current;
    (chosen ?? first)?.focus({ focusVisible });
  }, []);

  useEffect(() => {
    const leave = ({ target }: Event) => menu.current?.contains(target as Node) || close();
    document.addEventListener("click", leave);
    return () => document.removeEventListener("click", leave);
  }, [close]);

  return (
    <MenuScope>
      <div
        ref={menu}
        className={`${styles.menu} ${className}`}
        role="menu"
        aria-label={lang.say(name)}
        tabIndex={-1}
        onKeyDown={(event) => pressInMenu(event, close)}
      >
        {entries.map((entry, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the entries don't change while the menu is open
          <Entry key={index} entry={entry} choose={close} />
        ))}
      </div>
    </MenuScope>
  );
}

/**
 * The keys of a menu: arrows and first letters lead through its buttons, and Escape closes it. So does Tab, but not where a screen reader
 * calls it a dialog: there, Tab leads on.
 */
export function pressInMenu(event: KeyboardEvent<HTMLElement>, close: (() => void) | undefined): void {
  const isTyped = (event.target as Element).matches("input, textarea");
  if (isTyped || event.ctrlKey || event.metaKey || event.altKey) return;
  const all = [...event.currentTarget.querySelectorAll("button")];
  const at = all.indexOf(document.activeElement as HTMLButtonElement);
  const to = (index: number) => all.at(index % all.length)?.focus();
  const startsWith = (item: HTMLButtonElement) =>
    item.textContent?.toLowerCase().startsWith(event.key.toLowerCase());
  const isMenu = event.currentTarget.matches("[role=menu]");
  if (event.key === "Escape" || (event.key === "Tab" && isMenu)) close?.();
  else if (event.key === "ArrowDown") to(at + 1);
  else if (event.key === "ArrowUp") to(Math.max(at, 0) - 1);
  else if (event.key === "Home") to(0);
  else if (event.key === "End") to(-1);
  else if (/^\S$/u.test(event.key)) [...all.slice(at + 1), ...all].find(startsWith)?.focus();
  else return;
  event.preventDefault();
  event.stopPropagation();
}

function Entry({ entry, choose }: { entry: MenuEntry<unknown>; choose: (value: unknown) => void }) {
  if (entry === "divider") return <hr />;
  if ("heading" in entry)
    return (
      <Text as="div" className={styles.heading}>
        {entry.heading}
      </Text>
    );
  const { value, label, verbatim = false, subtitle, icon, tone, chosen, weight = 600, after, testId } = entry;
  const role =
    chosen === undefined ? { role: "menuitem" } : { role: "menuitemradio", "aria-checked": chosen };
  return (
    <button
      type="button"
      {...role}
      aria-disabled={entry.disabled}
      data-tone={entry.disabled ? undefined : tone}
      data-testid={testId}
      onClick={() => entry.disabled || choose(value)}
    >
      {icon && <Icon name={icon} size={18} />}
      <span className={styles.texts}>
        <Text {...worded(label)} verbatim={verbatim} maxLines={1} style={{ fontWeight: weight }} />
        {subtitle && (
          <Text className={styles.subtitle} maxLines={1}>
            {subtitle}
          </Text>
        )}
      </span>
      {after}
    </button>
  );
}

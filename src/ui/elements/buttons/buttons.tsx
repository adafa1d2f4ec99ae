import type { ReactNode } from "react";
import type { Words } from "../../language/lang.ts";
import { Fitted } from "../../text/fitted.tsx";
import { Text, worded } from "../../text/text.tsx";
import { css, markContrast, readable } from "../../theme/colour.ts";
import { useTheme } from "../../theme/themed.tsx";
import { Icon, type IconName } from "../icons/icon.tsx";
import { ProgressRing } from "../progress-ring.tsx";
import styles from "./buttons.module.css";
import { GradientIcon } from "./gradient.tsx";

export type VelmuraButtonKind = "primary" | "secondary" | "danger";

interface VelmuraButtonProps {
  label: Words;
  /** Without it the button is there, but can't be used. */
  onPressed?: (() => void) | undefined;
  icon?: IconName;
  kind?: VelmuraButtonKind;
  busy?: boolean;
  testId?: string;
}

/** The button of sheets and pages. */
export function VelmuraButton({
  label,
  onPressed,
  icon,
  kind = "primary",
  busy,
  testId,
}: VelmuraButtonProps) {
  const Mark = kind === "secondary" ? GradientIcon : Icon;
  return (
    <Button
      className={`${styles.pill} ${styles[kind]}`}
      large={kind === "primary"}
      onTap={onPressed}
      busy={busy}
      testId={testId}
    >
      {icon && <Mark name={icon} size={19} />}
      <Text {...worded(label)} maxLines={1} />
    </Button>
  );
}

interface VelmuraButtonBarProps {
  /** The buttons, the most important first. */
  children: ReactNode;
  gap?: number;
  note?: Words | undefined;
  noteTestId?: string | undefined;
  /** Also where there is only one. */
  fullWidth?: boolean;
}

/** Puts one button at the end of its line, and several below each other. */
export function VelmuraButtonBar({
  children,
  gap = 10,
  note,
  noteTestId,
  fullWidth = false,
}: VelmuraButtonBarProps) {
  return (
    <div>
      <div className={styles.bar} style={{ gap }} data-full={fullWidth}>
        {children}
      </div>
      {note && <Text as="p" {...worded(note)} className={styles.note} data-testid={noteTestId} />}
    </div>
  );
}

interface VelmuraRowActionProps {
  label: Words;
  onTap?: (() => void) | undefined;
  kind?: VelmuraButtonKind;
  busy?: boolean;
  /** In a list that the arrow keys lead through. */
  tabIndex?: number;
  testId?: string;
}

/** A small button inside a row. */
export function VelmuraRowAction({
  label,
  onTap,
  kind = "primary",
  busy,
  tabIndex,
  testId,
}: VelmuraRowActionProps) {
  const ring = { size: 16, stroke: 2 };
  return (
    <Button
      className={`${styles.inRow} ${styles[kind]}`}
      onTap={onTap}
      busy={busy}
      ring={ring}
      tabIndex={tabIndex}
      testId={testId}
    >
      <Fitted>
        <Text {...worded(label)} />
      </Fitted>
    </Button>
  );
}

interface DialogPrimaryActionProps {
  label: Words;
  onPressed?: (() => void) | undefined;
  danger?: boolean;
  busy?: boolean;
  testId?: string;
}

/** The main button of a dialog. */
export function DialogPrimaryAction({
  label,
  onPressed,
  danger = false,
  busy,
  testId,
}: DialogPrimaryActionProps) {
  const { onBrand, danger: red, onDanger } = useTheme().colors;
  const ink = danger ? readable(onBrand, red, onDanger, markContrast) : onBrand;
  return (
    <Button
      className={`${danger ? styles.danger : styles.primary} ${styles.dialog}`}
      large={!danger}
      onTap={onPressed}
      busy={busy}
      testId={testId}
    >
      <Text {...worded(label)} style={{ color: css(ink) }} />
    </Button>
  );
}

interface TextButtonProps {
  label: Words;
  onPressed?: (() => void) | undefined;
  icon?: IconName;
  busy?: boolean;
  testId?: string | undefined;
}

/** A button that is only its text. In a bar with others it looks like them. */
export function TextButton({ label, onPressed, icon, busy, testId }: TextButtonProps) {
  return (
    <Button
      className={styles.text}
      onTap={onPressed}
      busy={busy}
      ring={{ size: 16, stroke: 2 }}
      testId={testId}
    >
      {icon && <Icon name={icon} size={18} />}
      <Text {...worded(label)} />
    </Button>
  );
}

interface GradientButtonProps {
  label: Words;
  onTap?: (() => void) | undefined;
  busy?: boolean;
  icon?: IconName;
  height?: number;
  testId?: string;
}

/** The one thing to do on a screen that asks for it. */
export function GradientButton({ label, onTap, busy, icon, height = 56, testId }: GradientButtonProps) {
  return (
    <Button
      className={`${styles.large} ${styles.primary}`}
      large
      height={height}
      onTap={onTap}
      busy={busy}
      ring={{ size: 22, stroke: 2.4 }}
      testId={testId}
    >
      <Fitted>
        <Text {...worded(label)} />
        {icon && <Icon name={icon} size={20} />}
      </Fitted>
    </Button>
  );
}

interface IconActionProps {
  label: Words;
  onTap: () => void;
  icon: IconName;
}

/** A compact button in the bar of a chat. */
export function GradientMiniButton({ label, onTap, icon }: IconActionProps) {
  return (
    <Button className={`${styles.mini} ${styles.primary}`} onTap={onTap}>
      <Icon name={icon} size={16} />
      <Text {...worded(label)} />
    </Button>
  );
}

/** The secondary button beside a `GradientButton`. */
export function GradientOutlineButton({ label, onTap, icon }: IconActionProps) {
  // 52 px, and a border of 1.4 px above and below.
  return (
    <Button className={styles.outline} height={54.8} onTap={onTap}>
      <Icon name={icon} size={19} />
      <Text {...worded(label)} />
    </Button>
  );
}

export interface ButtonProps {
  className: string | undefined;
  /** What its page is for. Enter in a field presses it. */
  large?: boolean;
  onTap: (() => void) | undefined;
  busy?: boolean | undefined;
  ring?: { size: number; stroke: number };
  height?: number;
  tabIndex?: number | undefined;
  testId?: string | undefined;
  children: ReactNode;
}

/** While it is busy it keeps the focus, so that whoever works with the keyboard goes on from there. */
export function Button({
  className,
  large = false,
  onTap,
  busy = false,
  ring = { size: 20, stroke: 2.2 },
  height,
  tabIndex,
  testId,
  children,
}: ButtonProps) {
  return (
    <button
      type="button"
      className={`${styles.button} ${className}`}
      style={{ minHeight: height }}
      tabIndex={tabIndex}
      disabled={!onTap}
      aria-disabled={busy}
      aria-busy={busy}
      data-large={large || undefined}
      data-testid={testId}
      onClick={() => busy || onTap?.()}
    >
      <span className={styles.content}>{children}</span>
      {busy && <ProgressRing {...ring} />}
    </button>
  );
}

import type { ComponentProps, ReactNode } from "react";
import { TextButton } from "#ui/elements/buttons/buttons.tsx";
import type { IconName } from "#ui/elements/icons/icon.tsx";
import type { Words } from "#ui/language/lang.ts";
import { IconOrb } from "#ui/settings/icon-orb.tsx";
import { VelmuraSwitchTile } from "#ui/settings/switch-tile.tsx";
import { Text, worded } from "#ui/text/text.tsx";
import styles from "./editor-parts.module.css";

/** Says what the part of a page below it is for. */
export function EditorHeading({ title, note }: { title: string; note: Words }) {
  return (
    <div className={styles.heading}>
      <Text as="h2">{title}</Text>
      <EditorNote text={note} />
    </div>
  );
}

export function EditorNote({ text }: { text: Words }) {
  return <Text as="p" {...worded(text)} className={styles.note} />;
}

interface PreviewFrameProps {
  className?: string | undefined;
  testId: string;
  children: ReactNode;
}

/** Around a sample of the look. It is only a picture: nothing in it takes a tap or the cursor, or is read aloud. */
export function PreviewFrame({ className = "", testId, children }: PreviewFrameProps) {
  return (
    <div className={`${styles.preview} ${className}`} data-testid={testId} inert>
      {children}
    </div>
  );
}

type EditorSwitchProps = ComponentProps<typeof VelmuraSwitchTile> & { icon: IconName };

/** A switch among the rows of an editor. */
export function EditorSwitch({ icon, ...tile }: EditorSwitchProps) {
  return <VelmuraSwitchTile {...tile} secondary={<IconOrb name={icon} size={42} />} contentPadding={0} />;
}

interface ResetButtonProps {
  label: string;
  /** Without it there is nothing to reset. */
  onPressed: (() => void) | undefined;
  testId: string;
}

export function ResetButton(button: ResetButtonProps) {
  return (
    <div className={styles.reset}>
      <TextButton icon="restartAlt" {...button} />
    </div>
  );
}

/** The room around what is in an editor's sheet. */
export function SheetColumn({ children }: { children: ReactNode }) {
  return <div className={styles.sheet}>{children}</div>;
}

export function SheetHeading({ title }: { title: string }) {
  return (
    <Text as="h3" className={styles.sheetHeading}>
      {title}
    </Text>
  );
}

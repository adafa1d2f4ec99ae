/*
 * Shows the buttons in their kinds and states, in three exhibits: single ones in a row, bars that
 * group them, and the large gradient ones. Apart from the first button, which turns busy, they
 * have no effect, since they are here to be looked at and focused.
 */
import { useState } from "react";
import styles from "../../kit/kit.module.css";
import {
  DialogPrimaryAction,
  GradientButton,
  GradientMiniButton,
  GradientOutlineButton,
  TextButton,
  VelmuraButton,
  VelmuraButtonBar,
  VelmuraRowAction,
} from "./buttons.tsx";

/**
 * Shared by the buttons that should have a handler but do nothing.
 */
const nothing = () => {};

export function Buttons() {
  // Starts false and is never set back, so the first button stays busy once pressed. The test of
  // the elements finds it by its label and relies on this to check aria-busy and the focus.
  const [busy, setBusy] = useState(false);
  return (
    <div className={styles.row}>
      <VelmuraButton label="Busy when tapped" busy={busy} onPressed={() => setBusy(true)} />
      <VelmuraButton label="Secondary" icon="edit" kind="secondary" onPressed={nothing} />
      <VelmuraButton label="Delete" icon="cancel" kind="danger" onPressed={nothing} />
      <VelmuraButton label="Not now" />
      <VelmuraButton label="Busy" busy onPressed={nothing} />
      <DialogPrimaryAction label="Allow" onPressed={nothing} />
      <DialogPrimaryAction label="Leave" danger onPressed={nothing} />
      <TextButton label="Read the Terms" onPressed={nothing} />
      <GradientMiniButton label="Unblock" icon="block" onTap={nothing} />
      <VelmuraRowAction label="Accept" onTap={nothing} />
      <VelmuraRowAction label="Later" kind="secondary" onTap={nothing} />
      <VelmuraRowAction label="Reject" kind="danger" onTap={nothing} />
      <VelmuraRowAction label="Accept" busy onTap={nothing} />
    </div>
  );
}

/**
 * The bars differ in what they hold: three choices under a note, a single button, and a full-width
 * one whose long German label shows how the text fits beside an icon.
 */
export function ButtonBars() {
  return (
    <div className={styles.columns}>
      <VelmuraButtonBar note="Nobody else is told.">
        <VelmuraButton label="Leave this group" icon="arrowForward" onPressed={nothing} />
        <VelmuraButton label="Stay" kind="secondary" onPressed={nothing} />
        <TextButton label="Ask me again tomorrow" onPressed={nothing} />
      </VelmuraButtonBar>
      <VelmuraButtonBar>
        <VelmuraButton label="Done" onPressed={nothing} />
      </VelmuraButtonBar>
      <VelmuraButtonBar fullWidth>
        <VelmuraButton
          label="Datenschutzeinstellungen für Gruppenunterhaltungen übernehmen"
          icon="lock"
          onPressed={nothing}
        />
      </VelmuraButtonBar>
    </div>
  );
}

/**
 * The same label appears idle and busy, so the two states can be compared, and the last button
 * tries a long word.
 */
export function LargeButtons() {
  return (
    <div className={styles.columns}>
      <GradientButton label="Get started" icon="arrowForward" onTap={nothing} />
      <GradientOutlineButton label="Use recovery phrase" icon="lock" onTap={nothing} />
      <GradientButton label="Get started" busy onTap={nothing} />
      <GradientButton label="Wiederherstellungsschlüssel verwenden" icon="arrowForward" onTap={nothing} />
    </div>
  );
}

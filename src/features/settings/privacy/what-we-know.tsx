/*
 * Draws the panel that lists what is not collected about the user, with a closing sentence below.
 * A single value, sealedNumber, steers both parts: when it is there, it becomes the closing text
 * and the phone line leaves the list. Without it, all of notCollected is shown and the closing
 * text is "know_nothing".
 */
import { withSealedNumber } from "#features/people/contacts/official-account.ts";
import { useApp } from "#ui/app-scope.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { tr } from "#ui/language/tr.ts";
import { IconOrb } from "#ui/settings/icon-orb.tsx";
import { PanelSection } from "#ui/settings/panels.tsx";
import { Text } from "#ui/text/text.tsx";
import styles from "./what-we-know.module.css";

const notCollected = ["kv_name", "kv_age", "kv_phone", "kv_email"] as const;

export function WhatWeKnow() {
  const sealedNumber = useApp(withSealedNumber);
  // Keep this on the same condition as the closing text, or the panel could deny holding a number
  // and mention it in one breath.
  const lines = sealedNumber ? notCollected.filter((key) => key !== "kv_phone") : notCollected;
  return (
    <PanelSection padding="14px 0">
      <div className={styles.heading}>
        <IconOrb name="shield" size={42} />
        <Text as="h2">{tr("what_we_know")}</Text>
      </div>
      <ul className={styles.lines}>
        {lines.map((key) => (
          <li key={key}>
            <Icon name="block" size={15} />
            <Text className={styles.label}>{tr(key)}</Text>
            <Text className={styles.value}>{tr("not_collected")}</Text>
          </li>
        ))}
      </ul>
      <Text as="p" className={styles.closing}>
        {sealedNumber ?? tr("know_nothing")}
      </Text>
    </PanelSection>
  );
}

/*
 * Holds the pieces that present number verification: the card that invites to it, a line for one
 * fact, and the box with the SMS to send. They get their content from the caller and ask nothing
 * of the relay; the one action of their own is copying a line of the box.
 */
import { copyText } from "#ui/copy-text.ts";
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import { GlassCard } from "#ui/elements/cards.tsx";
import { Icon, type IconName } from "#ui/elements/icons/icon.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { PanelRow } from "#ui/settings/panel-row.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import styles from "./number-verify-card.module.css";

interface NumberVerifyCardProps {
  /** The number was verified before, with another SIM. */
  paused: boolean;
  /** The number is sealed so that nobody can open it. */
  sealCeremony: boolean;
  onTap: () => void;
}

/** Invites the user to verify their phone number. */
export function NumberVerifyCard({ paused, sealCeremony, onTap }: NumberVerifyCardProps) {
  // The two flags are independent: `paused` picks the title and `sealCeremony` the subtitle, so
  // all four combinations can occur.
  return (
    <GlassCard inset="4px 14px" radius={12}>
      <PanelRow
        icon="simCard"
        title={paused ? "Your SIM changed: verify again" : "Verify your +91 number"}
        subtitle={
          sealCeremony
            ? "One SMS from your phone. Your number is sealed: not even Velmura can read it."
            : "One SMS from your phone. Your number is sealed and opened only under a court order."
        }
        onTap={onTap}
        testId="in-verify-card"
      />
    </GlassCard>
  );
}

/** One thing to know about the verification. */
export function Fact({ icon, text }: { icon: IconName; text: string }) {
  return (
    <div className={styles.fact}>
      <Icon name={icon} size={20} />
      <Text as="p">{text}</Text>
    </div>
  );
}

/** The SMS to send, and where to. */
export function CodeBox({ body, number }: { body: string; number: string }) {
  // Message and number are separate lines, each with its own copy button, as they go into
  // different fields of an SMS.
  return (
    <div className={styles.box}>
      <CodeLine name="Message" value={body} testId="in-verify-body" />
      <CodeLine name="To" value={number} testId="in-verify-number" />
    </div>
  );
}

function CodeLine({ name, value, testId }: { name: string; value: string; testId: string }) {
  const here = usePlace();
  // Copies the bare value without the name beside it, so it can be pasted as it is.
  const copy = useAction(() => copyText(here, value));
  return (
    <div className={styles.line}>
      <Text>{name}</Text>
      <Text as="strong" verbatim selectable data-testid={testId}>
        {value}
      </Text>
      <IconButton icon="contentCopy" label="Copy" onClick={copy.run} />
    </div>
  );
}

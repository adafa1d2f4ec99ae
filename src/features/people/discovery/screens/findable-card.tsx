/*
 * Tells the user which of their numbers others can find them by, and offers the way to change that
 * through the handler it is given. The first number decides the icon, title, status and button
 * alike, so these can't contradict each other.
 */
import { useApp } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { VelmuraButton } from "#ui/elements/buttons/buttons.tsx";
import { SurfaceCard } from "#ui/elements/cards.tsx";
import type { Words } from "#ui/language/lang.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { IconOrb } from "#ui/settings/icon-orb.tsx";
import { Text, worded } from "#ui/text/text.tsx";
import styles from "./discovery-screens.module.css";

/** Whether people can find the user by a number, and the way to change that. */
export function FindableCard({ onChange }: { onChange: () => Promise<unknown> }) {
  const here = usePlace();
  // At most two numbers are put into words. Both are undefined for an empty list, which is how
  // "not findable" is recognised.
  const [first, second] = useApp(({ discovery }) => discovery.findable.discoveryOwnNumbers);
  // Holds when there is no number. One number gives the sentence with one slot, two give the one
  // with "or".
  let status: Words = "Make your number findable so the people you find can find you back.";
  if (first)
    status = second
      ? ["People who have {0} or {1} can find you.", first, second]
      : ["People who have {0} can find you.", first];
  return (
    <SurfaceCard inset={14} testId="findable-card">
      <div className={styles.findable}>
        <IconOrb name={first ? "howToReg" : "personSearch"} size={40} />
        <Text as="h2">{first ? "You are findable" : "You are not findable yet"}</Text>
        <Text as="p" {...worded(status)} className={styles.small} data-testid="findable-status" />
        <div data-testid="findable-action-centre">
          <VelmuraButton
            label={first ? "Change my number" : "Make my number findable"}
            icon={first ? "edit" : "callOutlined"}
            kind={first ? "secondary" : "primary"}
            testId="findable-action"
            onPressed={() => attempt(here, onChange)}
          />
        </div>
      </div>
    </SurfaceCard>
  );
}

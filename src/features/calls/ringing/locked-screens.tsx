import { useApp, useAppState } from "#ui/app-scope.tsx";
import { VelmuraLogo } from "#ui/brand/velmura-logo.tsx";
import { VelmuraButton } from "#ui/elements/buttons/buttons.tsx";
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { noAnswerYet } from "#ui/gestures/no-click-yet.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import styles from "./locked-screens.module.css";

/** A call that rings behind Velmura's lock. Nothing is known of the caller there, and an answer waits for the PIN. */
export function LockedRingCard() {
  const app = useAppState();
  const lang = useLang();
  const { cid, answered } = useApp(({ calls: { answering, ring } }) => ({
    cid: ring.wakeCid,
    answered: ring.wakeCid !== undefined && answering.ringArmedFor(ring.wakeCid) === "answer",
  }));
  if (!cid) return null;
  const choose = (action: string) => () =>
    app.aside("ring_action_fail", app.calls.answering.ringActionFor(cid, action));
  return (
    <section
      ref={noAnswerYet}
      data-unasked
      className={styles.card}
      aria-label={lang.tx("Velmura call")}
      data-testid="locked-ring-card"
    >
      <Icon name="phoneLocked" />
      <div className={styles.texts} role="alert">
        <Text as="strong">Velmura call</Text>
        <Text>{answered ? "Unlock to answer" : "Incoming call"}</Text>
      </div>
      <IconButton icon="callEnd" label="Decline" className={styles.decline} onClick={choose("decline")} />
      {/* It stays, or a second tap there would decline. */}
      <IconButton
        icon="call"
        label="Accept"
        className={styles.accept}
        disabled={answered}
        onClick={choose("answer")}
      />
    </section>
  );
}

/** Hides the chats for as long as the computer itself is locked. */
export function LockedPhoneCover() {
  const { calls, program } = useAppState();
  const landing = useApp(({ calls }) => calls.answering.ringLanding);
  const unlock = useAction(() => calls.keyguard.unlockPhone());
  return (
    <main className={styles.cover} data-testid="locked-phone-cover">
      <VelmuraLogo size={64} />
      <Text as="h1">{landing ? "Incoming call" : `Your ${program.platform.device.word} is locked`}</Text>
      <Text as="p">{landing ? "Connecting…" : "Unlock it to open Velmura."}</Text>
      <VelmuraButton
        label="Unlock"
        icon="lockOpen"
        busy={unlock.busy}
        testId="locked-phone-unlock"
        onPressed={unlock.run}
      />
    </main>
  );
}

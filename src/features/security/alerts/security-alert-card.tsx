/*
 * Draws the one security card that lies over the app, and runs what its buttons do.
 * `SecurityAlertCard` picks the case from the app's state and hands title, text and buttons to
 * `Card`. `Card` knows nothing of the cases: it tracks which button was pressed, lets one answer
 * run at a time and makes way for questions and notices. An answer changes the app's state, and
 * that puts the next case on the card or takes it away.
 */
import { useId, useState } from "react";
import { asText } from "#core/json.ts";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { VelmuraRowAction } from "#ui/elements/buttons/buttons.tsx";
import { GlassCard } from "#ui/elements/cards.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { noClickYet } from "#ui/gestures/no-click-yet.tsx";
import type { Words } from "#ui/language/lang.ts";
import { tellOutcome } from "#ui/over/notices/snacks.ts";
import { Place } from "#ui/over/place.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text, worded } from "#ui/text/text.tsx";
import { useTheme } from "#ui/theme/themed.tsx";
import { useAction } from "#ui/use-action.ts";
import { runEnterWordsFlow } from "../new-words/enter-words-flow.ts";
import { besideWords } from "../pin/asking/pin-ask.ts";
import { type AlertButton, alertButtons } from "./alert-buttons.ts";
import styles from "./security-alert-card.module.css";
import { securityNoticeLine, securityNoticeTitle } from "./security-notice-words.ts";

const enterPin: AlertButton = {
  label: "Enter PIN",
  kind: "primary",
  run: ({ app }) => app.accountPin.signInAgainWithPin(),
};

const enterWords: AlertButton = {
  label: "Enter the new words",
  kind: "primary",
  // Only a problem is told. After a success the flow's own effect on the state decides whether the
  // card stays.
  run: async (here) => {
    const problem = await runEnterWordsFlow(here);
    if (problem) tellOutcome(here, problem);
  },
};

/**
 * Shows that this device was signed out, or else what has happened to the account, one notice at a time, or that this device was
 * left behind. A device that is signed out can answer no notice.
 */
export function SecurityAlertCard() {
  const app = useAppState();
  const { account, leftBehind, notice, signedOut } = useApp(
    ({ accountPin, devices, newWords, relayAccountId, securityAlerts }) => ({
      account: relayAccountId,
      leftBehind: newWords.isLeftBehind,
      notice: securityAlerts.securityAlert,
      signedOut: accountPin.isSignedOut,
      // The texts and buttons depend on these.
      devices: devices.ownDevices,
      hasPin: accountPin.accountPinSet,
      oldBackupsAt: accountPin.oldBackupsAt,
    }),
  );
  const line =
    'The PIN was changed, or "Not me" was used, on another device. Enter your Velmura PIN to reconnect.';
  // Without an account id the usual text would be wrong, since it speaks of a PIN changed on
  // another device, so `besideWords` is shown instead.
  if (signedOut && account === undefined)
    return <Card title="Enter your Velmura PIN" line={besideWords} buttons={[enterPin]} />;
  if (signedOut) return <Card title="Signed out of your account" line={line} buttons={[enterPin]} />;
  if (notice) {
    // The detail is loose JSON, so the id is read as text before a name is looked up for it.
    const device = app.devices.listedName(asText(notice.detail.device_id));
    const words = { title: securityNoticeTitle(notice), line: securityNoticeLine(notice, device) };
    // The key gives each notice a card of its own. Without it the next notice would take over the
    // pressed button and the running action of the last one, and `noClickYet` would not be
    // attached afresh, so that a double click could answer two notices.
    return <Card key={notice.id} {...words} buttons={alertButtons(app, notice)} />;
  }
  const later: AlertButton = { label: "Later", kind: "secondary", run: () => app.newWords.putOffWords() };
  const why =
    "Your account moved to new recovery words, and the device that moved it hasn’t sent the new keys yet. If it is lost, enter your new 12 words here.";
  // The last case, so a waiting notice is answered first. When the device isn't left behind
  // either, this is false and nothing is drawn.
  return leftBehind && <Card title="This device was left behind" line={why} buttons={[later, enterWords]} />;
}

/**
 * The labels of one card's buttons must differ, since they serve as React keys and also tell which
 * button was pressed.
 */
function Card({ title, line, buttons }: { title: string; line: Words; buttons: AlertButton[] }) {
  const { app, layer } = usePlace();
  const { danger } = useTheme().colors;
  const titleId = useId();
  // `covered` makes the card inert, so that it takes neither clicks nor focus. It holds while a
  // PIN is asked for, or when the topmost page of this card's layer is one that lies over others.
  // Pages of other layers don't count.
  const { covered, belowSnack } = useApp(({ accountPin, pages, snacks }) => ({
    // Questions open in the layer below this card, so it gets out of their way.
    covered: accountPin.asking || pages.stack.findLast((page) => page.layer === layer)?.over === true,
    belowSnack: snacks.shown !== undefined,
  }));
  // Keeps the label after the action has ended, so it means something only together with
  // `action.busy`.
  const [pressed, setPressed] = useState<string>();
  const action = useAction(({ label, run }: AlertButton) => {
    setPressed(label);
    // Not the card's own place: an answer takes the card away, and its outcome is still to be told.
    return run(new Place(app, layer));
  });
  // While an answer runs, the pressed button shows it and the others lose their `onTap`, so that
  // two answers to one notice can't overlap. The alert role is on the text alone, so a screen
  // reader announces the message without the buttons.
  return (
    <section
      ref={noClickYet}
      data-unasked
      className={styles.place}
      aria-labelledby={titleId}
      inert={covered}
      data-below-snack={belowSnack}
      data-testid="security-alert"
    >
      <GlassCard inset={16} radius={14} edge={danger} raised>
        <div className={styles.card}>
          <Icon name="gppMaybe" />
          <div role="alert">
            <Text as="h2" id={titleId}>
              {title}
            </Text>
            <Text as="p" {...worded(line)} />
          </div>
          <div className={styles.buttons}>
            {buttons.map((button) => (
              <VelmuraRowAction
                key={button.label}
                label={button.label}
                kind={button.kind}
                busy={action.busy && pressed === button.label}
                onTap={action.busy && pressed !== button.label ? undefined : () => action.run(button)}
              />
            ))}
          </div>
        </div>
      </GlassCard>
    </section>
  );
}

/*
 * Leads the user through proving a mobile number by one SMS: it gets a code, shows the message to
 * send, and asks the relay until the number is verified or the code has run out. The same steps
 * serve a page that can be closed and a cover that has no button to leave by. Whether a code is
 * held decides both what is shown and whether the polling runs.
 */
import { useCallback, useEffect, useState } from "react";
import type { PageProps } from "#core/pages.ts";
import { VelmuraAppBar } from "#ui/app-bar.tsx";
import { useApp } from "#ui/app-scope.tsx";
import { GradientButton, TextButton } from "#ui/elements/buttons/buttons.tsx";
import { ProgressRing } from "#ui/elements/progress-ring.tsx";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { PageScaffold } from "#ui/page-scaffold.tsx";
import { IconOrb } from "#ui/settings/icon-orb.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import type { VerifyCode } from "../verify/number-verify.ts";
import { CodeBox, Fact } from "../verify/number-verify-card.tsx";
import styles from "./discovery-screens.module.css";

const pollEvery = 3000;

/**
 * Title and text by the state that the relay reports. A state that isn't listed, such as "none",
 * gets the usual words below.
 */
const wordsByState = new Map([
  [
    "paused",
    [
      "Your SIM changed",
      "Messaging is paused until your number is verified again. It takes one SMS, from your phone.",
    ],
  ],
  [
    "phone",
    [
      "Verify this device",
      "Your account was verified on another device. Each device that messages from an Indian account is verified once, by one SMS from your phone.",
    ],
  ],
  ["reverify", ["Verify your number again", "It is time to confirm your number again. It takes one SMS."]],
]);
const usualWords = [
  "Verify your Indian mobile number",
  "Indian law asks every messaging service to be able to name the mobile number behind an account when a court orders it. Velmura does it without reading your number.",
];

/** Opened from the card above the chats. */
export function NumberVerifyScreen({ close }: PageProps) {
  return (
    <PageScaffold column="lists" appBar={<VelmuraAppBar title="Verify your number" />}>
      <Steps close={close} />
    </PageScaffold>
  );
}

/** Covers the window while the relay demands a number. */
export function NumberVerifyCover() {
  return (
    <div className={styles.cover}>
      <PageScaffold column="lists">
        <Steps />
      </PageScaffold>
    </div>
  );
}

/**
 * Without `close`, as in the cover, the button for leaving is left out and success is only
 * announced.
 */
function Steps({ close }: Partial<PageProps>) {
  const here = usePlace();
  const { clock, discovery, program, snacks } = here.app;
  const { verify } = discovery;
  const { state, ceremony, required } = useApp(() => ({
    state: verify.inVerifyState,
    ceremony: verify.inSealCeremony,
    required: verify.isRequired,
  }));
  // Setting a code starts the polling and swaps the button for the message; clearing it undoes
  // both. The button is gone meanwhile, so no second code is requested while one is out.
  const [code, setCode] = useState<VerifyCode>();
  const [error, setError] = useState<string>();
  const [title = "", text = ""] = wordsByState.get(state) ?? usualWords;

  // Kept the same between renders because the polling effect depends on it. A new function at each
  // render would restart the timer each time, and its interval might never pass.
  const tellVerified = useCallback(() => {
    close?.();
    // The cover has gone by now, so the home tells it.
    snacks.showVelmuraSnack("Your number is verified and sealed.", { kind: "success" });
  }, [close, snacks]);

  // A string is what went wrong, an object is the code, and nothing means that the number is
  // verified already, so there is no SMS to send.
  const getCode = useAction(async () => {
    // Clears the last complaint too, such as that of a code that ran out.
    setError(undefined);
    const answer = await verify.startNumberVerify();
    if (typeof answer === "string") setError(answer);
    else if (answer) setCode(answer);
    else tellVerified();
  });

  useEffect(() => {
    if (!code) return;
    const poll = clock.every(pollEvery, async () => {
      // Forced, since a refresh is otherwise skipped within ten minutes of the last one. It
      // doesn't throw, so a failed request just leaves the old state for the next round.
      await verify.refreshNumberVerify("poll", { force: true });
      // Read from `verify` itself after the refresh: the `state` of the render that started this
      // timer would be stale.
      const isVerified = verify.inVerifyState === "verified";
      // The time limit is included: with an expiry of 600000, the poll at 600000 goes on and the
      // one at 603000 ends it. A code without an expiry is waited for as long as the steps are
      // shown. Being verified counts first, so an SMS that arrives at the last moment still
      // succeeds.
      if (!isVerified && clock.now() <= (code.expiresAt ?? Number.POSITIVE_INFINITY)) return;
      // Stopped at once, as the effect's own cleanup comes only with the render that follows.
      poll.stop();
      setCode(undefined);
      if (isVerified) tellVerified();
      else setError("That code ran out before it arrived. Get a new one.");
    });
    // Ends the polling when the steps leave the window or another code takes over.
    return () => poll.stop();
  }, [clock, code, tellVerified, verify]);

  function openMessages({ body, number }: VerifyCode): void {
    // The body is encoded because a space, "&" or "#" in it would break the link. The number goes
    // in as it is, since startNumberVerify lets through only digits with an optional plus.
    program.platform.desk.open(`sms:${number}?body=${encodeURIComponent(body)}`).catch(() => {
      const told = "Messages did not open. Send the message below to the number shown, from your phone.";
      // The code and number stay on the page, so the message can still be sent by hand.
      if (!here.gone) showVelmuraSnack(here, told, { kind: "error" });
    });
  }

  return (
    <div className={styles.verify} data-testid="number-verify">
      <IconOrb name="simCard" size={72} />
      <Text as="h2">{title}</Text>
      <Text as="p">{text}</Text>
      <Fact
        icon="lockOutlined"
        text={
          ceremony
            ? "Your number is sealed the moment it arrives: not even Velmura can read it without a court order, and then only for one sender."
            : "Your number is sealed the moment it arrives and opened only under a court order, for one sender. On this beta Velmura holds the key that opens it, for testing; in the released app that key is split between Velmura and two Government of India ministries, and opening it takes Velmura's part with one ministry's."
        }
      />
      <Fact
        icon="sms"
        text="You send one SMS from your phone to an Indian number. Most plans include it; otherwise it costs your usual SMS rate. We never send you one."
      />
      <Fact
        icon="visibilityOff"
        text="It is never shown to anyone, never used to find you, and your messages stay end-to-end encrypted."
      />
      {code ? (
        <>
          <Text as="h3">Send this message</Text>
          <CodeBox body={code.body} number={code.number} />
          <GradientButton label="Open Messages" icon="send" onTap={() => openMessages(code)} />
          <p className={styles.line} role="status">
            <ProgressRing size={16} />
            <Text className={styles.small}>
              Tap Send in Messages, then come back. This page notices on its own.
            </Text>
          </p>
        </>
      ) : (
        <GradientButton label="Get my code" icon="sms" busy={getCode.busy} onTap={getCode.run} />
      )}
      {error && (
        <Text as="p" role="alert" className={styles.error}>
          {error}
        </Text>
      )}
      {close && <TextButton label={required ? "Later" : "Not now"} onPressed={() => close()} />}
    </div>
  );
}

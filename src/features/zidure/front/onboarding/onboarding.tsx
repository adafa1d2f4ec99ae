/*
 * Walks a newcomer through one step at a time: consent, then a choice of profile, then a handle
 * for a public one, then topics. The chosen kind and topics are held here, since each step is
 * unmounted when the next one shows. The step components only report through callbacks, and the
 * last one ends in `finish`, which hands the result to `v4.finishOnboarding`. With `consentOnly`
 * the flow stays on the first step.
 */
import { useRef, useState } from "react";
import { EchoTopics } from "#records/zidure/topics.ts";
import { BackButton } from "#ui/elements/buttons/back-button.tsx";
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { PageScaffold } from "#ui/page-scaffold.tsx";
import { useInSight } from "#ui/reach.tsx";
import { useWayBack } from "#ui/use-way-back.ts";
import { V4HomeMark } from "../../elements/pages/home-mark.tsx";
import { EchoesMark } from "../../elements/posts/echoes-mark.tsx";
import { type BegunProfile, V4ProfileSetup } from "../../profiles/handle/profile-setup.tsx";
import { ConsentStep } from "./consent-step.tsx";
import styles from "./onboarding.module.css";
import { TopicsStep } from "./topics-step.tsx";
import { WelcomeStep } from "./welcome-step.tsx";

type Step = "consent" | "welcome" | "profile" | "topics";
export type ProfileKind = "public" | "private";

/**
 * What a newcomer to the public side agrees to and chooses. Nothing is fetched before that. Whoever has been here before, and
 * whoever can't go in yet, is only asked to agree.
 */
export function V4Onboarding({ consentOnly = false }: { consentOnly?: boolean }) {
  const here = usePlace();
  const { access, profile, v4 } = here.app.zidure;
  // Consent that was given earlier skips the first step, except with `consentOnly`, which asks
  // again regardless.
  const [step, setStep] = useState<Step>(access.echoConsented && !consentOnly ? "welcome" : "consent");
  const [kind, setKind] = useState<ProfileKind>("public");
  // An empty saved list counts as no choice yet, so every topic starts switched on.
  const [topics, setTopics] = useState<readonly string[]>(
    v4.topics.length > 0 ? v4.topics : EchoTopics.allCodes,
  );

  // Kept here and not in the profile step, so that what is put in it outlasts a trip to another
  // step and back.
  const begun = useRef<BegunProfile>({});

  function back(): void {
    // A private profile never saw the handle step, so from topics it returns straight to welcome.
    if (step === "topics") setStep(kind === "public" ? "profile" : "welcome");
    else setStep(step === "profile" ? "welcome" : "consent");
  }
  // One for each, since a way back that was taken is gone. None while the user is in their chats.
  const inSight = useInSight();
  useWayBack(inSight && step === "welcome", back);
  useWayBack(inSight && step === "profile", back);
  useWayBack(inSight && step === "topics", back);

  // Choosing public isn't enough: without a `myVoice` by now, the onboarding finishes as private.
  const finish = (codes: readonly string[]) =>
    v4.finishOnboarding(kind === "public" && profile.myVoice ? "public" : "private", codes);

  const isFirst = step === "consent";
  const bar = (
    <header className={styles.bar}>
      {isFirst ? (
        <span className={styles.mark} data-testid="v4-onboard-mark">
          <EchoesMark size={40} logo />
        </span>
      ) : (
        <BackButton data-testid="v4-onboard-back" onClick={() => here.app.pages.back()} />
      )}
      {isFirst ? (
        <V4HomeMark testId="v4-onboard-exit" />
      ) : (
        <IconButton
          icon="close"
          size={24}
          label="Back to Chats"
          data-testid="v4-onboard-close"
          onClick={() => here.app.navigation.goHome()}
        />
      )}
    </header>
  );
  // Functions, so that only the current step's element is built.
  const steps = {
    consent: () => <ConsentStep onAgreed={() => consentOnly || setStep("welcome")} />,
    welcome: () => (
      <WelcomeStep
        chosen={kind}
        onChoose={setKind}
        onNext={() => setStep(kind === "public" ? "profile" : "topics")}
      />
    ),
    profile: () => <V4ProfileSetup begun={begun} onDone={() => setStep("topics")} />,
    topics: () => (
      <TopicsStep
        codes={topics}
        onChange={setTopics}
        onStart={() => finish(topics)}
        onSkip={() => finish(EchoTopics.allCodes)}
      />
    ),
  };
  return (
    <PageScaffold appBar={bar}>
      <div className={styles.column}>{steps[step]()}</div>
    </PageScaffold>
  );
}

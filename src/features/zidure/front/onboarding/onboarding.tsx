import { useState } from "react";
import { EchoTopics } from "#records/zidure/topics.ts";
import { useAppState } from "#ui/app-scope.tsx";
import { VelmuraButton } from "#ui/elements/buttons.tsx";
import { PageScaffold } from "#ui/page-scaffold.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { EchoesMark } from "../../elements/echoes-mark.tsx";
import { V4HomeMark } from "../../elements/home-mark.tsx";
import styles from "./onboarding.module.css";

/** What a newcomer to the public side agrees to and chooses. Nothing is fetched before that. */
export function V4Onboarding({ consentOnly = false }: { consentOnly?: boolean }) {
  const { zidure } = useAppState();
  const [ticked, setTicked] = useState({ terms: false, adult: false });
  const agree = useAction(async () => {
    await zidure.access.acceptEchoConsent();
    if (!consentOnly)
      zidure.v4.finishOnboarding(
        "private",
        EchoTopics.all.map(({ code }) => code),
      );
  });
  const box = (name: keyof typeof ticked, words: string) => (
    <label className={styles.box} data-testid={`v4-consent-${name}`}>
      <input
        type="checkbox"
        checked={ticked[name]}
        onChange={({ target }) => setTicked({ ...ticked, [name]: target.checked })}
      />
      <Text>{words}</Text>
    </label>
  );
  const bar = (
    <header className={styles.bar}>
      <EchoesMark size={40} logo testId="v4-onboard-mark" />
      <V4HomeMark testId="v4-onboard-exit" />
    </header>
  );
  return (
    <PageScaffold appBar={bar}>
      <div className={styles.step}>
        <Text as="h1">Before you tune in</Text>
        <Text as="p">
          Zidure is a different space from your chats. Read this once; nothing is fetched until you agree.
        </Text>
        {box("terms", "I agree to the Zidure terms.")}
        {box("adult", "I am 18 or older.")}
        <VelmuraButton
          label="Agree and open Zidure"
          busy={agree.busy}
          onPressed={ticked.terms && ticked.adult ? agree.run : undefined}
          testId="v4-consent-agree"
        />
      </div>
    </PageScaffold>
  );
}

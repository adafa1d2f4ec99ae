/*
 * Shows the terms, either as a newcomer's first page or to be read again. In the first case the
 * main button runs `accept`, which makes an account or, after a reinstall, only records the
 * acceptance; in the second it just leaves. A problem text held in state puts an error view in the
 * place of the whole page, and its retry runs the same `accept`. One term depends on the app's
 * state: its wording is chosen by `dataTermOf` and put in while the list is drawn.
 */
import { useEffect, useState } from "react";
import { AcceptanceLine } from "#features/legal/acceptance-line.tsx";
import { useApp } from "#ui/app-scope.tsx";
import { GradientButton, TextButton } from "#ui/elements/buttons/buttons.tsx";
import { GlassCard } from "#ui/elements/cards.tsx";
import type { IconName } from "#ui/elements/icons/icon.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { SheetCloseButton } from "#ui/over/sheets/corner-close.tsx";
import { PageScaffold } from "#ui/page-scaffold.tsx";
import { scrollable } from "#ui/scrollable.ts";
import { IconOrb } from "#ui/settings/icon-orb.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { alreadyUse } from "./already-use.tsx";
import styles from "./eula-screen.module.css";
import { createFirstAccount } from "./first-account.ts";
import { FirstCard } from "./first-card.tsx";
import { IdentityErrorView } from "./identity-error-view.tsx";

interface Term {
  icon: IconName;
  title: string;
  body: string;
  /**
   * Draws the icon in its danger form; left out, it counts as false.
   */
  alert?: boolean;
}

/**
 * Serves twice: as the default wording, and as the mark by which the list finds the row whose body
 * is replaced. The row in `terms` must keep using this constant, or `dataTerm` would never be
 * shown.
 */
const noPersonalData =
  "No name, phone number, or email. Your identity is a key that lives on your own devices.";

/**
 * `indiaWords` is looked at first: when it is false, `inSealCeremony` makes no difference. With
 * `indiaWords` true and `inSealCeremony` false, the reader is told that Velmura holds the key.
 */
function dataTermOf({
  indiaWords,
  inSealCeremony,
}: {
  indiaWords: boolean;
  inSealCeremony: boolean;
}): string {
  if (!indiaWords) return noPersonalData;
  // Both wordings are promises about who can open the number, so a change to one must keep to the
  // state its flag stands for.
  return inSealCeremony
    ? "No name or email. The mobile number Indian law asks for is sealed the moment it arrives: not even Velmura can read it without a court order, and then only for one sender. Your identity is a key that lives on your own devices."
    : "No name or email. The mobile number Indian law asks for is sealed the moment it arrives and opened only under a court order. On this beta Velmura holds the key, for testing. Your identity is a key that lives on your own devices.";
}

/**
 * The icon is also the row's React key, so no two terms may share one.
 */
const terms: readonly Term[] = [
  {
    icon: "cake",
    title: "You’re 16 or older",
    body: "Velmura is not intended for children under 16.",
  },
  {
    icon: "visibilityOff",
    title: "We collect no personal data",
    body: noPersonalData,
  },
  {
    icon: "lock",
    title: "Messages are end-to-end encrypted, and chats between people are post-quantum protected",
    body: "We can’t read your messages and can’t recover them for you.",
  },
  {
    icon: "key",
    title: "Your recovery phrase is everything",
    body: "Lose it and your account can’t be reset — by anyone, including us.",
  },
  {
    icon: "gavel",
    title: "Use Velmura lawfully",
    body: "No harassment, abuse, or illegal content. Misuse may end your access.",
    alert: true,
  },
  {
    icon: "verifiedUser",
    title: "Open core, independent audit",
    body: "The core, the app and the relay are published as open source, so anyone can verify, line by line, the design that keeps no personal data. With our first funding round we will commission an independent security audit of the full product, and publish its report in full.",
  },
];

/** Where a newcomer begins. Opened from inside the application, it only lets people read the terms again. */
export function EulaScreen() {
  const here = usePlace();
  const { app, leave } = here;
  const onboarded = useApp((app) => app.onboarding.onboarded);
  // Both are needed. Somebody who is onboarded on a page without `leave` still gets the accepting
  // button, since there would be nothing for a closing one to call.
  const reviews = onboarded && leave !== undefined;
  // Undefined means that there is no problem; any text, even an empty one, brings up the error
  // view.
  const [problem, setProblem] = useState<string>();
  const dataTerm = useApp(({ discovery }) => dataTermOf(discovery.verify));
  // Runs beside the page without holding it up. `void` keeps the result from React, which would
  // take what an effect returns for its cleanup.
  useEffect(() => void app.aside("india_hint_fail", app.discovery.verify.refreshIndiaHint()), [app]);

  const accept = useAction(async () => {
    // After a reinstall, make no new account yet: the user is first offered the earlier one.
    if (app.start.reinstallRecovery) return app.onboarding.acceptEula();
    // Clearing the problem first brings the terms back with their busy button and progress line,
    // which the error view doesn't have. The outcome is then set: undefined on success, or the new
    // problem.
    setProblem(undefined);
    setProblem(await createFirstAccount(app));
  });

  // Has to stay below the hooks, which React needs to run in the same order on each render.
  if (problem !== undefined)
    return <IdentityErrorView problem={problem} onRetry={accept.run} onBack={() => setProblem(undefined)} />;
  return (
    <PageScaffold
      column="words"
      bottomBar={
        <footer className={styles.ways}>
          <AcceptanceLine>
            {"By tapping “Accept & Continue” you accept Velmura’s {0} and {1}."}
          </AcceptanceLine>
          <GradientButton
            label="Accept & Continue"
            icon="check"
            busy={accept.busy}
            onTap={reviews ? leave : accept.run}
            testId="eula-accept"
          />
          {!reviews && <Beside busy={accept.busy} />}
        </footer>
      }
    >
      <div ref={scrollable} className={styles.scroll} data-scrolls>
        <div className={styles.page}>
          {reviews && (
            <div className={styles.close}>
              <SheetCloseButton />
            </div>
          )}
          {!reviews && <FirstCard />}
          <IconOrb name="shield" size={72} />
          <Text as="h1">Before we begin</Text>
          <Text as="p">A few honest things about how Velmura works. Please read them.</Text>
          <GlassCard inset="4px 20px" radius={16}>
            <ul className={styles.terms}>
              {terms.map((term) => (
                <TermRow
                  key={term.icon}
                  {...term}
                  body={term.body === noPersonalData ? dataTerm : term.body}
                />
              ))}
            </ul>
          </GlassCard>
        </div>
      </div>
    </PageScaffold>
  );
}

function TermRow({ icon, title, body, alert = false }: Term) {
  return (
    <li>
      <IconOrb name={icon} size={36} danger={alert} />
      <div>
        <Text as="h2">{title}</Text>
        <Text as="p">{body}</Text>
      </div>
    </li>
  );
}

/** Below the button: what is being done, or the way for those who have an account. */
function Beside({ busy }: { busy: boolean }) {
  const here = usePlace();
  const { word } = here.app.program.platform.device;
  const choose = useAction(() => alreadyUse(here));
  // While the account is being made, this way is taken off the page, so nobody starts a restore in
  // the middle of it.
  if (!busy) return <TextButton label="I already use Velmura" onPressed={choose.run} />;
  return (
    <Text as="p" role="status">
      {`Creating your keys on this ${word} — nothing is sent to a server but a public key.`}
    </Text>
  );
}

import { useEffect, useState } from "react";
import type { PageProps } from "#core/pages.ts";
import { AcceptanceLine } from "#features/legal/acceptance-line.tsx";
import { useApp } from "#ui/app-scope.tsx";
import { GradientButton, TextButton } from "#ui/elements/buttons/buttons.tsx";
import { GlassCard } from "#ui/elements/cards.tsx";
import type { IconName } from "#ui/elements/icons/icon.tsx";
import { ReminderCard } from "#ui/elements/reminder-card.tsx";
import { lazyView } from "#ui/lazy-view.tsx";
import type { Place } from "#ui/over/place.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { SheetCloseButton } from "#ui/over/sheets/corner-close.tsx";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import { PageScaffold } from "#ui/page-scaffold.tsx";
import { scrollable } from "#ui/scrollable.ts";
import { IconOrb } from "#ui/settings/icon-orb.tsx";
import { PanelRow } from "#ui/settings/panel-row.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import styles from "./eula-screen.module.css";
import { createFirstAccount } from "./first-account.ts";
import { IdentityErrorView } from "./identity-error-view.tsx";

const RestoreScreen = lazyView(() => import("./restore-screen.tsx"), "RestoreScreen");
const LinkDeviceScreen = lazyView(
  () => import("#features/devices/link/link-device-screen.tsx"),
  "LinkDeviceScreen",
);

type WayBack = "restore" | "link" | "signIn" | "comeBack";

interface Term {
  icon: IconName;
  title: string;
  body: string;
  alert?: boolean;
}

const noPersonalData =
  "No name, phone number, or email. Your identity is a key that lives on your own devices.";

function dataTermOf({
  indiaWords,
  inSealCeremony,
}: {
  indiaWords: boolean;
  inSealCeremony: boolean;
}): string {
  if (!indiaWords) return noPersonalData;
  return inSealCeremony
    ? "No name or email. The mobile number Indian law asks for is sealed the moment it arrives: not even Velmura can read it without a court order, and then only for one sender. Your identity is a key that lives on your own devices."
    : "No name or email. The mobile number Indian law asks for is sealed the moment it arrives and opened only under a court order. On this beta Velmura holds the key, for testing. Your identity is a key that lives on your own devices.";
}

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
  const reviews = onboarded && leave !== undefined;
  const [problem, setProblem] = useState<string>();
  const dataTerm = useApp(({ discovery }) => dataTermOf(discovery.verify));
  useEffect(() => void app.aside("india_hint_fail", app.discovery.verify.refreshIndiaHint()), [app]);

  const accept = useAction(async () => {
    // After a reinstall, make no new account yet: the user is first offered the earlier one.
    if (app.start.reinstallRecovery) return app.onboarding.acceptEula();
    setProblem(undefined);
    setProblem(await createFirstAccount(app));
  });

  if (problem !== undefined) return <IdentityErrorView problem={problem} onRetry={accept.run} />;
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
      <div ref={scrollable} className={styles.scroll}>
        <div className={styles.page}>
          {reviews && (
            <div className={styles.close}>
              <SheetCloseButton />
            </div>
          )}
          {!reviews && <FreshStartNotice />}
          {!reviews && <SetAsideNotice />}
          {!reviews && <BegunForWork />}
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
  if (!busy) return <TextButton label="I already use Velmura" onPressed={choose.run} />;
  return (
    <Text as="p" role="status">
      {`Creating your keys on this ${word} — nothing is sent to a server but a public key.`}
    </Text>
  );
}

async function alreadyUse(here: Place): Promise<void> {
  const { accounts, onboarding, pages, recovery, start } = here.app;
  const title = "I already use Velmura";
  const inKeyRing = await recovery.comingBack.look();
  const way = await showVelmuraSheet<WaysBackProps, WayBack>(here, WaysBack, { inKeyRing }, { title });
  if (way === "restore" || way === "link") {
    onboarding.acceptEula();
    pages.open(way === "link" ? LinkDeviceScreen : RestoreScreen, {}, { layer: here.layer });
  }
  if (way === "comeBack") {
    onboarding.acceptEula();
    start.offerReturn();
  }
  if (way === "signIn") await accounts.askWhoIsThere();
}

interface WaysBackProps {
  /** The system's key ring can bring somebody back. */
  inKeyRing: boolean;
}

function WaysBack({ inKeyRing, close }: WaysBackProps & PageProps<WayBack>) {
  const { word, hasAccounts } = useApp(({ accounts, program }) => ({
    word: program.platform.device.word,
    hasAccounts: accounts.accountsOnPhone.length > 0,
  }));
  return (
    <div className={styles.back}>
      <PanelRow
        icon="restore"
        title="Restore my account"
        subtitle="With the 12 words, the recovery code (its QR and seven-word key) or a passkey"
        onTap={() => close("restore")}
      />
      <PanelRow
        icon="devices"
        title="Link to my other device"
        subtitle="Same account on this device — scan from the one you use"
        onTap={() => close("link")}
      />
      {inKeyRing && (
        <PanelRow
          icon="fingerprint"
          title={`Come back on this ${word}`}
          subtitle="With your fingerprint or face, if you allowed that here before"
          onTap={() => close("comeBack")}
        />
      )}
      {hasAccounts && (
        <PanelRow
          icon="login"
          title={`Sign in to an account on this ${word}`}
          subtitle="With its Velmura PIN, the 12 words or the recovery code"
          onTap={() => close("signIn")}
        />
      )}
      <AcceptanceLine>{"Continuing accepts the {0} and {1} above."}</AcceptanceLine>
    </div>
  );
}

/** For somebody whose account is gone from the relay. */
function FreshStartNotice() {
  const { onboarding } = usePlace().app;
  const shown = useApp((app) => app.onboarding.freshStartNotice);
  const dismiss = useAction(() => onboarding.dismissFreshStartNotice());
  if (!shown) return null;
  return (
    <ReminderCard
      icon="autoAwesome"
      text="Velmura Beta started fresh. Set up again — it takes a minute."
      onClose={dismiss.run}
      testIds={{ card: "fresh-start-notice" }}
    />
  );
}

/** For everybody who had an account on a computer that was set up anew. */
function SetAsideNotice() {
  const here = usePlace();
  const { onboarding } = here.app;
  const shown = useApp((app) => app.onboarding.wasSetAside);
  const bringBack = useAction(() => alreadyUse(here));
  const dismiss = useAction(() => onboarding.noteSetAside());
  if (!shown) return null;
  return (
    <ReminderCard
      icon="key"
      warns
      title="What was here can’t be opened"
      text="Its key is gone from the system’s key ring, as after the system was set up anew. Your 12 words bring your account back, and a backup brings your chats."
      action={{ label: "Bring my account back", onTap: bringBack.run }}
      onClose={dismiss.run}
    />
  );
}

/** Somebody has begun a work account, and may have been called away since. */
function BegunForWork() {
  const { accounts } = usePlace().app;
  const name = useApp(({ orgs }) => orgs.joining.beginsFor);
  const goBack = useAction(() => accounts.deleteIdentity());
  if (name === undefined) return null;
  return (
    <ReminderCard
      icon="apartment"
      warns
      title={["A work account for {0}", name]}
      text={[
        "The account that you set up here is part of {0}. If somebody else has begun this, go back: they can begin it again.",
        name,
      ]}
      action={{ label: "Go back", onTap: goBack.run }}
    />
  );
}

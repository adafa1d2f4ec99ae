/*
 * Draws the settings section that turns website sign-in on or off and lists the browsers signed
 * in. What it shows is read from `app.website` through `useApp`; the handlers change nothing here
 * themselves but call that object's methods. Those give undefined on success or a sentence saying
 * what went wrong, which goes to the PIN sheet or to `tellOutcome`. The session list gets its
 * `end` from the section, so its buttons share the section's single `run`.
 */
import { useEffect } from "react";
import { showPinSheet } from "#features/security/pin/asking/pin-sheet.tsx";
import { useApp } from "#ui/app-scope.tsx";
import { VelmuraButton } from "#ui/elements/buttons/buttons.tsx";
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { webWhen } from "#ui/language/time-labels.ts";
import { showVelmuraSnack, tellOutcome } from "#ui/over/notices/snacks.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { VelmuraSwitchTile } from "#ui/settings/switch-tile.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { pinNeeded } from "./website.ts";
import styles from "./website-sign-in.module.css";

/** Lets the user sign in to the website with the account's code, and out again. */
export function WebsiteSignIn({ site }: { site: string }) {
  const here = usePlace();
  const { accountPin, website } = here.app;
  // `on` can hold without `keyHere`: the first is what the relay says of the account, the second
  // whether this device has the key stored. That pair brings up "Use this device". Without a code
  // the switch gets no handler.
  const { hasCode, keyHere, on } = useApp(({ website }) => ({
    hasCode: website.myVelmuraCode !== undefined,
    keyHere: website.webKeyHere,
    on: website.webSignInOn,
  }));
  // While sign-in is off, `loadWebSessions` returns before it asks the relay for anything.
  useEffect(() => {
    here.app.aside("web_sessions_fail", website.loadWebSessions());
  }, [here, website]);
  // One action for all buttons, so that only one runs at a time. The button that was pressed keeps the focus.
  const { busy, run } = useAction((work: () => Promise<void>) => work());

  // Serves the switch and "Use this device" alike. Either way `turnOnWebSignIn` makes a new random
  // key, so a device without one doesn't fetch the old key but replaces it.
  async function turnOn(): Promise<void> {
    // Checked before the sheet opens, as there would be no PIN to type into it.
    if (!accountPin.accountPinSet) return showVelmuraSnack(here, pinNeeded, { kind: "error" });
    const isOn = await showPinSheet(here, "Your Velmura PIN", {
      message: ["To turn on sign-in for {0}, type your Velmura PIN.", site],
      acts: true,
      onSubmit: (pin) => website.turnOnWebSignIn(pin),
    });
    if (isOn) tellOutcome(here, undefined, "Website sign-in is on. Your other devices have the key too.");
  }

  async function turnOff(): Promise<void> {
    const problem = await website.turnOffWebSignIn();
    tellOutcome(here, problem, "Website sign-in is off. Every website session has ended.");
  }

  // Without an id, every session is ended, and the notice says so.
  async function end(id?: string): Promise<void> {
    const problem = await website.endWebSessions(id);
    tellOutcome(here, problem, id === undefined ? "Signed out of the website everywhere." : "Signed out.");
  }

  return (
    <div className={styles.section} aria-busy={busy}>
      <VelmuraSwitchTile
        title={["Sign in on {0}", site]}
        subtitle={
          on
            ? "On. A sign-in shows a card in your :Velmura chat; Face ID, a fingerprint or your PIN shows the six digits."
            : "Off. Turning it on takes your Velmura PIN."
        }
        value={on}
        onChanged={hasCode ? (wanted) => run(wanted ? turnOn : turnOff) : undefined}
        contentPadding={0}
        testId="web-signin-switch"
      />
      {on && !keyHere && (
        <>
          <Text as="p">This device does not hold the website key, so it cannot show a code.</Text>
          <VelmuraButton
            label="Use this device"
            onPressed={() => run(turnOn)}
            testId="web-signin-this-device"
          />
        </>
      )}
      {on && <WebSessions end={(id) => run(() => end(id))} />}
    </div>
  );
}

function WebSessions({ end }: { end: (id?: string) => void }) {
  const lang = useLang();
  const sessions = useApp(({ website }) => website.webSessions);
  // Undefined means that no list has been loaded yet, so nothing is claimed. An empty list is an
  // answer, and shows "No website sessions."
  if (!sessions) return null;
  return (
    <>
      <Text as="h3">Signed in on the website</Text>
      {sessions.length === 0 && (
        <Text as="p" data-testid="web-sessions-none">
          No website sessions.
        </Text>
      )}
      {sessions.map(({ id, createdAt, lastUsed }) => (
        <div key={id} className={styles.session} data-testid={`web-session-${id}`}>
          <Text slots={[webWhen(createdAt, lang), webWhen(lastUsed, lang)]}>
            {"Signed in {0} · last used {1}"}
          </Text>
          <IconButton icon="logout" label="Sign out" onClick={() => end(id)} />
        </div>
      ))}
      {sessions.length > 0 && (
        <VelmuraButton
          label="Sign out everywhere"
          kind="secondary"
          onPressed={() => end()}
          testId="web-sessions-end-all"
        />
      )}
    </>
  );
}

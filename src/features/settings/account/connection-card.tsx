/*
 * Shows how this identity stands with the relay and lets the user test the connection.
 * ConnectionCard draws everything from app state through two selectors, one of which, statusOf,
 * turns the relay status into words and a tone. The two actions work on the connection in that
 * same app state and keep no result here: testRelay reports in a snack, and editUrl stores a new
 * address. The address and its edit button appear only with the testing tools on.
 */
import type { AppState } from "#core/hall.ts";
import { useApp } from "#ui/app-scope.tsx";
import { TextButton } from "#ui/elements/buttons/buttons.tsx";
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import { AccountIdCard } from "#ui/elements/codes/account-id-card.tsx";
import { velmuraPrompt } from "#ui/over/dialogs/prompt.tsx";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { PanelRow } from "#ui/settings/panel-row.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import styles from "./connection-card.module.css";

/** Whether the relay knows this account, and the id by which it does. */
export function ConnectionCard() {
  const here = usePlace();
  const { text, tone } = useApp(statusOf);
  // The error text is passed on only while the status is "error", so a message left over from an
  // earlier failure isn't shown beside "Registered" or "Connecting…".
  const { registered, problem, url, id, testing } = useApp(({ connection, relayAccountId, settings }) => ({
    registered: connection.relayStatus === "registered",
    problem: connection.relayStatus === "error" ? connection.relayErrorText : undefined,
    url: connection.relayUrl,
    id: relayAccountId,
    testing: settings.testingTools,
  }));
  // Both actions go through useAction, which gives the Test button its busy state while testRelay
  // is awaited.
  const test = useAction(() => testRelay(here));
  const edit = useAction(() => editUrl(here));
  return (
    <div>
      <PanelRow
        icon="cloudQueue"
        title="Relay connection"
        subtitle={
          registered
            ? "This identity is registered with your Velmura Relay — always on"
            : "The relay connection is always on; this identity registers as soon as it reaches the relay"
        }
      />
      <div className={styles.details}>
        {testing && (
          <div className={styles.url}>
            <Text>{"Relay URL  "}</Text>
            <Text verbatim maxLines={1}>
              {url}
            </Text>
            <IconButton icon="edit" size={16} label="Edit the relay URL" onClick={edit.run} />
          </div>
        )}
        <div className={styles.status}>
          <Text role="status" data-tone={tone}>
            {text}
          </Text>
          <TextButton label="Test" busy={test.busy} onPressed={test.run} />
        </div>
        {id && (
          <AccountIdCard
            value={id}
            caption="Your Account ID · tap to copy"
            copiedText="Account ID copied — paste it on the other device"
          />
        )}
        {problem && (
          <Text as="p" className={styles.problem}>
            {problem}
          </Text>
        )}
        <Text as="p" className={styles.footer}>
          {testing
            ? "Connected to the Velmura relay by default — no setup needed. Advanced: enter a custom relay URL (e.g. a local server) for development."
            : "Connected to the Velmura relay by default — no setup needed."}
        </Text>
      </div>
    </div>
  );
}

/**
 * Each case returns its own pair and there is no default. A new relay status needs a case here, or
 * the result is undefined and the card has no text and tone to take from it.
 */
function statusOf({ connection, relayAccountId, settings }: AppState) {
  switch (connection.relayStatus) {
    case "registered":
      return { text: "Registered", tone: "good" };
    case "registering":
      return { text: "Registering…", tone: "busy" };
    case "error":
      return { text: "Couldn't register — tap Test", tone: "bad" };
    case "offline":
      // Being offline has three meanings, tested in this order. With connectedMode off it is
      // "Off", even if there is an account ID; otherwise an ID means "Connecting…" and no ID means
      // "Not set up yet".
      if (!settings.connectedMode) return { text: "Off", tone: "idle" };
      return relayAccountId
        ? { text: "Connecting…", tone: "busy" }
        : { text: "Not set up yet", tone: "idle" };
  }
}

async function testRelay(here: Place): Promise<void> {
  const { connection } = here.app;
  const reached = await connection.testRelay();
  // The user may have left while the relay was being asked, and then there is no place left to
  // show the answer in.
  if (here.gone) return;
  if (reached) {
    showVelmuraSnack(here, "Relay server reachable ✓ (independent of your connection)", { kind: "success" });
  } else {
    showVelmuraSnack(here, ["Couldn’t reach the relay server at {0}", connection.relayUrl], {
      kind: "error",
    });
  }
}

async function editUrl(here: Place): Promise<void> {
  const { connection, program } = here.app;
  // The hint is the relay address of the build, and the field starts with the address in use, so
  // the two differ once a custom one has been set.
  const url = await velmuraPrompt(here, {
    icon: "dns",
    title: "Relay URL",
    hint: program.build.relay,
    initial: connection.relayUrl,
    keyboardType: "url",
  });
  // Undefined means that the prompt gave no address, and the old one stays. The test is against
  // undefined alone, so an empty string would be handed on to setRelayUrl.
  if (url !== undefined) await connection.setRelayUrl(url);
}

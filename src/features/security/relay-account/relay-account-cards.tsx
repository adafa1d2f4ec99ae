/*
 * Draws the cards for an account that its relay has lost, for a start with another relay, and for
 * a new account that has begun. Their buttons hand the work to relayAccount, connection or
 * confirmDelete. Trying again, beginning anew and moving give undefined on success or else a
 * problem, and tell turns that into a snack. A move can also end in the screen that links this
 * device by a code.
 */
import { useApp } from "#ui/app-scope.tsx";
import { VelmuraRowAction } from "#ui/elements/buttons/buttons.tsx";
import { GlassCard } from "#ui/elements/cards.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { ReminderCard } from "#ui/elements/reminder-card.tsx";
import type { Slot } from "#ui/language/lang.ts";
import { lazyView } from "#ui/lazy-view.tsx";
import { velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import { Place } from "#ui/over/place.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import styles from "../new-words/rotation-notice.module.css";
import { confirmDelete } from "./confirm-delete.ts";
import { unknownThere } from "./relay-account.ts";

const LinkDeviceScreen = lazyView(
  () => import("#features/devices/link/link-device-screen.tsx"),
  "LinkDeviceScreen",
);

/**
 * The keys name the buttons of UnknownAccountCard. tryAgain and beginAnew can be used up here
 * because function declarations are hoisted; as constants further down they would throw when the
 * module loads.
 */
const steps = { tryAgain, beginAnew, erase: confirmDelete };

/** The relay no longer knows the account, and only the user can say what is to become of it. */
export function UnknownAccountCard() {
  const here = usePlace();
  // A device without the words can't have an account of its own.
  const mayBeginAnew = useApp(({ devices }) => !devices.linkedWithoutWords);
  const { busy, run } = useAction((step: keyof typeof steps) => steps[step](here));
  // All three buttons share one action, and none has a handler while a step runs. So the account
  // can't be erased in the middle of beginning anew.
  const take = (step: keyof typeof steps) => (busy ? undefined : () => run(step));
  return (
    <GlassCard inset={16} radius={12} testId="unknown-account">
      <div className={styles.card} data-alert>
        <Icon name="warning" />
        <div>
          <Text as="h3">The relay no longer knows your account</Text>
          <Text as="p">
            Your chats are still here, and nothing was deleted. If you have deleted the account yourself,
            erase it here too. If not, the relay may only be in trouble: try again later.
          </Text>
        </div>
        <div className={styles.buttons}>
          <VelmuraRowAction label="Try again" kind="secondary" onTap={take("tryAgain")} />
          {mayBeginAnew && <VelmuraRowAction label="Begin anew" kind="secondary" onTap={take("beginAnew")} />}
          <VelmuraRowAction label="Erase it here" kind="danger" onTap={take("erase")} />
        </div>
      </div>
    </GlassCard>
  );
}

const accountGoes =
  "Velmura was started with that relay, and your account is at another one. If it isn’t known there, you get a new Account ID, and your chats go on once your friends have a new invite. Your other devices stay where they are.";
const workGoes =
  "Velmura was started with that relay, and your work account is at another one. It can only move if its organisation is there too.";
const deviceGoes =
  "Velmura was started with that relay, and this device is at another one. Move the device that has your 12 words first. If this one isn’t known there, it then shows a code to link it again. Its chats stay.";

/** Somebody has started Velmura with another relay. It may have been another user of this computer. */
export function OtherRelayCard() {
  const here = usePlace();
  const { isRelayHere, relay } = here.app.program.build;
  // The host leaves out the scheme and the path but keeps a port that isn't the default.
  const name: Slot = isRelayHere ? ["the relay on this computer"] : new URL(relay).host;
  // Work outranks linked in the text but not in the heading: a linked work device is asked about
  // moving this device and then reads workGoes.
  const { isLinked, isWork } = useApp(({ devices, orgs }) => ({
    isLinked: devices.linkedWithoutWords,
    isWork: orgs.isWorkAccount,
  }));
  const go = useAction(async () => {
    const { app, layer } = here;
    // While the other relay is asked, this card isn't there.
    const after = new Place(app, layer);
    // There are three ends: undefined means that the move worked, unknownThere that this device
    // has to be linked there by a code, and anything else is a text for the user. unknownThere is
    // sorted out first, or tell would show it as an error.
    const problem = await app.connection.goAlong();
    if (problem !== unknownThere) tell(after, problem, "Your account is there now.");
    else if (!after.gone) await app.pages.open(LinkDeviceScreen, { along: true }, { layer });
  });
  // Its button has no handler while a move runs, so staying can't be chosen halfway.
  const stay = useAction(() => here.app.relayAccount.stay());
  return (
    <GlassCard inset={16} radius={12} testId="other-relay">
      <div className={styles.card}>
        <Icon name="cloudQueue" />
        <div>
          <Text as="h3" slots={[name]}>
            {isLinked ? "Move this device to {0}?" : "Move your account to {0}?"}
          </Text>
          <Text as="p">{isWork ? workGoes : isLinked ? deviceGoes : accountGoes}</Text>
        </div>
        <div className={styles.buttons}>
          <VelmuraRowAction label="Stay" kind="secondary" onTap={go.busy ? undefined : stay.run} />
          <VelmuraRowAction label="Move" onTap={go.busy ? undefined : go.run} />
        </div>
      </div>
    </GlassCard>
  );
}

/** The relay knew nothing of the account, and has begun another one. */
export function NewAccountCard() {
  const here = usePlace();
  const dismiss = useAction(() => here.app.relayAccount.dismissNews());
  return (
    <ReminderCard
      icon="warning"
      warns
      title="You have a new account at this relay"
      text="This relay didn’t know your earlier account, so it has begun a new one. Send your friends a new invite, and your chats go on. If Velmura used another relay before, the earlier account is back as soon as it uses that one again."
      onClose={dismiss.run}
      testIds={{ card: "new-account" }}
    />
  );
}

async function tryAgain(here: Place): Promise<void> {
  // The await stands among the arguments, so tell runs only after the answer and sees whether the
  // place has gone by then.
  tell(here, await here.app.relayAccount.tryAgain(), "The relay knows your account again.");
}

async function beginAnew(here: Place): Promise<void> {
  const sure = await velmuraConfirm(here, {
    icon: "warning",
    title: "Begin a new account?",
    body: "Your 12 words and your chats stay. The relay gives you a new Account ID, so send your friends a new invite.",
    confirmLabel: "Begin anew",
  });
  if (sure) {
    tell(here, await here.app.relayAccount.beginAnew(), "Your new account is there.");
  }
}

/**
 * Says nothing once the place has gone, which is why OtherRelayCard makes a Place of its own
 * before it moves. The problem decides both text and kind: without one, done is shown as a
 * success.
 */
function tell(here: Place, problem: string | undefined, done: string): void {
  if (!here.gone) showVelmuraSnack(here, problem ?? done, { kind: problem ? "error" : "success" });
}

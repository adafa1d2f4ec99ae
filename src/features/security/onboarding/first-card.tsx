import type { AppState } from "#core/hall.ts";
import { shownName } from "#records/shown-name.ts";
import { useApp } from "#ui/app-scope.tsx";
import { ReminderCard } from "#ui/elements/reminder-card.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { useAction } from "#ui/use-action.ts";
import { alreadyUse } from "./already-use.tsx";

/** What stands above the terms. One at most, or newcomers would read none: closing one shows the next. */
export function FirstCard() {
  const Card = useApp(cardDue);
  return Card && <Card />;
}

function cardDue({ accounts, onboarding, orgs, slot }: AppState) {
  if (orgs.joining.beginsFor !== undefined) return BegunForWork;
  if (onboarding.wasSetAside) return SetAsideNotice;
  if (onboarding.freshStartNotice) return FreshStartNotice;
  return accounts.accountsOnPhone.some((one) => one.slot !== slot) ? OthersAreHere : undefined;
}

/** For somebody whose account is gone from the relay. */
function FreshStartNotice() {
  const { onboarding } = usePlace().app;
  const dismiss = useAction(() => onboarding.dismissFreshStartNotice());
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
  const bringBack = useAction(() => alreadyUse(here));
  const dismiss = useAction(() => onboarding.noteSetAside());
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
  const { isBack, name } = useApp(({ orgs: { joining } }) => ({
    isBack: joining.isBack,
    name: shownName(joining.beginsFor),
  }));
  const goBack = useAction(() => accounts.deleteIdentity());
  return (
    <ReminderCard
      icon="apartment"
      warns
      title={["A work account for {0}", name]}
      text={[
        isBack
          ? "Choose “I already use Velmura”, and type the 12 words of your work account for {0}: the restore code needs them. If somebody else has begun this, go back: they can begin it again."
          : "This account has 12 words of its own: save them too, since {0} can’t bring it back without them. If somebody else has begun this, go back: they can begin it again.",
        name,
      ]}
      action={{ label: "Go back", onTap: goBack.run }}
    />
  );
}

/** Somebody has added an account, and may have been called away since. Whoever comes next may have one. */
function OthersAreHere() {
  const { accounts, program } = usePlace().app;
  const signIn = useAction(() => accounts.askWhoIsThere());
  return (
    <ReminderCard
      icon="people"
      title="Accounts are here already"
      text={`Below, a new and empty one begins. If yours is on this ${program.platform.device.word}, sign in to it.`}
      action={{ label: "Sign in to mine", onTap: signIn.run }}
    />
  );
}

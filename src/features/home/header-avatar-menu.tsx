/*
 * Opens a menu from the user's avatar, with actions about themselves and the accounts on this
 * computer. `order` fixes the sequence and `actions` says what an entry does; entriesOf joins the
 * two with the current state when the menu opens. The value of an entry is the function to run, so
 * HeaderAvatarMenu just calls what the menu returns. A dot on an action shows both at its entry
 * and on the avatar.
 */
import type { ReactNode } from "react";
import type { AppState } from "#core/hall.ts";
import { showStoryComposer } from "#features/flashes/composer/show-composer.ts";
import { openStoryViewer } from "#features/flashes/viewer/open-viewer.ts";
import { startWorkAccount } from "#features/orgs/screen/open-organisation.ts";
import { addAccountFlow, switchToAccount } from "#features/security/sign-in/switch-account.tsx";
import { openSettings } from "#features/settings/open-settings.ts";
import { showSetAvatarSheet } from "#features/settings/profile/show-set-avatar.ts";
import { type AccountEntry, accountLabel } from "#storage/account-entry.ts";
import { useApp } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { Icon, type IconName } from "#ui/elements/icons/icon.tsx";
import { TipButton } from "#ui/over/notices/tip-button.tsx";
import type { Place } from "#ui/over/place.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { type MenuEntry, useMenu } from "#ui/over/popups/popup-menu.tsx";
import styles from "./header-avatar-menu.module.css";

interface Action {
  label: string;
  icon: IconName;
  /**
   * Called with the place of the avatar, inside attempt, once the menu has given its answer.
   */
  run: (here: Place) => unknown;
  /**
   * Left out, the action is shown. entriesOf hides it on an exact false, so undefined does not
   * hide anything.
   */
  shown?: (app: AppState) => boolean;
  /** Something waits for the user there. */
  dot?: (app: AppState) => boolean;
}

/** The menu from the top, with the accounts of this computer in its middle. */
const order = [
  "avatar",
  "flash",
  "my-flashes",
  "divider",
  "accounts",
  "add",
  "org",
  "divider",
  "settings",
] as const;

/** A feature adds its action here. Its position in the menu comes from `order`. */
const actions: Record<Exclude<(typeof order)[number], "accounts" | "divider">, Action> = {
  avatar: { label: "Set avatar", icon: "accountCircleOutlined", run: showSetAvatarSheet },
  flash: { label: "New Vazad", icon: "autoAwesome", run: showStoryComposer },
  "my-flashes": {
    label: "My Flashes",
    icon: "autoAwesomeMotion",
    run: (here) => openStoryViewer(here, ""),
    shown: ({ flashes }) => flashes.list.myStories.length > 0,
  },
  add: { label: "Add account", icon: "personAdd", run: addAccountFlow },
  org: { label: "Work account", icon: "apartment", run: startWorkAccount },
  settings: {
    label: "Settings",
    icon: "settings",
    run: openSettings,
    // Either reason is enough: words that still need saving, or an update that is waiting.
    dot: ({ program, recovery }) => recovery.phraseNeedsSaving || program.updates.pending !== undefined,
  },
};

/** The user's avatar, with what they can do about themselves and their accounts. */
export function HeaderAvatarMenu({
  children,
  testId = "header-menu",
}: {
  children: ReactNode;
  testId?: string;
}) {
  const here = usePlace();
  const { app } = here;
  const openMenu = useMenu();
  // Kept apart from the menu's entries, as the avatar needs its dot while the menu is closed.
  const dot = useApp(dotOn);
  const name = "Account and settings";

  // The entries are built at the tap, so they show the accounts and dots of that moment. Closing
  // the menu without a choice gives nothing to run.
  async function open(avatar: HTMLElement): Promise<void> {
    const run = await openMenu(avatar, { name, entries: entriesOf(app) });
    if (run) await attempt(here, () => run(here));
  }

  return (
    <TipButton
      className={styles.button}
      label={name}
      aria-haspopup="menu"
      data-testid={testId}
      onClick={({ currentTarget }) => open(currentTarget)}
    >
      <span className={styles.avatar}>
        {children}
        {dot && <span className={styles.dot} data-testid={`${testId}-dot`} />}
      </span>
    </TipButton>
  );
}

/**
 * Does not ask `shown`: an action with both would light the avatar even while its entry is hidden.
 */
function dotOn(app: AppState): boolean {
  return Object.values(actions).some(({ dot }) => dot?.(app));
}

function entriesOf(app: AppState): MenuEntry<Action["run"]>[] {
  // Uses flatMap because a name can yield no entry (a hidden action), one, or several, as
  // "accounts" does with its heading and a line per account.
  const entries = order.flatMap((name): MenuEntry<Action["run"]>[] => {
    if (name === "divider") return [name];
    if (name === "accounts") return [{ heading: "Switch account" }, ...accountsOf(app).map(accountItem(app))];
    const action = actions[name];
    if (action.shown?.(app) === false) return [];
    const { label, icon, dot, run } = action;
    const testId = `header-menu-${name}`;
    const after = dot?.(app) && <span className={styles.dot} data-testid={`${testId}-dot`} />;
    return [{ value: run, label, icon, weight: 500, after, testId }];
  });
  // An index before the first or after the last entry gives undefined, which counts as an end as
  // well.
  const isEnd = (entry: MenuEntry<unknown> | undefined) => entry === undefined || entry === "divider";
  // Keeps a divider if it has a real entry on both sides. With "my-flashes" hidden, the first one
  // stands between "flash" and the accounts' heading, so it stays.
  return entries.filter(
    (entry, index) => entry !== "divider" || (!isEnd(entries[index - 1]) && !isEnd(entries[index + 1])),
  );
}

/** The open account may not be remembered yet, or under a handle that the user has changed since. */
function accountsOf({ accounts: { accountsOnPhone, own } }: AppState): readonly AccountEntry[] {
  // Puts the open account in its remembered position, or first if it is not remembered. With A and
  // B remembered, an open B gives A and the current B, while an open C gives C, A, B.
  return accountsOnPhone.some(({ slot }) => slot === own.slot)
    ? accountsOnPhone.map((entry) => (entry.slot === own.slot ? own : entry))
    : [own, ...accountsOnPhone];
}

/**
 * Takes the app first, so that the function it returns fits straight into map. The test id carries
 * the position in the list, not the account.
 */
const accountItem = (app: AppState) => (entry: AccountEntry, index: number) => {
  const open = entry.slot === app.slot;
  return {
    // The open account gets the same action as the others, so what choosing it does is up to
    // switchToAccount.
    value: (here: Place) => switchToAccount(here, entry),
    label: accountLabel(entry),
    verbatim: true,
    icon: "person",
    weight: open ? 700 : 500,
    chosen: open,
    after: open && (
      <span className={styles.tick} data-testid="header-menu-active-tick">
        <Icon name="checkCircle" size={18} />
      </span>
    ),
    testId: `header-menu-account-${index}`,
  } as const;
};

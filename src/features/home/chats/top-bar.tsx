/*
 * Draws the bar above the chat list, with actions on all chats, the choice of view and the avatar
 * menu. The view in use comes in as `quick`, and a choice goes out through list.choose, so the bar
 * holds no copy of it. Some buttons depend on state: unread chats, an enabled app lock, the
 * testing tools or a view other than allChats. markAllRead and confirmWipe do the work of two of
 * them and tell the user the outcome.
 */
import { memo } from "react";
import { confirmRemoval } from "#features/security/owner/confirm-removal.tsx";
import { withLosses } from "#features/security/relay-account/confirm-delete.ts";
import { showDiagnostics } from "#features/settings/diagnostics/show-diagnostics.ts";
import { useApp } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { MyAvatar } from "#ui/avatars/avatar.tsx";
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import type { Words } from "#ui/language/lang.ts";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { useMenu } from "#ui/over/popups/popup-menu.tsx";
import { Text } from "#ui/text/text.tsx";
import { useTwoPane } from "#ui/two-pane.tsx";
import { HeaderAvatarMenu } from "../header-avatar-menu.tsx";
import type { ChatList } from "./chat-list.ts";
import { allChats, allCircles, notebooks, type QuickView, quickViews } from "./quick-views.ts";
import styles from "./top-bar.module.css";

interface TopBarProps {
  list: ChatList;
  quick: QuickView;
  anyUnread: boolean;
}

/** Above the list: what concerns all chats, which of them are shown, and the user's own avatar. */
export const TopBar = memo(function TopBar({ list, quick, anyUnread }: TopBarProps) {
  const here = usePlace();
  const openMenu = useMenu();
  const { locks, testing } = useApp(({ appLock, settings }) => ({
    locks: appLock.appLockEnabled,
    testing: settings.testingTools,
  }));
  // Compares identity, not content: `quick` has to be the very object exported as allChats, and a
  // copy of it would count as a filter. It shows the reset button and changes the icon of the view
  // button.
  const filtered = quick !== allChats;

  // Opens the menu at the tapped button and waits for the answer. The counts are taken from the
  // list at that moment.
  async function chooseView(below: HTMLElement): Promise<void> {
    // The label is passed apart from the view because the entry for allCircles reads "Circles" and
    // does not use a title of the view.
    const entryOf = (view: QuickView, label: Words, chosen: boolean, testId: string) => ({
      value: view,
      label,
      icon: view.icon,
      chosen,
      weight: chosen ? 700 : 500,
      after: <span className={styles.count}>{list.countOf(view)}</span>,
      testId,
    });
    // "Circles" is ticked for any view with a circle, not just for allCircles, so it stays marked
    // while a single circle is shown. The test ids of the quick views follow their position: a new
    // order in quickViews renames them.
    const entries = [
      ...quickViews.map((view, index) => entryOf(view, view.title, view === quick, `view-quick-${index}`)),
      entryOf(notebooks, notebooks.title, quick === notebooks, "view-focus"),
      entryOf(allCircles, "Circles", quick.circle !== undefined, "view-circles"),
    ];
    // Without a choice the view stays as it was.
    const chosen = await openMenu(below, { name: "View", entries, className: styles.views });
    if (chosen) list.choose(chosen);
  }

  return (
    <div className={styles.bar} data-beside={useTwoPane()}>
      <Text as="h1" verbatim maxLines={1} data-testid="chats-wordmark">
        Velmura
      </Text>
      {anyUnread && (
        <Action
          icon="doneAll"
          label="Mark all read"
          data-testid="mark-all-read"
          onClick={() => markAllRead(here)}
        />
      )}
      {locks && (
        <Action
          icon="lockOutlined"
          label="Lock Velmura"
          onClick={() => attempt(here, () => here.app.appLock.lockNow())}
        />
      )}
      {testing && <Action icon="bugReport" label="Diagnostics" onClick={() => showDiagnostics(here)} />}
      {testing && (
        <Action
          icon="deleteForever"
          label="Delete Identity"
          data-danger
          onClick={() => attempt(here, () => confirmWipe(here))}
        />
      )}
      {filtered && (
        <Action
          icon="filterAltOff"
          label="All :Handles"
          data-testid="chats-filter-reset"
          onClick={() => list.choose(allChats)}
        />
      )}
      <Action
        icon={filtered ? "filterAlt" : "filterList"}
        label="View"
        aria-haspopup="menu"
        onClick={({ currentTarget }) => chooseView(currentTarget)}
      />
      <HeaderAvatarMenu>
        <span className={styles.avatar} data-testid="chats-header-avatar">
          <MyAvatar size={36} />
        </span>
      </HeaderAvatarMenu>
    </div>
  );
});

/**
 * Takes whatever IconButton takes. The caller's props are spread last, so a className given there
 * replaces the one here and is not added to it.
 */
const Action: typeof IconButton = (button) => <IconButton size={24} className={styles.action} {...button} />;

/**
 * Says nothing when there was nothing to mark. A count of 1 gets its own sentence, and 4 gives "4
 * chats marked read".
 */
function markAllRead(here: Place): void {
  const count = here.app.readMarks.markAllRead();
  if (count === 0) return;
  const told = count === 1 ? "One chat marked read" : `${count} chats marked read`;
  showVelmuraSnack(here, told, { kind: "success" });
}

async function confirmWipe(here: Place): Promise<void> {
  // Both are taken before the deletion and used after it, when this page no longer stands.
  const { accounts, program } = here.app;
  const sure = await confirmRemoval(here, accounts.own, {
    body: withLosses(
      here,
      "This wipes this device’s keys, messages, and profile. It cannot be undone here — you can return only with your recovery phrase, or start over with a fresh identity. :Handles keep their copy until you tell them otherwise.",
    ),
    confirmLabel: "Delete",
  });
  // Nothing has been deleted up to here, so a refusal leaves the account as it was.
  if (!sure) return;
  // The success message depends on this result: when it is false, no snack is shown here.
  const allGone = await accounts.deleteIdentity();
  // This page has gone with its account, so the application that is open now tells it.
  if (allGone) program.app.snacks.showVelmuraSnack("Identity deleted.", { kind: "success" });
}

/*
 * Shows what stands in place of a list of chats or of members when there is nothing to list.
 * `EmptyState` picks the view by the reason it is given, and two of these views offer a button.
 * Their taps go through `attempt` with the place taken while rendering, so that a failure is dealt
 * with there and not in the view.
 */
import { attempt } from "#ui/attempt.ts";
import { GradientButton } from "#ui/elements/buttons/buttons.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { ProgressRing } from "#ui/elements/progress-ring.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { IconOrb } from "#ui/settings/icon-orb.tsx";
import { Text } from "#ui/text/text.tsx";
import { showAddContactSheet } from "../invites/show-add-contact.ts";
import styles from "./empty-states.module.css";

/**
 * The status role lets a screen reader tell of the loading without breaking in.
 */
export function LoadingState() {
  return (
    <div className={styles.loading} role="status" data-testid="chats-loading">
      <ProgressRing size={22} />
      <Text as="p">Loading your :Handles…</Text>
    </div>
  );
}

/**
 * The reasons "noneInView" and "noChats" share the last view. Just "noChats" gets the way to add
 * somebody, since with "noneInView" there may be chats elsewhere.
 */
export function EmptyState({ why }: { why: "unreadable" | "noMatches" | "noneInView" | "noChats" }) {
  if (why === "unreadable") return <UnreadableHistory />;
  // This follows from what the user typed, so it is announced as a status, while the plain empty
  // list below is not.
  if (why === "noMatches")
    return (
      <div className={styles.empty} role="status">
        <IconOrb name="searchOff" size={64} />
        <Text as="strong">No matches</Text>
        <Text as="p">Try a different name or handle.</Text>
      </div>
    );
  return (
    <div className={styles.empty}>
      <IconOrb name="forumOutlined" size={64} />
      <Text as="strong">No conversations yet</Text>
      {why === "noChats" && <WayToFirstChat />}
    </div>
  );
}

/** Where a newer Velmura has written the history, and another try wouldn't help. */
export const hiddenHistory = {
  title: "Your messages are safe, but hidden",
  body: "This device has chat history written by a NEWER version of Velmura, so this older version has not touched it — opening it could damage it. Install the latest version and everything comes straight back. Nothing has been deleted.",
};

/**
 * An alert, unlike the other views here, because the user has to know of it at once.
 */
export function UnreadableHistory() {
  const here = usePlace();
  // `initStore` can come to its end with the history still unreadable, so the flag is looked at
  // afterwards. Without the throw, `attempt` would take such a try for a success.
  async function tryAgain(): Promise<void> {
    const { storeBoot } = here.app;
    await storeBoot.initStore();
    if (storeBoot.unreadable) throw new Error("the history still can't be read");
  }
  return (
    <div className={styles.empty} role="alert">
      <IconOrb name="errorOutline" size={64} />
      <Text as="strong">Your chats couldn’t be read</Text>
      <Text as="p">Nothing has been deleted. New messages wait until they can be kept here.</Text>
      <div className={styles.add}>
        <GradientButton label="Try again" height={50} onTap={() => attempt(here, tryAgain)} />
      </div>
    </div>
  );
}

/**
 * A component of its own, so that `usePlace` is called on each render of it. `EmptyState` returns
 * early for some reasons, and a hook must not depend on that.
 */
function WayToFirstChat() {
  const here = usePlace();
  return (
    <>
      <Text as="p">Add a :Handle by QR or invite link to start a private chat.</Text>
      <div className={styles.add}>
        <GradientButton
          label="Add your first :Handle"
          icon="qrCode"
          height={50}
          onTap={() => attempt(here, () => showAddContactSheet(here))}
        />
      </div>
      <Text as="p" className={styles.how}>
        Show your code, scan theirs, or send an invite link — no phone number, ever.
      </Text>
    </>
  );
}

/** Shown in a picker of members when the search matches nobody. */
export function NoMatches({ query }: { query: string }) {
  // The query goes in through a slot, so the sentence stays one whole text: for "mia" it reads
  // "Nothing here is called “mia”." The braces of the slot need a string, as JSX would take them
  // for code.
  return (
    <div className={styles.unmatched} role="status">
      <Icon name="searchOff" size={44} />
      <Text as="strong">No :Handle matches</Text>
      <Text as="p" slots={[query]}>
        {"Nothing here is called “{0}”."}
      </Text>
    </div>
  );
}

/** Shown in a picker of members when the user has no contacts. */
export function EmptyPicker() {
  return (
    <div className={styles.nobody}>
      <IconOrb name="groupAdd" size={64} />
      <Text as="strong">No :Handles to add yet</Text>
      <Text as="p">Connect with people first, then start a group with them.</Text>
    </div>
  );
}

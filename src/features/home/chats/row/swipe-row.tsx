/*
 * Wraps a chat's row so that it can be pulled to either side. `swipesOf` says what each side may
 * do here, given the section, the settings and whether the chat is official. A pull only starts
 * the action: filing asks for confirmation in `file`, and deleting is left to `confirmDeleteChat`.
 */
import type { ReactNode } from "react";
import { confirmDeleteChat } from "#features/chat/menu/confirm-delete.tsx";
import type { Conversation } from "#records/conversation.ts";
import { useApp } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { Icon, type IconName } from "#ui/elements/icons/icon.tsx";
import { Swipeable } from "#ui/gestures/swipeable.tsx";
import { velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import type { Place } from "#ui/over/place.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import type { Section } from "../chat-list.ts";
import { type Filing, swipesOf } from "./row-facts.ts";
import styles from "./swipe-row.module.css";

/**
 * Keyed by the values of Filing, so a new one needs an entry here. The label serves three times:
 * on the hint, in the title of the question and on its button.
 */
const filings = {
  archive: {
    icon: "archive",
    label: "Archive",
    body: "The chat moves to Archived, below your main list. Nothing is deleted and new messages still arrive.",
  },
  unarchive: { icon: "unarchive", label: "Unarchive", body: "The chat returns to your main list." },
  unblock: {
    icon: "lockOpen",
    label: "Unblock",
    body: "Their messages and calls reach you again. Nothing tells them you changed it.",
  },
} as const;

interface SwipeRowProps {
  chat: Conversation;
  section: Section;
  children: ReactNode;
}

/** Lets the row of a chat be pulled aside, to put the chat away, to bring it back or to delete it. */
export function SwipeRow({ chat, section, children }: SwipeRowProps) {
  const here = usePlace();
  // Computed from the app's state, so a changed swipe setting reaches rows already on screen.
  const { filing, deletes } = useApp((app) => swipesOf(app, chat, section));
  // Stays undefined when there is nothing to file, and then no action is offered on that side.
  const toRight = filing && {
    hint: <SwipeHint icon={filings[filing].icon} label={filings[filing].label} />,
    onSwipe: () => attempt(here, () => file(here, chat, filing)),
  };
  // Built in any case, but handed on only when `deletes` is true.
  const toLeft = {
    hint: <SwipeHint icon="delete" label="Delete" danger />,
    onSwipe: () => attempt(here, () => confirmDeleteChat(here, chat)),
  };
  return (
    <Swipeable toRight={toRight} toLeft={deletes ? toLeft : undefined} testId={`chat-${chat.contact.id}`}>
      {children}
    </Swipeable>
  );
}

/**
 * What shows behind the row while it is pulled.
 */
function SwipeHint({ icon, label, danger = false }: { icon: IconName; label: string; danger?: boolean }) {
  return (
    <div className={styles.hint} data-danger={danger}>
      <Icon name={icon} size={22} />
      <Text>{label}</Text>
    </div>
  );
}

/**
 * Asks first, and changes nothing unless the answer is yes.
 */
async function file(here: Place, { contact }: Conversation, filing: Filing): Promise<void> {
  const { blocks, chatSettings, contacts } = here.app;
  const { icon, label, body } = filings[filing];
  const { accountId } = contact;
  // Blocking and archiving both go by account, so without an `accountId` it ends before any
  // question is asked.
  if (!accountId) return;
  // The label becomes part of the template and the name stays a value: archiving gives "Archive
  // {0}?" plus the name. Names therefore never end up in the text to be translated.
  const title = [`${label} {0}?`, contacts.contactDisplay(contact)] as const;
  if (!(await velmuraConfirm(here, { icon, title, body, confirmLabel: label }))) return;
  // Unblocking leaves the archive alone. Of the other two, "archive" passes true and "unarchive"
  // false.
  if (filing === "unblock") await blocks.setBlocked(accountId, false);
  else await chatSettings.setArchived(accountId, filing === "archive");
}

/*
 * Draws the buttons with which the user answers a stranger's request, and the note on what that
 * stranger can't see until then. A table pairs each label and icon with the name of a method of
 * `Requests`, and a click calls that method with the chat, by way of `attempt` and the place in
 * which the buttons stand.
 */
import type { Conversation } from "#records/conversation.ts";
import { attempt } from "#ui/attempt.ts";
import { Icon, type IconName } from "#ui/elements/icons/icon.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import styles from "./request-answers.module.css";
import type { Requests } from "./requests.ts";

/**
 * The compiler refuses a name here that `Requests` lacks, and `as const` keeps the exact names, so
 * `requests[gives](chat)` is checked against these methods alone.
 */
const answers = [
  { label: "Accept", icon: "check", gives: "acceptRequest" },
  { label: "Delete", icon: "deleteOutline", gives: "deleteRequest" },
  { label: "Block", icon: "block", gives: "blockRequest" },
] as const satisfies { label: string; icon: IconName; gives: keyof Requests }[];

/** What the user can answer to a stranger who has written. */
export function RequestAnswers({ chat, tabIndex }: { chat: Conversation; tabIndex?: number }) {
  const here = usePlace();
  return (
    <div className={styles.answers}>
      {answers.map(({ label, icon, gives }) => (
        <button
          key={label}
          type="button"
          className={styles.answer}
          tabIndex={tabIndex}
          onClick={() => attempt(here, () => here.app.requests[gives](chat))}
        >
          <Icon name={icon} size={15} />
          <Text>{label}</Text>
        </button>
      ))}
    </div>
  );
}

/** What strangers learn before that. */
export function RequestNote({ className }: { className?: string | undefined }) {
  return (
    <Text as="p" className={className}>
      They can’t see that you’ve read this, that you’re typing, or your photo — nothing goes back until you
      accept. Replying accepts.
    </Text>
  );
}

import { memo } from "react";
import type { Requests } from "#features/people/contacts/requests.ts";
import type { Conversation } from "#records/conversation.ts";
import { attempt } from "#ui/attempt.ts";
import { GradientText } from "#ui/elements/buttons/gradient.tsx";
import { GlassCard } from "#ui/elements/cards.tsx";
import { Icon, type IconName } from "#ui/elements/icons/icon.tsx";
import { RowsInSight } from "#ui/lists/rows-in-sight.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import styles from "./requests-section.module.css";
import { ChatRow } from "./row/chat-row.tsx";
import { idOf } from "./sections.tsx";

const title = "MESSAGE REQUESTS";

const answers = [
  { label: "Accept", icon: "check", gives: "acceptRequest" },
  { label: "Delete", icon: "deleteOutline", gives: "deleteRequest" },
  { label: "Block", icon: "block", gives: "blockRequest" },
] as const satisfies { label: string; icon: IconName; gives: keyof Requests }[];

/** Strangers who wrote first, each with what the user can answer. */
export const RequestsSection = memo(function RequestsSection({ chats }: { chats: readonly Conversation[] }) {
  return (
    <section>
      <div className={styles.heading}>
        <GradientText as="h2">{title}</GradientText>
        <span>{chats.length}</span>
      </div>
      <GlassCard raised radius={12} inset="4px 0">
        <RowsInSight name={title} items={chats} keyOf={idOf} dividerIndent={75}>
          {(chat, tabIndex) => (
            <>
              <ChatRow chat={chat} section="requests" tabIndex={tabIndex} />
              <RequestActions chat={chat} tabIndex={tabIndex} />
            </>
          )}
        </RowsInSight>
      </GlassCard>
      <Text as="p" className={styles.note}>
        They can’t see that you’ve read this, that you’re typing, or your photo — nothing goes back until you
        accept. Replying accepts.
      </Text>
    </section>
  );
});

function RequestActions({ chat, tabIndex }: { chat: Conversation; tabIndex: number }) {
  const here = usePlace();
  return (
    <div className={styles.actions}>
      {answers.map(({ label, icon, gives }) => (
        <button
          key={label}
          type="button"
          className={styles.action}
          tabIndex={tabIndex}
          // The second half of a double click would answer the request that has moved up.
          onClick={({ detail }) => detail < 2 && attempt(here, () => here.app.requests[gives](chat))}
        >
          <Icon name={icon} size={15} />
          <Text>{label}</Text>
        </button>
      ))}
    </div>
  );
}

/*
 * Renders the message requests as a section: a heading with their count, a card with the rows, and
 * a note below. Each item pairs the usual chat row with the buttons that answer the request, and
 * RowsInSight decides which items are drawn.
 */
import { memo } from "react";
import { RequestAnswers, RequestNote } from "#features/people/contacts/request-answers.tsx";
import type { Conversation } from "#records/conversation.ts";
import { GradientText } from "#ui/elements/buttons/gradient.tsx";
import { GlassCard } from "#ui/elements/cards.tsx";
import { RowsInSight } from "#ui/lists/rows-in-sight.tsx";
import styles from "./requests-section.module.css";
import { ChatRow } from "./row/chat-row.tsx";
import { idOf } from "./sections.tsx";

/**
 * Serves both as the visible heading and as the name of the list.
 */
const title = "MESSAGE REQUESTS";

/** Strangers who wrote first, each with what the user can answer. */
export const RequestsSection = memo(function RequestsSection({ chats }: { chats: readonly Conversation[] }) {
  // The row and its answers get the same `tabIndex`, so the buttons of one request enter or leave
  // the tab order together. The "requests" section makes a pull to the right offer archiving, as
  // for an ordinary chat.
  return (
    <section className={styles.section}>
      <div className={styles.heading}>
        <GradientText as="h2">{title}</GradientText>
        <span>{chats.length}</span>
      </div>
      <GlassCard raised radius={12} inset="4px 0">
        <RowsInSight name={title} items={chats} keyOf={idOf} dividerIndent={75}>
          {(chat, tabIndex) => (
            <>
              <ChatRow chat={chat} section="requests" tabIndex={tabIndex} />
              <div className={styles.answers}>
                <RequestAnswers chat={chat} tabIndex={tabIndex} />
              </div>
            </>
          )}
        </RowsInSight>
      </GlassCard>
      <RequestNote className={styles.note} />
    </section>
  );
});

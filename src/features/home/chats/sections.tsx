/*
 * Draws the chat list as titled sections: a heading with an icon, a title and a count, and below
 * it a panel of rows. Both sections hand their entries to RowsInSight, which calls back with an
 * entry and a tabIndex for the row, and both take their row keys from idOf. The section components
 * are wrapped in memo, so a parent that renders again with the same props does not redraw them.
 */
import { memo, type ReactNode } from "react";
import type { Conversation } from "#records/conversation.ts";
import { Icon, type IconName } from "#ui/elements/icons/icon.tsx";
import type { Words } from "#ui/language/lang.ts";
import { useLang } from "#ui/language/lang-scope.tsx";
import { RowsInSight } from "#ui/lists/rows-in-sight.tsx";
import { ListPanel } from "#ui/settings/panels.tsx";
import { Text, worded } from "#ui/text/text.tsx";
import type { Match, Section } from "./chat-list.ts";
import { ChatRow, ContentHitRow } from "./row/chat-row.tsx";
import styles from "./sections.module.css";

interface HandlesSectionProps {
  section: Section;
  icon: IconName;
  title: Words;
  /**
   * Compared by reference in memo: a list changed in place does not count as a new prop. When it
   * is empty the heading stays, with a count of 0, and the panel is left out.
   */
  chats: readonly Conversation[];
  /**
   * Missing counts as 0, and the badge needs more than 0. Five chats with unread 2 give a heading
   * with 5, then the badge with 2.
   */
  unread?: number;
  showCircleTag?: boolean;
}

/** Chats under a heading that counts them. */
export const HandlesSection = memo(function HandlesSection({
  section,
  icon,
  title,
  chats,
  unread = 0,
  showCircleTag = true,
}: HandlesSectionProps) {
  const lang = useLang();
  return (
    <section className={styles.section} data-section={section}>
      <SectionHeading icon={icon} title={title} count={chats.length}>
        {unread > 0 && (
          <span className={styles.unread}>
            <Icon name="markChatUnread" size={16} label={lang.tx("Unread")} />
            {unread}
          </span>
        )}
      </SectionHeading>
      {chats.length > 0 && (
        <Panel>
          <RowsInSight name={title} items={chats} keyOf={idOf}>
            {(chat, tabIndex) => (
              <ChatRow chat={chat} section={section} tabIndex={tabIndex} showCircleTag={showCircleTag} />
            )}
          </RowsInSight>
        </Panel>
      )}
    </section>
  );
});

export function SectionHeading({
  icon,
  title,
  count,
  children,
}: {
  icon: IconName;
  title: Words;
  count: number;
  children: ReactNode;
}) {
  return (
    <div className={styles.heading}>
      <Icon name={icon} size={18} />
      <Text {...worded(title)} as="h2" maxLines={1} />
      <span className={styles.count}>{count}</span>
      {children}
    </div>
  );
}

/**
 * Keys each row by the contact of its chat, so the list may hold one match per chat at most: two
 * would share a key. Nothing here tests for an empty list, so the heading and the panel are drawn
 * even then.
 */
export const MatchesSection = memo(function MatchesSection({ matches }: { matches: readonly Match[] }) {
  const title = "MATCHES IN MESSAGES";
  return (
    <section className={styles.section}>
      <div className={styles.matches}>
        <Icon name="search" size={15} />
        <Text as="h2">{title}</Text>
      </div>
      <Panel>
        <RowsInSight name={title} items={matches} keyOf={({ chat }) => idOf(chat)} dividerIndent={75}>
          {(match, tabIndex) => <ContentHitRow {...match} tabIndex={tabIndex} />}
        </RowsInSight>
      </Panel>
    </section>
  );
});

/**
 * The key follows the contact and not the position, so a row keeps its identity when the list is
 * sorted anew.
 */
export function idOf({ contact }: Conversation): string {
  return contact.id;
}

function Panel({ children }: { children: ReactNode }) {
  return (
    <ListPanel>
      <div className={styles.rows}>{children}</div>
    </ListPanel>
  );
}

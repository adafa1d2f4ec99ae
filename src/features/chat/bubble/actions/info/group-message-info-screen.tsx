/*
 * Shows when a message left and sorts the other members of the group by how far it has come with
 * them. The sorting is done anew at each drawing from the message's delivered and read sets, and
 * the filter row picks which of the three lists stands below it. The only state kept here is the
 * user's pick. The screen closes itself once the message is gone.
 */
import { useEffect, useState } from "react";
import type { PageProps } from "#core/pages.ts";
import { preview, previewIsLabel } from "#features/messaging/kinds/message-kinds.ts";
import { isGone } from "#records/conversation.ts";
import { shownName } from "#records/shown-name.ts";
import { VelmuraAppBar } from "#ui/app-bar.tsx";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { Avatar } from "#ui/avatars/avatar.tsx";
import { CardNote, SurfaceCard } from "#ui/elements/cards.tsx";
import { StackedFilterRow } from "#ui/elements/choosers/filter-row.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { PageScaffold } from "#ui/page-scaffold.tsx";
import { Text } from "#ui/text/text.tsx";
import type { Target } from "../../bubble-props.ts";
import { MessageStatusIcon } from "../../message-status-icon.tsx";
import styles from "./group-message-info-screen.module.css";
import { endsOf, infoTime } from "./info-times.ts";
import {
  firstReceiptBucket,
  type ReceiptBucket,
  receiptBucketNames,
  receiptBuckets,
} from "./receipt-roster.ts";

/**
 * What each bucket shows. The names differ on purpose of use: the bucket "seen" takes the icon of
 * the status "read", and "pending" that of "sent". The text in nobody stands in for the list when
 * the bucket is empty.
 */
const looks = {
  pending: { label: "Sent", status: "sent", nobody: "On every member's device already." },
  delivered: { label: "Delivered", status: "delivered", nobody: "Nobody here right now." },
  seen: { label: "Seen", status: "read", nobody: "Nobody has seen it yet." },
} as const;

/** Who in a group has got a message of the user's, and who has seen it. */
export function GroupMessageInfoScreen({
  conversation,
  message,
  close,
}: Pick<Target, "conversation" | "message"> & PageProps) {
  const lang = useLang();
  const { connection, relayAccountId } = useAppState();
  // The result isn't used. The call is there to draw the screen again when the revision of either
  // record changes, for instance after a new receipt.
  useApp(() => [conversation.rev, message.rev]);
  const gone = isGone(conversation, message);
  // Closing changes state outside this component, so it waits for an effect instead of happening
  // while drawing.
  useEffect(() => {
    if (gone) close();
  }, [gone, close]);
  // Undefined until the user picks. Until then the list follows the receipts: it opens on
  // "delivered" and moves to "seen" when the first member reads the message. After a pick it stays
  // there, even if that bucket empties.
  const [chosen, choose] = useState<ReceiptBucket>();
  const { members = [], name = "" } = conversation.group ?? {};
  // The user's own account counts neither in the lists nor in the line below the message: of three
  // members including the user, two remain, and it reads "2 members besides you".
  const others = members.filter((member) => member !== relayAccountId);
  const roster = receiptBuckets(others, message.deliveredBy, message.readBy);
  const shown = chosen ?? firstReceiptBucket(roster);
  const besides = lang.plural(others.length, "1 member besides you", `${others.length} members besides you`);
  return (
    <PageScaffold column="lists" appBar={<VelmuraAppBar title="Message info" />}>
      <div className={styles.page}>
        <SurfaceCard inset={16} testId="info-message">
          <Text as="p" verbatim={!previewIsLabel(message)} maxLines={4} className={styles.preview}>
            {preview(message)}
          </Text>
          {endsOf(message, connection).map(([label, time]) => (
            <p key={label} className={styles.sent}>
              <Text>{label}</Text>
              <Text verbatim data-testid={`info-${label.toLowerCase()}-at`}>
                {infoTime(time, lang)}
              </Text>
            </p>
          ))}
          <Text as="p" verbatim className={styles.group}>{`${shownName(name)} · ${besides}`}</Text>
        </SurfaceCard>
        <div data-testid="info-status-row">
          <StackedFilterRow
            items={receiptBucketNames.map((bucket) => ({
              label: looks[bucket].label,
              icon: (
                <span aria-hidden="true">
                  <MessageStatusIcon status={looks[bucket].status} size={24} />
                </span>
              ),
              count: roster[bucket].length,
            }))}
            selected={receiptBucketNames.indexOf(shown)}
            onSelect={(index) => choose(receiptBucketNames[index])}
            showLabels
            ring
            keyPrefix="info-status"
          />
        </div>
        {roster[shown].length === 0 ? (
          <CardNote text={looks[shown].nobody} />
        ) : (
          <SurfaceCard inset="6px 16px" testId={`info-list-${shown}`}>
            {roster[shown].map((member) => (
              <Member key={member} account={member} />
            ))}
          </SurfaceCard>
        )}
      </div>
    </PageScaffold>
  );
}

/**
 * Each row reads its label through useApp itself, so a changed name reaches the row without the
 * screen passing it down.
 */
function Member({ account }: { account: string }) {
  const label = useApp(({ contacts }) => contacts.groupSenderLabel(account));
  return (
    <div className={styles.member}>
      <Avatar of={account} size={38} />
      <Text verbatim maxLines={1}>
        {label}
      </Text>
    </div>
  );
}

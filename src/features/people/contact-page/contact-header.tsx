import { subtitleOf } from "#features/chat/header/subtitle.ts";
import { type Conversation, isFocus, isGroup } from "#records/conversation.ts";
import { useApp } from "#ui/app-scope.tsx";
import { HandleName } from "#ui/avatars/handle-name.tsx";
import { InitialsAvatar } from "#ui/avatars/initials-avatar.tsx";
import { AccountIdCard } from "#ui/elements/account-id-card.tsx";
import { Text, worded } from "#ui/text/text.tsx";
import { CircleTag } from "../circles/circle-tag.tsx";
import { displayHandle } from "../handles/display-handle.ts";
import styles from "./contact-header.module.css";

/** The top of a contact's page: their picture, their name and what is known of them. */
export function ContactHeader({ conversation }: { conversation: Conversation }) {
  const { contact } = conversation;
  const { name, veze, circle, ...badges } = useApp((app) => ({
    name: app.contacts.contactDisplay(conversation.contact),
    veze: app.handles.statusOf(contact.accountId),
    circle: app.circles.circleForContact(contact.id)?.name,
    official: app.contacts.isOfficial(contact.accountId),
    verified: app.peerKeys.isVerified(contact.accountId),
    starred: app.chatSettings.isStarred(contact.id),
  }));
  const standing = useApp((app) => subtitleOf(app, conversation));
  return (
    <div className={styles.header}>
      <InitialsAvatar
        size={104}
        official={badges.official}
        group={isGroup(contact)}
        focus={isFocus(contact)}
      />
      <div className={styles.nameLine}>
        <HandleName {...badges} size={19} gap={6}>
          <Text as="h1" verbatim maxLines={1} className={styles.name} data-official={badges.official}>
            {name}
          </Text>
        </HandleName>
      </div>
      {!isGroup(contact) && <Address accountId={contact.accountId} handle={contact.handle} />}
      {circle !== undefined && <CircleTag name={circle} size={12} />}
      {standing && <Text {...worded(standing)} className={styles.small} />}
      {veze && (
        <p className={styles.veze}>
          <Text as="strong">{"Veze: "}</Text>
          <Text verbatim>{veze}</Text>
        </p>
      )}
    </div>
  );
}

function Address({ accountId, handle }: { accountId: string | undefined; handle: string }) {
  if (accountId)
    return (
      <AccountIdCard value={accountId} caption="Account ID · tap to copy" copiedText="Account ID copied" />
    );
  return (
    <Text verbatim selectable className={styles.handle}>
      {displayHandle(handle)}
    </Text>
  );
}

/*
 * Draws the top of a contact's page from three readings of the app: stored facts, whether the
 * contact is online, and the subtitle. The last two go through useAppWithPresence with the
 * contact's account id. Each optional line appears only if its value is there, so a group or a
 * little-known contact gets a shorter header. The picture reports a tap to the page and opens
 * nothing itself.
 */
import { type Contact, type Conversation, isFocus, isGroup } from "#records/conversation.ts";
import { useApp } from "#ui/app-scope.tsx";
import { Avatar } from "#ui/avatars/avatar.tsx";
import { HandleName } from "#ui/avatars/handle-name.tsx";
import { useAppWithPresence } from "#ui/avatars/use-presence.ts";
import { AccountIdCard } from "#ui/elements/codes/account-id-card.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { TipButton } from "#ui/over/notices/tip-button.tsx";
import { Text, worded } from "#ui/text/text.tsx";
import { CircleTag } from "../circles/circle-tag.tsx";
import { displayHandle } from "../handles/display-handle.ts";
import { subtitleOf } from "../presence/subtitle.ts";
import styles from "./contact-header.module.css";

/** The top of a contact's page: their picture, their name and what is known of them. */
export function ContactHeader({
  conversation,
  onPicture,
}: {
  conversation: Conversation;
  onPicture: () => void;
}) {
  const { contact } = conversation;
  // What is not named here ends up in badges and is spread into HandleName. A field added to the
  // selector has to be named as well, unless it is meant as a badge.
  const { name, veze, circle, met, ...badges } = useApp((app) => ({
    name: app.contacts.contactDisplay(conversation.contact),
    veze: app.handles.statusOf(contact.accountId),
    circle: app.circles.circleForContact(contact.id)?.name,
    met: isGroup(contact) ? undefined : app.zidure.met.echoesNameOf(contact.accountId),
    official: app.contacts.isOfficial(contact.accountId),
    verified: app.peerKeys.isVerified(contact.accountId),
    starred: app.chatSettings.isStarred(contact.id),
  }));
  const lang = useLang();
  // There are three outcomes. A known presence decides between true and false. Without one,
  // contact.online counts only if it is true; a false there becomes undefined, and neither
  // "Online" nor "Offline" is shown.
  const online = useAppWithPresence(
    contact.accountId,
    ({ presence }) => presence.presenceFor(contact.accountId)?.online ?? (contact.online || undefined),
  );
  // Who is typing is no part of a profile.
  const standing = useAppWithPresence(contact.accountId, (app) =>
    subtitleOf(app, { ...conversation, typers: new Set() }, lang),
  );
  // A standing that is exactly "Online" is left out below, because the line next to the name is
  // the one that carries this word. Any other standing, such as a last seen, is shown.
  return (
    <div className={styles.header}>
      <TipButton className={styles.picture} label="Profile photo" onClick={onPicture}>
        <Avatar of={conversation} size={104} showsOnline />
      </TipButton>
      <div className={styles.nameLine}>
        <HandleName {...badges} size={19} gap={6}>
          <Text as="h1" verbatim maxLines={1} className={styles.name} data-official={badges.official}>
            {name}
          </Text>
        </HandleName>
        {online !== undefined && (
          <Text className={styles.small} data-online={online}>
            {online ? "Online" : "Offline"}
          </Text>
        )}
      </div>
      {!isGroup(contact) && <Address contact={contact} />}
      {circle !== undefined && <CircleTag name={circle} size={12} />}
      {met && (
        <Text slots={[met]} className={styles.small} data-testid="contact-met-in-echoes">
          {"Met in Zidure as {0}"}
        </Text>
      )}
      {standing && standing !== "Online" && <Text {...worded(standing)} className={styles.small} />}
      {veze && (
        <p className={styles.veze}>
          <Text as="strong">{"Veze: "}</Text>
          <Text verbatim>{veze}</Text>
        </p>
      )}
    </div>
  );
}

/**
 * Used only for chats that are not groups. A contact with an account id gets a card to copy it
 * from; without one, the handle is shown as selectable text.
 */
function Address({ contact }: { contact: Contact }) {
  const { accountId, handle } = contact;
  if (accountId)
    return (
      <AccountIdCard value={accountId} caption="Account ID · tap to copy" copiedText="Account ID copied" />
    );
  // A notebook has a text of our own there.
  return (
    <Text verbatim={!isFocus(contact)} selectable className={styles.handle}>
      {displayHandle(handle)}
    </Text>
  );
}

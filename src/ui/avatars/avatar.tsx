import { useContext } from "react";
import { type Conversation, isFocus, isGroup } from "#records/conversation.ts";
import { useApp } from "../app-scope.tsx";
import { InitialsAvatar } from "./initials-avatar.tsx";
import { MoodView } from "./mood-view.ts";
import { useAppWithPresence } from "./use-presence.ts";

interface AvatarProps {
  /** A chat, or the account of a person. */
  of: Conversation | string | undefined;
  size: number;
  /** Adds the dot while the person of a chat is online. */
  showsOnline?: boolean;
}

/** The picture of whom it is given, or the sign that stands for them. It follows their changes by itself. */
export function Avatar({ of, size, showsOnline = false }: AvatarProps) {
  const contact = typeof of === "object" ? of.contact : undefined;
  const account = typeof of === "object" ? of.contact.accountId : of;
  const look = useAppWithPresence(showsOnline ? account : undefined, ({ avatars, contacts, presence }) => ({
    online: showsOnline && contact !== undefined && presence.isOnline(contact),
    avatarPath: avatars.pathOf(of),
    official: contacts.isOfficial(account),
    group: contact !== undefined && isGroup(contact),
    focus: contact !== undefined && isFocus(contact),
  }));
  const Mood = useContext(MoodView);
  const isPerson = account !== undefined && !look.group && !look.official && !look.focus;
  return (
    <InitialsAvatar size={size} {...look} mood={Mood && isPerson && <Mood account={account} size={size} />} />
  );
}

/** The user's own picture. */
export function MyAvatar({ size }: { size: number }) {
  return <InitialsAvatar size={size} avatarPath={useApp(({ avatars }) => avatars.myAvatarPath)} />;
}

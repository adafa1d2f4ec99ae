import type { Conversation } from "#records/conversation.ts";
import type { Message } from "#records/message.ts";
import {
  profilePhotoOwner,
  profilePhotoQuote,
  profilePhotoText,
  profilePhotoWire,
} from "#records/profile-photo-wire.ts";
import { lazyView } from "#ui/lazy-view.tsx";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import type { AvatarAnswer, ProfilePicViewerProps } from "./profile-pic-viewer.tsx";

const ProfilePicViewer = lazyView(() => import("./profile-pic-viewer.tsx"), "ProfilePicViewer");

type OnReply = (quote: Message) => void;

/** Shows the picture of whom a chat is with, and sends what the user answers to it. Done when that is handed over. */
export async function openHandleAvatar(
  here: Place,
  conversation: Conversation,
  onReply: OnReply,
): Promise<void> {
  const { avatars, clock, contacts, conversations, gate, outgoing } = here.app;
  const { accountId } = conversation.contact;
  const avatarPath = await ifThere(here, avatars.pathOf(conversation));
  // Blocked people and unanswered strangers can't be written to, and don't learn that the user has looked.
  const canAnswer = Boolean(avatarPath && accountId && gate.admits(accountId));
  if (canAnswer) avatars.notifyAvatarViewed(conversation);
  const viewerTitle = contacts.contactDisplay(conversation.contact);
  const answer = await showViewer(here, { avatarPath, viewerTitle, conversation, canAnswer });
  if (!answer || !conversations.has(conversation)) return;
  if (answer === "reply") return here.gone ? undefined : onReply(profilePhotoQuote(accountId, clock.now()));
  const quote = { replyToText: profilePhotoText, replyToWire: profilePhotoWire(accountId) };
  const isSent = await outgoing.sendMessage(conversation, answer.emoji, quote);
  if (isSent && !here.gone) showVelmuraSnack(here, ["Sent {0}", answer.emoji], { kind: "success" });
}

/** For a tap on the quote of a profile photo, which may be the user's own. */
export async function openQuotedPhoto(
  here: Place,
  conversation: Conversation,
  target: string | undefined,
  onReply: OnReply,
): Promise<void> {
  const { avatars, handles, relayAccountId } = here.app;
  const owner = profilePhotoOwner(target);
  if (!owner || owner !== relayAccountId) return openHandleAvatar(here, conversation, onReply);
  const avatarPath = await ifThere(here, avatars.myAvatarPath);
  await showViewer(here, { avatarPath, viewerTitle: ownTitle(handles.myHandle) });
}

export async function openMyAvatar(here: Place): Promise<void> {
  const { avatars, handles } = here.app;
  const avatarPath = await ifThere(here, avatars.myAvatarPath);
  if (avatarPath) await showViewer(here, { avatarPath, viewerTitle: ownTitle(handles.myHandle) });
  else showVelmuraSnack(here, "Could not open your photo", { kind: "error" });
}

function ownTitle(handle: string | undefined): string | undefined {
  return handle && `:${handle}`;
}

async function ifThere({ app }: Place, path: string | undefined): Promise<string | undefined> {
  return (await app.storage.hasSealed(path)) ? path : undefined;
}

async function showViewer(here: Place, props: ProfilePicViewerProps): Promise<AvatarAnswer | undefined> {
  const { app, layer } = here;
  // A double click asks twice before the first has covered what was clicked.
  if (here.gone || app.pages.isOpen(ProfilePicViewer)) return undefined;
  return app.pages.open<ProfilePicViewerProps, AvatarAnswer>(ProfilePicViewer, props, { layer }).answer;
}

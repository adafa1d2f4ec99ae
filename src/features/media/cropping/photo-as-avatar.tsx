/*
 * Decides which photos can serve as an avatar, and gives the menu items for what a photo can
 * become, each carrying the function that does it. All three functions get the bytes from
 * `photoOf` and stop when it gives nothing. The two for avatars then let the user crop, while the
 * flash is scaled and posted without a cropper.
 */
import type { AppState } from "#core/hall.ts";
import type { PageProps } from "#core/pages.ts";
import { cropGroupAvatar } from "#features/groups/screens/show-group-cropper.ts";
import { logError } from "#platform/log-error.ts";
import type { Conversation } from "#records/conversation.ts";
import { canForward, type Message, mayTakeOut } from "#records/message.ts";
import { useAppState } from "#ui/app-scope.tsx";
import { InitialsAvatar } from "#ui/avatars/initials-avatar.tsx";
import { scaledOrWhyNot } from "#ui/choose-picture.ts";
import { tellOutcome } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import type { MenuItem } from "#ui/over/popups/popup-menu.tsx";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import { Text } from "#ui/text/text.tsx";
import { showAvatarCropper } from "./croppers.ts";
import styles from "./photo-as-avatar.module.css";

/** `shownIn` is the chat for which the viewer was opened. */
type AvatarVerb = MenuItem<
  (here: Place, message: Message, shownIn: Conversation | undefined) => Promise<void>
>;

/** An avatar is shown to others, so its sender must allow both saving and forwarding. */
export function canUseAsAvatar(message: Message): boolean {
  return (
    message.mediaKind === "image" && Boolean(message.mediaPath) && mayTakeOut(message) && canForward(message)
  );
}

/** What a photo can become. */
export function avatarVerbs(app: AppState): AvatarVerb[] {
  const mine: AvatarVerb = {
    label: "My Avatar",
    icon: "accountCircle",
    tone: "brand",
    value: setMediaAsMyAvatar,
  };
  const group: AvatarVerb = {
    label: "Group Avatar",
    icon: "groups",
    tone: "brand",
    value: setMediaAsGroupAvatar,
  };
  const flash: AvatarVerb = { label: "Vazad it", icon: "bolt", tone: "brand", value: flashMediaIt };
  return avatarGroupsFor(app).length > 0 ? [mine, group, flash] : [mine, flash];
}

/**
 * The groups whose picture the user can change: they are an admin, and the group hasn't ended.
 * Without a relay account id there are none, and the menu then leaves out "Group Avatar".
 */
function avatarGroupsFor({ conversations, relayAccountId: me }: AppState): Conversation[] {
  return conversations.chatConversations.filter(
    ({ group }) => me && group?.admins.includes(me) && !group.ended,
  );
}

async function setMediaAsMyAvatar(here: Place, message: Message): Promise<void> {
  const photo = await photoOf(here, message);
  const square = photo && (await showAvatarCropper(here, photo));
  // There is no square when the user left the cropper. The place is looked at again because it may
  // have gone while they were cropping, and then nothing is saved.
  if (!square || here.gone) return;
  try {
    await here.app.avatars.setMyAvatar(square);
    tellOutcome(here, undefined, "Profile picture updated");
  } catch (error) {
    logError(here.app.log, "avatar_set_fail", error);
    tellOutcome(here, "Could not set that photo");
  }
}

async function setMediaAsGroupAvatar(
  here: Place,
  message: Message,
  shownIn: Conversation | undefined,
): Promise<void> {
  // Read anew, since a group may have ended, or the user's role in it, after the menu was made.
  const groups = avatarGroupsFor(here.app);
  if (groups.length === 0) return;
  // The chat behind the viewer is taken without asking if it is one of these groups. Otherwise the
  // sheet asks, and closing it without a choice leaves no target, so the photo isn't even read.
  const target =
    groups.find((one) => one === shownIn) ??
    (await showVelmuraSheet(here, AdminGroupsSheet, { groups }, { title: "Group Avatar" }));
  const photo = target && (await photoOf(here, message));
  if (photo) await cropGroupAvatar(here, target, photo);
}

/** Posts the photo for a day, encoded anew like any other: its sender hasn't chosen what everybody may learn from its file. */
async function flashMediaIt(here: Place, message: Message): Promise<void> {
  const photo = await photoOf(here, message);
  if (!photo) return;
  const { flashes, media, program } = here.app;
  const how = { ...media.limits.photoPickerLimits, type: "image/jpeg" } as const;
  const ready = await scaledOrWhyNot(program.platform, photo, how);
  // A string from the scaling says why the photo won't do and is told instead of posting.
  // Otherwise what the posting gives decides between a failure and "Flashed".
  tellOutcome(
    here,
    typeof ready === "string" ? ready : await flashes.posting.postImageStory(ready),
    "Flashed",
  );
}

/**
 * Gives nothing both when the photo can't be read, which the user is told, and when the place has
 * gone during the reading, so callers need only one check.
 */
async function photoOf(here: Place, message: Message): Promise<Uint8Array | undefined> {
  const bytes = await here.app.media.files.mediaBytes(message);
  if (!bytes) tellOutcome(here, "Could not open this photo.");
  return here.gone ? undefined : bytes;
}

function AdminGroupsSheet({ groups, close }: { groups: Conversation[] } & PageProps<Conversation>) {
  const { contacts } = useAppState();
  return (
    <div className={styles.sheet}>
      <Text as="p" className={styles.hint}>
        Groups where you are an admin
      </Text>
      {groups.map((chat) => (
        <button key={chat.contact.id} type="button" className={styles.row} onClick={() => close(chat)}>
          <InitialsAvatar size={40} group avatarPath={chat.group?.avatarPath} />
          <Text verbatim maxLines={1}>
            {contacts.contactDisplay(chat.contact)}
          </Text>
        </button>
      ))}
    </div>
  );
}

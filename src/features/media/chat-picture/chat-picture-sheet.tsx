/*
 * Offers a choice for a chat's background and carries it out. The sheet only closes with a wish
 * and changes nothing itself; the wish then leads to the photo picker or to a confirmation, and
 * both end in setChatPicture. A refusal comes back as text and is shown as a snack.
 */
import type { PageProps } from "#core/pages.ts";
import type { Conversation } from "#records/conversation.ts";
import { velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import type { Place } from "#ui/over/place.ts";
import { SheetLine } from "#ui/over/sheets/sheet-line.tsx";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import { Text } from "#ui/text/text.tsx";
import { pickOnePhoto } from "../cropping/pick-one-photo.ts";
import styles from "./chat-picture-sheet.module.css";

type Wish = "pick" | "remove";

/** Lets the user set the picture behind a chat for both sides, or take it away. */
export async function showChatPictureSheet(here: Place, conversation: Conversation): Promise<void> {
  // Read once, on opening. If the peer removes the picture meanwhile, a later "remove" finds none
  // and setChatPicture returns without doing anything.
  const isSet = here.app.media.chatPictures.chatPictureOf(conversation) !== undefined;
  const wish = await showVelmuraSheet<{ isSet: boolean }, Wish>(
    here,
    ChatPictureSheet,
    { isSet },
    { title: "Chat background", menu: true },
  );
  if (!wish || here.gone) return;
  // Undefined stands for success and for backing out alike, so neither shows a message.
  const refusal = await (wish === "pick" ? pick : remove)(here, conversation);
  // The user is told also when they have left the chat, since they believe that it was set.
  if (refusal && !here.app.ended.aborted) here.app.snacks.showVelmuraSnack(refusal, { kind: "error" });
}

async function pick(here: Place, conversation: Conversation): Promise<string | undefined> {
  const photo = await pickOnePhoto(here, { title: "Chat background", longest: 2400 });
  // Leaving the chat while choosing drops the photo. Once setChatPicture has begun, leaving
  // doesn't stop it. It scales the photo down further, to 1600.
  return photo && !here.gone ? here.app.media.chatPictures.setChatPicture(conversation, photo) : undefined;
}

async function remove(here: Place, conversation: Conversation): Promise<string | undefined> {
  const isSure = await velmuraConfirm(here, {
    icon: "hideImage",
    title: "Remove the background?",
    body: "The picture goes from this chat for both of you.",
    confirmLabel: "Remove",
    danger: true,
  });
  // Passing undefined for the bytes is what asks for the removal.
  return isSure ? here.app.media.chatPictures.setChatPicture(conversation, undefined) : undefined;
}

function ChatPictureSheet({ isSet, close }: { isSet: boolean } & PageProps<Wish>) {
  return (
    <div className={styles.sheet}>
      <Text as="p" className={styles.note}>
        A picture of your own behind this chat, for both of you. Either of you can change it; the latest one
        stays.
      </Text>
      <SheetLine
        icon="photoLibrary"
        label={isSet ? "Change the picture" : "Choose a picture"}
        testId="chat-bg-pick"
        onTap={() => close("pick")}
      />
      {isSet && (
        <SheetLine
          icon="hideImage"
          label="Remove for both of you"
          danger
          testId="chat-bg-remove"
          onTap={() => close("remove")}
        />
      )}
    </div>
  );
}

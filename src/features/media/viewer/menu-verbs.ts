/*
 * Builds the entries of a viewer's menu for one message, each carrying the function to run when it
 * is picked. Nothing runs here: the caller shows the list, waits for a choice and calls it with a
 * place and the message. What is offered depends on the message's permissions and, for deleting,
 * on whether the caller passed `onDelete`.
 */
import { showForwardPicker } from "#features/sharing/forwarding/show-forward-picker.ts";
import type { Conversation } from "#records/conversation.ts";
import { canForward, type Message, mayTakeOut } from "#records/message.ts";
import type { Place } from "#ui/over/place.ts";
import type { MenuItem } from "#ui/over/popups/popup-menu.tsx";
import {
  copyMediaToClipboard,
  downloadSealedMedia,
  fitsClipboard,
  saveSealedMediaToGallery,
  shareMediaMessage,
} from "../saving/media-actions.ts";
import { isPhotoOrVideo } from "../saving/outside-names.ts";

/** Asks and deletes, from where the viewer stands. True when it has deleted. */
export type DeleteMedia = (here: Place, message: Message) => Promise<boolean>;

export interface Deleting {
  /** Without it, "Delete" isn't offered. */
  onDelete?: DeleteMedia | undefined;
  onDeleted?: (() => void) | undefined;
}

export type MediaVerb = MenuItem<(here: Place, message: Message) => Promise<void>>;

/** What a viewer's menu offers for this item, from top to bottom. */
export function mediaMenuVerbs(
  message: Message,
  conversation: Conversation | undefined,
  { onDelete, onDeleted }: Deleting,
): MediaVerb[] {
  // The empty list also removes the header's menu button, which shows only when there is at least
  // one entry.
  if (message.viewOnce) return [];
  const leaves = mayTakeOut(message);
  // A condition that fails leaves `false` or `undefined` in its slot, so the order of the others
  // never shifts.
  const verbs: (MediaVerb | false | undefined)[] = [
    canForward(message) &&
      !message.deleted && {
        label: "Forward",
        icon: "forward",
        tone: "brand",
        value: (here) => showForwardPicker(here, conversation, message),
      },
    leaves && { label: "Share", icon: "share", tone: "brand", value: shareMediaMessage },
    leaves && {
      label: "Save",
      tone: "brand",
      ...(isPhotoOrVideo(message)
        ? { icon: "addPhotoAlternate", value: saveSealedMediaToGallery }
        : { icon: "download", value: downloadSealedMedia }),
    },
    leaves &&
      fitsClipboard(message) && {
        label: "Copy",
        icon: "contentCopy",
        tone: "brand",
        value: copyMediaToClipboard,
      },
    onDelete && {
      label: "Delete",
      icon: "deleteOutline",
      tone: "danger",
      // `onDeleted` runs only after `onDelete` has answered true; a false answer skips it.
      async value(here, message) {
        if (await onDelete(here, message)) onDeleted?.();
      },
    },
  ];
  // An empty array stands in for a refused entry, and `flatMap` flattens it away.
  return verbs.flatMap((verb) => verb || []);
}

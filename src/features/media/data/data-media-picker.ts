import type { AppState } from "#core/hall.ts";
import { pieceOverhead } from "#crypto/media/media.ts";
import { decodeMediaKey } from "#crypto/media/media-key.ts";
import type { DataItem } from "#records/cards/data-item.ts";
import type { Conversation } from "#records/conversation.ts";
import { canForward, type MediaKind } from "#records/message.ts";
import { lazyView } from "#ui/lazy-view.tsx";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import type { StoredFile } from "../composing/handovers.ts";
import type { DataPick } from "./data-index.ts";
import type { PickSource, PickSourceProps } from "./pick-source-sheet.tsx";
import { type DataPickRequest, type DataTab, dataTabs } from "./sections.ts";

const DataPicker = lazyView(() => import("./data-picker.tsx"), "DataPicker");
const PickSourceSheet = lazyView(() => import("./pick-source-sheet.tsx"), "PickSourceSheet");

const usualNames: Partial<Record<MediaKind, string>> = {
  image: "photo.jpg",
  video: "video.mp4",
  voice: "voice.m4a",
};

/** Asks whether something is to come from the user's own files, or from their chats. */
export async function askPickSource(
  here: Place,
  { title, ...sheet }: PickSourceProps & { title: string },
): Promise<PickSource | undefined> {
  const source = await showVelmuraSheet<PickSourceProps, PickSource>(here, PickSourceSheet, sheet, {
    title,
    menu: true,
  });
  return here.gone ? undefined : source;
}

/** Lets the user pick among what their chats have and may be forwarded. Gives it in the order of picking; none when they left. */
export async function pickFromData(
  { app, layer }: Place,
  wanted: readonly [DataTab, ...DataTab[]],
  { initial, mediaOnly, multi = true }: Partial<Omit<DataPickRequest, "tabs">> = {},
): Promise<DataPick[]> {
  const tabs = dataTabs.filter((tab) => wanted.includes(tab));
  const request = {
    tabs,
    initial: tabs.find((tab) => tab === initial) ?? tabs[0] ?? wanted[0],
    mediaOnly,
    multi,
  };
  const items = await app.pages.open<{ request: DataPickRequest }, DataItem[]>(
    DataPicker,
    { request },
    { layer },
  ).answer;
  return (await app.media.data.messagesOf(items ?? [])).filter(({ message }) => canForward(message));
}

/** Why nothing from there may be sent to this chat: that would forward it. */
export function dataRefusal({ orgs }: AppState, chat: Conversation): string | undefined {
  return orgs.orgForwardAllowed(chat) ? undefined : "No forwarding outside the organisation";
}

/** The bytes of one photo of the user's chats. Nothing when they left, or were told that it can't be had. */
export async function pickPhotoFromData(here: Place): Promise<Uint8Array | undefined> {
  const [pick] = await pickFromData(here, ["media"], { mediaOnly: "image", multi: false });
  const bytes = pick && (await dataItemBytes(here.app, pick));
  if (pick && !bytes && !here.gone)
    showVelmuraSnack(here, "That photo could not be fetched. Choose another, or try again later.", {
      kind: "error",
    });
  return bytes;
}

/** The bytes of an item's file. They are shared: don't change them. */
export async function dataItemBytes(
  { media }: AppState,
  { convo, message }: DataPick,
): Promise<Uint8Array | undefined> {
  return (await media.downloads.ensureMediaLocal(convo, message))
    ? media.files.mediaBytes(message)
    : undefined;
}

/** What is needed to send it anew, with its true size. Nothing when it can't be had. */
export async function dataItemFile(app: AppState, pick: DataPick): Promise<StoredFile | undefined> {
  const { convo, message } = pick;
  const sealed = await app.media.downloads.ensureMediaLocal(convo, message);
  const { contentType: type = "", mediaKey: key } = message;
  const file = sealed && (await app.program.platform.files.stat(sealed));
  if (!file || !key) return undefined;
  const size = decodeMediaKey(key)?.size ?? file.size - pieceOverhead;
  return { name: dataItemName(pick), type, size, sealed, key };
}

/** A plain copy, which whoever asked disposes of. Like a picture that was picked, it stays when its message goes. */
export async function dataItemTmpPath(
  { media, storage }: AppState,
  pick: DataPick,
): Promise<string | undefined> {
  const sealed = await media.downloads.ensureMediaLocal(pick.convo, pick.message);
  const { mediaKey } = pick.message;
  return sealed && mediaKey
    ? storage.tmpPlainCopy(sealed, mediaKey, `pick_${dataItemName(pick)}`, { outlivesFile: true })
    : undefined;
}

export function dataItemName({ message }: DataPick): string {
  return message.mediaName || (usualNames[message.mediaKind] ?? "file");
}

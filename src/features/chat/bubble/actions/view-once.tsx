import { useEffect } from "react";
import type { AppState } from "#core/hall.ts";
import { Player } from "#features/media/playing/player.ts";
import { useCloseWhenGone, useMayClose, useRevealTime } from "#features/media/viewer/use-closing.ts";
import { isGone } from "#records/conversation.ts";
import { admitPicture } from "#records/media/picture.ts";
import type { MediaKind, Message } from "#records/message.ts";
import { attempt } from "#ui/attempt.ts";
import { tr } from "#ui/language/tr.ts";
import { showWaiting, velmuraConfirm, velmuraNotice } from "#ui/over/dialogs/dialogs.tsx";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { useInReach } from "#ui/reach.tsx";
import { Text } from "#ui/text/text.tsx";
import { FullScreenMedia, VideoPlayerScreen } from "../media/open-media.ts";
import type { Item } from "../media/tiles.tsx";
import styles from "./view-once.module.css";

const reveals: Partial<Record<MediaKind, (here: Place, item: Item) => Promise<void>>> = {
  none: revealText,
  image: revealPhoto,
  video: revealVideo,
};

/**
 * Shows a view-once message. It is burnt on the disk first, so that closing the program can't bring it back. From then on
 * it is shown even if the user has left the chat, since there is no second chance, but never behind the lock.
 */
export async function revealAndBurn(here: Place, item: Item): Promise<void> {
  const { mediaKind, viewed, viewOnce } = item.message;
  if (!viewOnce || viewed) return;
  const reveal = reveals[mediaKind];
  if (reveal) await attempt(here, () => reveal(here, item));
  else refuse(here);
}

function refuse(here: Place): void {
  showVelmuraSnack(here, "This kind of view-once message can’t be shown. It stays unopened.");
}

async function revealText(here: Place, item: Item): Promise<void> {
  const { text } = item.message;
  await here.app.messages.burnViewOnce(item.conversation, item.message);
  if (!here.app.storeBoot.isOpen) return;
  await velmuraNotice(here, {
    icon: "localFireDepartment",
    title: tr("view_once"),
    body: <Revealed {...item} text={text} />,
    doneLabel: tr("view_once_done"),
  });
}

async function revealPhoto(here: Place, { conversation, message }: Item): Promise<void> {
  const { media, messages, pages, storeBoot } = here.app;
  const isHere = await fetched(here, { conversation, message });
  if (isHere && !(await mayBeSeen(here, { conversation, message }))) return;
  const bytes = isHere && (await media.files.mediaBytes(message));
  if (isTooLate(here, { conversation, message })) return;
  if (!bytes)
    return showVelmuraSnack(here, "Could not load the photo — check your connection and try again.", {
      kind: "error",
    });
  if (!admitPicture(bytes, "message")) return refuse(here);
  const caption = message.text;
  await messages.burnViewOnce(conversation, message);
  if (storeBoot.isOpen)
    pages.open(FullScreenMedia, { conversation, message, bytes, caption }, { layer: here.layer });
}

/**
 * Shows a view-once video, which may be too large for memory. Its sealed file moves to "tmp", which each start empties, and its key stays
 * here.
 */
async function revealVideo(here: Place, { conversation, message }: Item): Promise<void> {
  const { messages, pages, storage, storeBoot } = here.app;
  const isHere = await fetched(here, { conversation, message });
  if (isHere && !(await mayBeSeen(here, { conversation, message }))) return;
  const plays = isHere && (await canPlay(here.app, message));
  if (isTooLate(here, { conversation, message })) return;
  if (!isHere)
    return showVelmuraSnack(here, "Could not load the video — check your connection and try again.", {
      kind: "error",
    });
  if (!plays) return refuse(here);
  const mediaPath = await storage.newScratchFile("once.enc");
  try {
    if (isTooLate(here, { conversation, message })) return;
    const remains = { ...message, blobId: undefined, mediaPath };
    await messages.burnViewOnce(conversation, message, { moveFileTo: mediaPath });
    if (storeBoot.isOpen)
      await pages.open(VideoPlayerScreen, { conversation, message, remains }, { layer: here.layer }).answer;
  } finally {
    await storage.disposeTmp(mediaPath);
    storage.evict(mediaPath);
  }
}

/** The browser may not know how it is encoded. */
async function canPlay(app: AppState, message: Message): Promise<boolean> {
  const { stream } = app.media;
  const address = await stream.mediaPlayable(message);
  const player = new Player(app, { kind: "video", source: { open: async () => address } });
  const detach = player.attach(document.createElement("video"));
  const plays = await player.load();
  detach();
  // The file is about to be moved, which some systems refuse while it is open.
  await stream.releasePlayable(address);
  return plays;
}

async function fetched(here: Place, { conversation, message }: Item): Promise<boolean> {
  const { downloads, files } = here.app.media;
  if (await files.hasFile(message)) return true;
  // On a line that is dead, it takes minutes to fail.
  return (await showWaiting(here, downloads.ensureMediaLocal(conversation, message))) !== undefined;
}

/** What may be explicit is asked about before it is burnt, so that it can stay unopened. */
async function mayBeSeen(here: Place, { conversation, message }: Item): Promise<boolean> {
  const { verdicts } = here.app.safety;
  const veil = () => verdicts.mediaVeil(conversation.contact.accountId, message);
  if (veil() === "pending") await showWaiting(here, verdicts.ensureMediaVerdict(message));
  if (veil() !== "sensitive") return true;
  const sees = await velmuraConfirm(here, {
    icon: "visibilityOff",
    title: "May be sensitive",
    body: "Checked on this device only",
    confirmLabel: "Show",
  });
  if (sees) verdicts.revealMedia(message.id);
  return sees;
}

/** Whether it can't be shown any more: while it was being loaded, the user left, it was unsent or expired, or a second tap opened it. */
function isTooLate(here: Place, { conversation, message }: Item): boolean {
  return here.gone || isGone(conversation, message) || message.viewed;
}

/** Closes its dialog when the message is gone, or the time that the user allows is up. */
function Revealed({ conversation, message, text }: Item & { text: string }) {
  const { leave } = usePlace();
  useCloseWhenGone(conversation, message, () => leave?.());
  useRevealTime(message, () => leave?.());
  const mayClose = useMayClose();
  const inReach = useInReach();
  useEffect(() => {
    // A call that rings above it is to be answered.
    if (mayClose || !inReach) return;
    const ignore = (click: MouseEvent) => click.stopPropagation();
    window.addEventListener("click", ignore, true);
    return () => window.removeEventListener("click", ignore, true);
  }, [inReach, mayClose]);
  return (
    <Text as="p" verbatim dir="auto" className={styles.revealed}>
      {text}
    </Text>
  );
}

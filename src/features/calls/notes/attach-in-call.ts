/*
 * Lets the user choose files on the device or among the media of their chats, and sends them one
 * after another to the chat of a call. Both ways add to one shared Outcome as items go, are
 * refused or fail, and at the end that becomes a single notice on the call's screen. Videos and
 * voice notes are handed to sending as the path of a temporary copy, pictures and other files as
 * bytes in memory. A failing item is noted, and the next one still gets its turn.
 */
import type { AppState } from "#core/hall.ts";
import { itemOf } from "#features/media/composing/file-items.ts";
import type { DataPick } from "#features/media/data/data-index.ts";
import {
  askPickSource,
  dataItemBytes,
  dataItemName,
  dataItemTmpPath,
  dataRefusal,
  pickFromData,
} from "#features/media/data/data-media-picker.ts";
import type { PickSource } from "#features/media/data/pick-source-sheet.tsx";
import type { Attendant } from "#features/safety/send-check.ts";
import type { ChosenFile } from "#platform/platform.ts";
import type { Conversation } from "#records/conversation.ts";
import { audioNoteName } from "#records/media/audio-note.ts";
import type { Message } from "#records/message.ts";
import { showFailure } from "#ui/attempt.ts";
import { thinkTwiceMedia } from "#ui/over/dialogs/think-twice.ts";
import { Place } from "#ui/over/place.ts";
import { callAttachContentType } from "./attach-types.ts";

const tabs = ["media", "voice", "docs"] as const;

/**
 * Changed in place while items are sent, and read once when sending is over.
 */
interface Outcome {
  /** How many of the attached files have got into the chat. */
  sent: number;
  /**
   * Counted apart from the refusals, so that the notice can say one or several.
   */
  tooLarge: number;
  /** Why others didn't go. */
  refusals: Set<string>;
}

/**
 * "Attach" on the screen of a call: sends photos, videos, voice notes and files to its chat. Done once the user has said from where, so
 * that more can be attached while these are on their way.
 */
export async function attachInCallTap(here: Place, chat: Conversation): Promise<void> {
  const { app } = here;
  const source = await askPickSource(here, {
    title: "Attach to this call",
    noun: "Photos, videos and files",
    tabs,
    deviceTitle: `Attach from ${app.program.platform.device.word}`,
    dataTitle: "Attach from Velmura data",
  });
  // Not awaited: the sending runs on by itself. Without a source nothing is started and nothing is
  // said.
  if (source) app.aside("call_attach_fail", attachFrom(here, chat, source));
}

async function attachFrom(here: Place, chat: Conversation, source: PickSource): Promise<void> {
  const { app } = here;
  // Taken before the chooser opens. Comparing it by identity later also tells this call from
  // another that has begun since.
  const { live } = app.calls;
  const outcome: Outcome = { sent: 0, tooLarge: 0, refusals: new Set() };
  const attendant: Attendant = {
    onNotice: (notice) => outcome.refusals.add(notice),
    // Sending can outlast the place it was started from, so a nudge then needs a new one to appear
    // in.
    onNudge: () => thinkTwiceMedia(here.gone ? new Place(app) : here),
  };
  const send = source === "device" ? fromDevice : fromData;
  // The outer guard catches a failure of the choosing itself. Failures of single items are caught
  // further in, by a guard around each.
  await orNote(here, outcome, () => send(here, chat, outcome, attendant));
  if (app.ended.aborted) return;
  const notice = noticeOf(outcome, app, live !== undefined && app.calls.live === live);
  if (notice) app.calls.screen.tell(notice);
}

/** Does this work, and notes a failure, which doesn't keep the next item back. */
async function orNote(here: Place, { refusals }: Outcome, work: () => Promise<unknown>): Promise<void> {
  try {
    await work();
  } catch (error) {
    // Once the app is ending, work that was cut short is expected to fail, and there is nobody
    // left to tell.
    if (here.app.ended.aborted) return;
    showFailure(here, "call_attach", error);
    refusals.add("Could not attach that");
  }
}

const sentTexts = {
  duringCall: {
    one: "Sent to the chat · in this call’s records",
    several: "{0} sent to the chat · in this call’s records",
  },
  later: { one: "Sent to the chat", several: "{0} sent to the chat" },
} as const;

/** What went and what didn't, since a newer notice would take the place of an older. */
function noticeOf(
  { refusals, sent, tooLarge }: Outcome,
  { program }: AppState,
  isDuringCall: boolean,
): string {
  const { lang } = program;
  // Built from the back: refusals first, then what was too large goes in front, then what was
  // sent. Two sent, one too large and one failure after the call give "2 sent to the chat. One
  // file is too large to send. Could not attach that". The set holds equal refusals once, and an
  // empty outcome gives an empty string, for which no notice is shown.
  const lines = [...refusals];
  if (tooLarge > 0)
    lines.unshift(
      tooLarge === 1
        ? lang.tx("One file is too large to send")
        : lang.tx("{0} files are too large to send", tooLarge),
    );
  const { one, several } = isDuringCall ? sentTexts.duringCall : sentTexts.later;
  if (sent > 0) lines.unshift(sent === 1 ? lang.tx(one) : lang.tx(several, sent));
  return lines.join(". ");
}

async function fromDevice(
  here: Place,
  chat: Conversation,
  outcome: Outcome,
  attendant: Attendant,
): Promise<void> {
  const { app } = here;
  const { calls, media, program } = app;
  const { live } = calls;
  const files = await program.platform.desk.chooseFiles({ several: true });
  // What was chosen for a call that has ended meanwhile stays here.
  if (!live || calls.live !== live) return;
  for (const file of files) {
    // Checked before anything is read or copied. A file of exactly the limit still goes.
    if (file.size > media.limits.mediaMaxBytes) outcome.tooLarge++;
    else
      await orNote(here, outcome, async () => {
        if (await sendFileOf(app, chat, file, attendant)) outcome.sent++;
      });
  }
}

async function sendFileOf(
  app: AppState,
  chat: Conversation,
  file: ChosenFile,
  attendant: Attendant,
): Promise<Message | undefined> {
  const { media, program, storage } = app;
  const { sending } = media;
  const { name } = file;
  const contentType = callAttachContentType(name);
  // The part before the slash decides the way: "clip.mov" is "video/quicktime", so it goes as a
  // video, while "plan.pdf" gives "application" and goes as a file.
  const [kind] = contentType.split("/");
  if (kind === "video" || kind === "audio") {
    const path = await storage.newScratchFile(name);
    try {
      await program.platform.files.copyIn(path, file, { signal: app.ended });
      // The await matters: without it the scratch file would be disposed of while sending still
      // reads it.
      return await (kind === "video"
        ? sending.sendVideo(chat, path, { contentType, ...attendant })
        : sending.sendVoice(chat, path, {
            contentType,
            name: audioNoteName(name, contentType),
            ...attendant,
          }));
    } finally {
      // Also reached when the copying fails or is aborted, so no scratch file is left behind.
      await storage.disposeTmp(path);
    }
  }
  const item = await itemOf(program.platform, file, await file.read());
  // What the other side couldn't show goes as a file.
  return kind === "image" && item.picture
    ? sending.sendImage(chat, item.bytes, callAttachContentType(item.name), item.name, attendant)
    : sending.sendFile(chat, item.bytes, contentType, item.name, attendant);
}

async function fromData(
  here: Place,
  chat: Conversation,
  outcome: Outcome,
  attendant: Attendant,
): Promise<void> {
  const { app } = here;
  const refusal = dataRefusal(app, chat);
  // Asked before the picker opens, so that nobody chooses things which can't go.
  if (refusal) return void outcome.refusals.add(refusal);
  for (const pick of await besideCall(here, (place) => pickFromData(place, tabs, { initial: "media" })))
    await orNote(here, outcome, async () => {
      if (await sendPick(app, chat, pick, attendant)) outcome.sent++;
    });
}

/** Puts a call that has the whole window into its bar for as long as the user looks through their chats. */
async function besideCall<Answer>(here: Place, work: (place: Place) => Promise<Answer>): Promise<Answer> {
  const { engine, keyguard, screen } = here.app.calls;
  // Nothing needs to be put aside, or put back afterwards, in these cases.
  if (engine.phase !== "active" || screen.isDocked || keyguard.phoneLocked) return work(here);
  await screen.setCallMinimized(true);
  try {
    return await work(new Place(here.app));
  } finally {
    // The call may have ended while the user was choosing, and then there is no call screen to
    // bring back. A picker that fails still restores it.
    if (engine.live) await screen.setCallMinimized(false);
  }
}

async function sendPick(
  app: AppState,
  chat: Conversation,
  pick: DataPick,
  attendant: Attendant,
): Promise<Message | undefined> {
  const { sending } = app.media;
  const { message } = pick;
  const name = dataItemName(pick);
  // The type that the message came with wins over its name. An empty one counts as missing too,
  // hence || and not ??.
  const contentType = message.contentType || callAttachContentType(name);
  if (message.mediaKind === "video" || message.mediaKind === "voice") {
    const copy = await dataItemTmpPath(app, pick);
    if (!copy) return undefined;
    return message.mediaKind === "video"
      ? sending.sendVideo(chat, copy, { contentType, ...attendant })
      : sending.sendVoice(chat, copy, { contentType, name: audioNoteName(name, contentType), ...attendant });
  }
  // Other kinds have no media to send on. Undefined leaves the count of sent items as it was.
  if (message.mediaKind !== "image" && message.mediaKind !== "file") return undefined;
  const bytes = await dataItemBytes(app, pick);
  if (!bytes) return undefined;
  return message.mediaKind === "image"
    ? sending.sendImage(chat, bytes, message.contentType || "image/jpeg", name, attendant)
    : sending.sendFile(chat, bytes, contentType, name, attendant);
}

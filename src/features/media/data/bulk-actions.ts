/*
 * Carries out what the user asks for a selection of items: export, share, forward or delete. The
 * first three pass through `allowedOf`, which finds the messages, drops those whose sender forbids
 * it and words the refusal. The two that delete ask first and then share `deleteEach`. A result of
 * false keeps the selection, as when the user doesn't confirm.
 */
import type { ReactNode } from "react";
import { whatElseGoes } from "#features/messaging/messages/what-else-goes.tsx";
import { showForwardPickerMulti, sourcesOf } from "#features/sharing/forwarding/show-forward-picker.ts";
import { Links } from "#net/links/links.ts";
import type { DataItem } from "#records/cards/data-item.ts";
import { canForward, isSavable, type Message } from "#records/message.ts";
import { attempt } from "#ui/attempt.ts";
import { verbatim } from "#ui/language/lang.ts";
import { showBusy, velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import type { Place } from "#ui/over/place.ts";
import { exportSealedMediaToDevice, exportTextToDevice } from "../saving/documents.ts";
import { shareMediaMessages, shareText, tell } from "../saving/media-actions.ts";
import type { DataPick } from "./data-index.ts";
import { type Section, sections } from "./sections.ts";

/** Done with these items of a section, and with no others, whatever arrives meanwhile. Gives whether the selection ends. */
export type BulkAction = (here: Place, section: Section, items: readonly DataItem[]) => Promise<boolean>;

export const removedHereOnly =
  "Removed from THIS device only — the other person keeps their copy. This cannot be undone from here.";

/**
 * Links leave as one text file, everything else as media files. Without an allowed link no file is
 * written and the selection stays.
 */
export const exportItems: BulkAction = async (here, section, items) => {
  const { messages: allowed, refusal } = await allowedOf(here, items, isSavable, "exported");
  if (section !== "links") await exportSealedMediaToDevice(here, allowed, refusal);
  else if (allowed.length === 0) return false;
  else
    await exportTextToDevice(
      here,
      "Velmura links.txt",
      linksText(here, allowed),
      "Could not export the links.",
      refusal,
    );
  return true;
};

export const shareItems: BulkAction = async (here, section, items) => {
  const { messages: allowed, refusal } = await allowedOf(here, items, isSavable, "shared");
  if (section === "links") {
    // An empty text isn't shared. The user has already been told of the refusals by `allowedOf`.
    if (allowed.length === 0) return false;
    await shareText(here, linksText(here, allowed), refusal);
    return true;
  }
  // All at once: a browser opens one sharing sheet for each tap.
  if (allowed.length > 0) await shareMediaMessages(here, allowed, "", refusal);
  return true;
};

export const forwardItems: BulkAction = async (here, _, items) => {
  // The tab has the newest first, and they are to arrive as they were sent.
  const { picks: allowed } = await allowedOf(here, items.toReversed(), canForward, "forwarded");
  // Finding the messages takes a while, and no picker may open over a place that has gone
  // meanwhile.
  if (allowed.length === 0 || here.gone) return false;
  // Gathers the messages by chat, the chats in the order of their first message: A1, B1, A2 become
  // A1, A2 and then B1. Within a chat the order of sending stays.
  const sources = [...new Set(allowed.map(({ convo }) => convo))].flatMap((chat) =>
    sourcesOf(
      chat,
      allowed.flatMap(({ convo, message }) => (convo === chat ? message : [])),
    ),
  );
  // The selection ends while the picker is open.
  void attempt(here, () => showForwardPickerMulti(here, sources));
  return true;
};

/**
 * Asks in words that fit the number and the section, since deleting a link takes the whole message
 * that carries it. For three items, the 3 fills `{0}` in the title.
 */
export const deleteItems: BulkAction = async (here, section, items) => {
  const { noun } = sections[section];
  const isOne = items.length === 1;
  const ofLinks = isOne
    ? "The message carrying it goes from THIS device only — the other person keeps their copy. This cannot be undone from here."
    : "The messages carrying them go from THIS device only — the other person keeps their copy. This cannot be undone from here.";
  const isSure = await velmuraConfirm(here, {
    icon: "deleteOutline",
    title: isOne ? `Delete this ${noun}?` : [`Delete {0} ${noun} items?`, items.length],
    body: section === "links" ? ofLinks : removedHereOnly,
    extra: await whatElseGoesWith(here, items),
    confirmLabel: "Delete",
    danger: true,
  });
  return isSure && deleteEach(here, items);
};

/**
 * Deletes just the items it is given, like `deleteItems`, though its dialog speaks of all. The
 * caller has to pass everything that is meant.
 */
export const nukeItems: BulkAction = async (here, section, items) => {
  const { nuke } = sections[section];
  const isSure = await velmuraConfirm(here, {
    icon: "deleteSweepOutlined",
    title: nuke.title,
    body: items.length === 1 ? nuke.one : [nuke.several, items.length],
    extra: await whatElseGoesWith(here, items),
    confirmLabel: "Delete all",
    danger: true,
  });
  return isSure && deleteEach(here, items);
};

/**
 * Makes one argument for each chat: items from chats a, b, a give two, a with two messages and b
 * with one.
 */
function whatElseGoesWith(here: Place, items: readonly DataItem[]): Promise<ReactNode> {
  const chats = [...new Set(items.map(({ chat }) => chat))];
  const ofChat = (chat: string) => ({ chat, messages: items.filter((item) => item.chat === chat) });
  return whatElseGoes(here, ...chats.map(ofChat));
}

/**
 * Looks up the messages, then deletes chat by chat, because `deleteMessages` takes one chat at a
 * time. The chats run side by side, and if one fails the whole call fails, though the others
 * aren't stopped.
 */
async function deleteEach(here: Place, items: readonly DataItem[]): Promise<boolean> {
  const { conversations, media } = here.app;
  // A function, so that nothing is deleted before the check below that the place is still there.
  const work = async () => {
    const found = await media.data.messagesOf(items);
    const deleted = [...new Set(found.map(({ convo }) => convo))].map((chat) => {
      const messages = found.flatMap(({ convo, message }) => (convo === chat ? message : []));
      return conversations.deleteMessages(chat, messages);
    });
    await Promise.all(deleted);
  };
  if (here.gone) return false;
  // The busy notice comes from 21 items on. With 20 the work is awaited without it.
  await (items.length > 20 ? showBusy(here, work()) : work());
  return true;
}

/** The messages that pass the test. The user is told how many don't, and again by the notice of how it went. */
async function allowedOf(
  here: Place,
  items: readonly DataItem[],
  allows: (message: Message) => boolean,
  verb: string,
): Promise<{ picks: DataPick[]; messages: Message[]; refusal: string | undefined }> {
  const { media, program } = here.app;
  const found = await media.data.messagesOf(items);
  const picks = found.filter(({ message }) => allows(message));
  // Counted from the messages found, not from the items: with five items, four messages found and
  // three allowed, one is refused. An item without a message counts on neither side.
  const refused = found.length - picks.length;
  const words =
    refused === 1
      ? `One item cannot be ${verb} — the person who sent it did not allow it.`
      : `{0} items cannot be ${verb} — the people who sent them did not allow it.`;
  const refusal = refused > 0 ? program.lang.tx(words, refused) : undefined;
  // `tx` has already put the words into the user's language, so they are passed on as they are.
  if (refusal) tell(here, verbatim(refusal), "info");
  return { picks, messages: picks.map(({ message }) => message), refusal };
}

/**
 * Puts each link on a line of its own in the order of the messages, so a message with two links
 * gives two lines.
 */
function linksText({ app }: Place, messages: readonly Message[]): string {
  const links = new Links(app.program.build);
  return messages.flatMap(({ text }) => links.allUrls(text)).join("\n");
}

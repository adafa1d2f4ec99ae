/*
 * Opens the tray and acts on its answer in a loop made of recursion: a side trip to the packs or
 * the classic stickers may lead back to a fresh tray. Each wait can outlast the visit, so
 * visit.isOver is checked again before the draft or the list is touched.
 */
import type { Visit } from "#features/chat/visit.ts";
import { showFullEmojiPicker } from "#ui/emoji/emoji-sheet.ts";
import { lazyView } from "#ui/lazy-view.tsx";
import type { Place } from "#ui/over/place.ts";
import { showVelmuraModal } from "#ui/over/sheets/sheets.tsx";
import { openReactionPacks } from "../add-ons/open-reaction-packs.ts";
import { classicStickers } from "../stickers/classic-stickers.ts";
import type { TrayAnswer } from "./expressive-tray.tsx";

const ExpressiveTray = lazyView(() => import("./expressive-tray.tsx"), "ExpressiveTray");

function showExpressiveTray(here: Place): Promise<TrayAnswer | undefined> {
  return showVelmuraModal<object, TrayAnswer>(here, ExpressiveTray, {}, { name: "Stickers and reactions" });
}

/** Lets the user choose a reaction or a sticker, and sends it. An emoji goes into what they write. */
export async function attachSticker(here: Place, visit: Visit): Promise<void> {
  const { app, conversation, draft, list } = visit;
  const answer = await showExpressiveTray(here);
  if (!answer || visit.isOver) return;
  if (answer === "::get-packs::") {
    await openReactionPacks(here);
    // The tray opens again only when there is a pack to show; somebody who comes back without one
    // isn't sent round once more.
    if (!visit.isOver && app.faces.packs.mmPacks.length > 0) await attachSticker(here, visit);
  } else if (answer === "::classic-stickers::") {
    if (await classicStickers(here, visit)) await attachSticker(here, visit);
  } else if (answer === "::emoji::") {
    const emoji = await showFullEmojiPicker(here);
    if (emoji && !visit.isOver) draft.insert(emoji);
  } else {
    // Both are read before the sending is awaited, so the quote and the later comparison belong to
    // the message that was being answered when the user chose.
    const { reply, armed } = draft.oneShot;
    const { replyTo } = armed;
    const quoted = reply && { text: reply.reply, wire: reply.rw };
    const sent = await app.faces.expressions.sendExpression(conversation, answer, { reply: quoted });
    if (!sent || visit.isOver) return;
    // The user may have picked another message to answer meanwhile.
    if (replyTo && draft.oneShot.armed.replyTo === replyTo) draft.oneShot.arm({ replyTo: undefined });
    list.scrollToBottom();
  }
}

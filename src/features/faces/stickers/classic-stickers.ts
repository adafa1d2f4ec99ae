/*
 * Opens the sticker picker and acts on its answer: a path is read and sent as a sticker, the
 * special answer leads to installing a pack from a file. The user may leave the chat during any
 * wait, so `visit.isOver` is asked again before going on.
 */
import { PackError } from "#crypto/primitives/signed-pack.ts";
import type { Visit } from "#features/chat/visit.ts";
import { briefly, orTell } from "#features/media/sending/or-tell.ts";
import { logError } from "#platform/log-error.ts";
import { stickerBytes } from "#ui/brand/mascot.ts";
import type { Place } from "#ui/over/place.ts";
import { showStickerPicker } from "./sticker-picker.ts";

/** No pack is larger, so nothing larger is read into memory. */
const largestPack = 200_000_000;

/** Lets the user send a still sticker, or install a pack of them. True when they have installed one, and will want to use it. */
export async function classicStickers(here: Place, visit: Visit): Promise<boolean> {
  const { app, conversation, draft, list } = visit;
  const chosen = await showStickerPicker(here, [...app.faces.packs.stickerPacks.values()]);
  if (!chosen || visit.isOver) return false;
  if (chosen === "::add-pack::") return installStickerPack(visit);
  await orTell(visit, "send_sticker", "Could not send sticker", async () => {
    // Built-in stickers come with the program, others are read from the account's files.
    const bytes = chosen.startsWith("assets/")
      ? await stickerBytes(chosen)
      : await app.program.platform.files.read(chosen);
    if (!bytes) throw new Error("there is no such sticker");
    const name = chosen.slice(chosen.lastIndexOf("/") + 1);
    await draft.oneShot.spendReply((reply) =>
      app.media.sending.sendSticker(conversation, bytes, name, reply),
    );
    list.scrollToBottom();
  });
  // Also after a sticker was sent, since true is kept for a new pack.
  return false;
}

async function installStickerPack(visit: Visit): Promise<boolean> {
  const { app } = visit;
  try {
    const [file] = await app.program.platform.desk.chooseFiles();
    if (!file || visit.isOver) return false;
    // Checked before `read`, which would bring the whole file into memory.
    if (file.size > largestPack) throw new Error("it is too large for a pack");
    const pack = await file.read();
    if (visit.isOver) return false;
    const name = await app.faces.packs.installStickerPack(pack);
    visit.snack(["{0} installed", name], { kind: "success" });
    // The pack stays installed even if the visit ended meanwhile, but then there is nowhere to use
    // it.
    return !visit.isOver;
  } catch (error) {
    logError(app.log, "sticker_pack_install", error);
    // A `PackError` says what is wrong with the pack, so its text is shown. Other errors only
    // reach the log.
    if (error instanceof PackError) visit.snack(error.message, { kind: "error" });
    else visit.snack("Could not read that file", briefly);
    return false;
  }
}

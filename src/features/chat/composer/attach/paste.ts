/*
 * Takes files from a paste event or, without one, from the system clipboard, and picks the way on
 * which they go. Several files or a folder go the way of a drop. A single file is tried as a
 * video, then as too large for one request, and only then read into memory and shown in the
 * caption sheet.
 */
import { type FileItem, itemOf } from "#features/media/composing/file-items.ts";
import { isVideoFile } from "#features/media/composing/file-types.ts";
import type { Transferred } from "#features/media/composing/transferred.ts";
import { briefly, orTell } from "#features/media/sending/or-tell.ts";
import type { Platform } from "#platform/platform.ts";
import { isFocus } from "#records/conversation.ts";
import { isAudioNote } from "#records/media/audio-note.ts";
import { admitPicture } from "#records/media/picture.ts";
import { attachPickedVideo } from "./captured.ts";
import { sendItem } from "./device-files.ts";
import { sendDropped } from "./device-media.ts";
import type { Gates } from "./gates.ts";

/** Sends what a paste brought, or else what the clipboard has. */
export async function pasteMedia(gates: Gates, pasted?: Transferred): Promise<void> {
  const { visit } = gates;
  const { platform } = visit.app.program;
  if (isFocus(visit.conversation.contact)) return;
  await orTell(visit, "paste_media", "Could not paste that", async () => {
    const brought = pasted ?? (await fromClipboard(gates));
    if (!brought) return;
    // A folder goes this way even when it comes alone, with no files.
    if (brought.files.length > 1 || brought.folders > 0) return sendDropped(gates, brought);
    const [file] = brought.files;
    if (!file) return visit.snack("Nothing to paste — copy a photo or a file first", briefly);
    const { name, type } = file;
    if (isVideoFile(file)) return attachPickedVideo(gates, file);
    // This comes before `read`, so a large file is never loaded whole here. No sheet was shown, so
    // `sendLarge` gets no `sent` and asks by itself where something armed doesn't apply.
    if (gates.isLarge(file)) return void (await gates.sendLarge(file, false));
    const bytes = await file.read();
    const isBmp = type === "image/bmp" || /\.bmp$/i.test(name);
    const item = isBmp ? await asPng(platform, name, bytes) : await itemOf(platform, file, bytes);
    if (!item) return visit.snack("Could not read the pasted picture", briefly);
    // A picture or an audio note isn't a plain file, so the sheet doesn't warn that the chat's
    // timer leaves it alone.
    const hasFiles = !item.picture && !isAudioNote(type, item.name, item.bytes);
    const caption = await gates.captionSheet({ count: 1, preview: item.picture, hasFiles });
    // An empty caption still sends; only undefined means that the user closed the sheet or left.
    if (caption !== undefined)
      await visit.draft.sendWith(caption, (went) => sendItem(visit, item, { caption }).then(went));
  });
}

/** Nothing when the user was told that it is too large. */
async function fromClipboard(gates: Gates): Promise<Transferred | undefined> {
  const { files, folders } = await gates.visit.app.program.platform.desk.clipboardFiles();
  const fitting = files.filter((file) => !gates.refuses(file));
  // An empty clipboard gets past this, and the caller then says that there is nothing to paste.
  if (fitting.length === 0 && files.length > 0) return undefined;
  return { files: await Promise.all(fitting.map((file) => file.open())), folders };
}

async function asPng(platform: Platform, name: string, bytes: Uint8Array): Promise<FileItem | undefined> {
  const bmp = admitPicture(bytes, "chosen");
  // No bound on the longest side, so the picture keeps its size.
  const how = { longest: Number.POSITIVE_INFINITY, quality: 100, type: "image/png" } as const;
  const png = bmp && (await platform.pictures.scaled(bmp, how).catch(() => undefined));
  // "Photo.BMP" becomes "Photo.png"; a name without that ending becomes "pasted.png".
  const [, stem = "pasted"] = /^(.*)\.bmp$/is.exec(name) ?? [];
  return png && itemOf(platform, { name: `${stem}.png` }, png.bytes);
}

/*
 * Lets the user choose several GIFs and hands those that fit one request to the shared handover,
 * which reads and checks each file in its callback. No caption sheet is shown. A file that turns
 * out to be something else throws there.
 */
import { orTell } from "#features/media/sending/or-tell.ts";
import { admitPicture } from "#records/media/picture.ts";
import { readPictureHeader } from "#records/media/picture-header.ts";
import type { Gates } from "./gates.ts";

const type = "image/gif";

/** Sends GIFs as they are, one message for each. */
export function attachGif(gates: Gates): Promise<void> {
  const { app, conversation, draft, list } = gates.visit;
  return orTell(gates.visit, "attach_gif", "Could not attach GIF", async () => {
    const files = await app.program.platform.desk.chooseFiles({ kinds: [".gif"], several: true });
    // The user may have left the chat while the chooser was open.
    if (files.length === 0 || !gates.goesOn()) return;
    // With a limit of 20,000,000 bytes, the largest that passes has 19,995,904.
    const fitting = files.filter(({ size }) => !gates.tooLargeLen(size));
    await app.media.handovers.sendEach(conversation, fitting, async (file, perms) => {
      const picture = admitPicture(await file.read(), "message");
      // The chooser lets people choose anything else as well.
      if (!picture || readPictureHeader(picture)?.type !== type) throw new Error("this is no GIF");
      await draft.oneShot.spendReply((reply) =>
        app.media.sending.sendImage(conversation, picture, type, file.name, { perms, reply }),
      );
      list.scrollToBottom();
    });
  });
}

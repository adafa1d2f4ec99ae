/*
 * Follows an export from the chat to the file handed over, with the system's part replaced by a
 * spy. The cases run in one app, one after another: two that succeed, a refused hand-over, an
 * export without a file and a place that closes too early. The count and the empty folder at the
 * end cover them all.
 */
import { expect, test, vi } from "vitest";
import type { HandedFile } from "#platform/platform.ts";
import { chatOf, friends } from "#test/friends.ts";
import { linkedTo } from "#test/linked.ts";
import { Place } from "#ui/over/place.ts";
import { exportChat } from "./export-chat.ts";

test("an export is handed over, and no copy stays behind however it ends", async () => {
  const { a, atA } = await friends();
  const { app } = a;
  const { desk, files } = app.program.platform;
  const here = new Place(app);
  const handOver = vi.spyOn(desk, "handOver").mockResolvedValue("shared");
  app.outgoing.sendMessage(atA, "See you at eight");
  await a.clock.settle();

  await exportChat(here, atA, "txt");
  await exportChat(here, atA, "enc");
  const handed = handOver.mock.calls.flatMap(([some]) => some as HandedFile[]);
  // The message can be found in the bytes of the transcript but not in those of the archive.
  const readable = (bytes: Uint8Array) => new TextDecoder().decode(bytes).includes("See you at eight");
  expect(handed.map(({ name, type, bytes }) => [name, type, readable(bytes)])).toEqual([
    [expect.stringMatching(/^velmura_chat_\w+\.txt$/), "text/plain", true],
    [expect.stringMatching(/^velmura-chat-[\w-]+\.velmura$/), "application/octet-stream", false],
  ]);

  handOver.mockRejectedValueOnce(new Error("refused"));
  await exportChat(here, atA, "txt");
  expect(app.snacks.shown).toMatchObject({ message: "Could not share this.", kind: "error" });

  // No path comes back, so the export ends before anything is read or handed over.
  vi.spyOn(app.chatExport, "exportChatArchive").mockResolvedValueOnce(undefined);
  await exportChat(here, atA, "enc");
  expect(app.snacks.shown).toMatchObject({ message: "Could not export this chat.", kind: "error" });

  // The case before left the same message, which would let the next check pass without a new
  // notice.
  app.snacks.shown = undefined;
  const late = exportChat(here, atA, "txt");
  // exportChat is already running but still waiting, so it meets the closed place only after it
  // has read the file.
  here.closed = true;
  await late;
  expect(app.snacks.shown, "they believe that they have it").toMatchObject({
    message: "Could not export this chat.",
  });
  // Two successes and one refusal. The other two attempts never got as far as handing over.
  expect(handOver).toHaveBeenCalledTimes(3);
  expect(await files.list(app.storage.dirFor("tmp"))).toEqual([]);
});

// Only the "enc" form asks for the words, so a linked device can still export "txt".
test("a device without the words exports a transcript", async () => {
  const { a, b } = await friends();
  const linked = await linkedTo(a);
  const { app } = linked;
  const handOver = vi.spyOn(app.program.platform.desk, "handOver").mockResolvedValue("shared");
  await exportChat(new Place(app), chatOf(linked, b), "txt");
  expect(handOver).toHaveBeenCalledOnce();
});

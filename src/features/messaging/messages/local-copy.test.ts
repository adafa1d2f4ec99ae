/*
 * Checks what `copyMessageForLocalStore` gives for a notebook: a file is sealed again under a path
 * and key of the copy's own, text is carried over, and a message with nothing to copy gives
 * undefined.
 */
import { expect, test } from "vitest";
import { utf8 } from "#crypto/primitives/encoding.ts";
import type { Message } from "#records/message.ts";
import { chat, heard, person } from "#test/history.ts";
import { phones } from "#test/phone.ts";
import { copyMessageForLocalStore } from "./local-copy.ts";

test("a copy for a notebook outlives its message, and there is none of what says nothing by itself", async () => {
  const [{ app }] = await phones(1, { registered: true });
  const { storage } = app;
  const notebook = chat(person("f:1"));
  const file = await storage.sealAndWrite("media", "voice", utf8("voice"));
  const copyOf = (more: Partial<Message>, text = "") =>
    copyMessageForLocalStore(app, notebook, { ...heard("w", 1, more), text }, { filedFromLabel: "Ann" });

  const copy = await copyOf({ mediaKind: "voice", mediaPath: file.path, mediaKey: file.key, mediaName: "v" });
  // The original's sealed file goes first, so the read below can succeed only from the copy's own
  // file.
  await storage.deleteSealed(file.path);
  expect(copy).toMatchObject({ mine: true, mediaName: "v", filedFromLabel: "Ann" });
  expect(await storage.readSealed(copy?.mediaPath ?? "", copy?.mediaKey)).toEqual(utf8("voice"));

  expect(await copyOf({}, "text")).toMatchObject({ text: "text", status: "read" });
  // Blank text trims to nothing, and the image has neither a path nor a key, so `copyFile` gives
  // up before it seals anything.
  const none = [
    copyOf({}, " "),
    copyOf({ mediaKind: "poll" }, "text"),
    copyOf({ mediaKind: "image" }, "text"),
  ];
  expect(await Promise.all(none)).toEqual([undefined, undefined, undefined]);
});

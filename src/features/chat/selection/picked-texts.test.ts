/*
 * Pins down which texts and files leave a selection and how the note words and counts the rest.
 * The messages are partial records filled up by a test helper, so each case states just the fields
 * that matter to it.
 */
import { expect, test } from "vitest";
import { type Message, noCopy, noSave } from "#records/message.ts";
import { heard } from "#test/history.ts";
import { Lang } from "#ui/language/lang.ts";
import { pickedTexts, pickedToShare } from "./picked-texts.ts";

// In the last case the deleted message also forbids copying, yet counts once, as unsuitable. With
// the view-once one that makes 2, and the message that is merely barred makes 3 skipped.
test.each<[Partial<Message>[], string[], string | undefined]>([
  [[{ text: " a " }, { text: "b", mediaKind: "image" }], [" a ", "b"], undefined],
  [[{ mediaKind: "sticker" }], [], "1 skipped — 1 is view-once, deleted or a kind that cannot be copied."],
  [
    [{ viewOnce: true }, { text: "a" }, { deleted: true, perms: noCopy }, { perms: noCopy }],
    ["a"],
    "3 skipped — 2 are view-once, deleted or a kind that cannot be copied; 1 the sender did not allow to be copied.",
  ],
])("of %j, %j are copied", (picked, texts, note) => {
  const messages = picked.map((more) => heard("secret", 1, more));
  expect(pickedTexts(messages, new Lang())).toEqual({ texts, note });
});

// Message m1 may not be saved, so its file is barred while its caption still goes out. With the
// barred text m4 that makes 2 not allowed; the poll m5 and the view-once m6 are the 2 unsuitable.
test("of picked messages the files and the texts are shared that may leave, and each message counts once", () => {
  const photo = { mediaKind: "image", mediaPath: "/a" } as const;
  const picked: Partial<Message>[] = [
    { ...photo, text: "Dawn" },
    { ...photo, text: "Dusk", perms: noSave },
    { ...photo, perms: noCopy },
    { text: "Hi" },
    { text: "secret", perms: noCopy },
    { mediaKind: "poll", text: "{}" },
    { ...photo, viewOnce: true },
  ];
  const messages = picked.map((more, at) => heard(`m${at}`, 1, { text: "", ...more }));
  const { files, texts, note } = pickedToShare(messages, new Lang());
  expect(files.map(({ id }) => id)).toEqual(["m0", "m2"]);
  expect(texts).toEqual(["Dawn", "Dusk", "Hi"]);
  expect(note).toBe(
    "4 skipped — 2 are view-once, deleted or a kind that cannot be shared; 2 the sender did not allow to be shared.",
  );
});

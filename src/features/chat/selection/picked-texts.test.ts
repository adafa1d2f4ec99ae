import { expect, test } from "vitest";
import { type Message, noCopy } from "#records/message.ts";
import { heard } from "#test/history.ts";
import { Lang } from "#ui/language/lang.ts";
import { pickedTexts } from "./picked-texts.ts";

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
  expect(pickedTexts(messages, "copied", new Lang())).toEqual({ texts, note });
});

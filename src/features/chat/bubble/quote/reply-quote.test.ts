/*
 * Checks the three answers a quote needs: its words, whether those words are a label to translate,
 * and the picture beside it. The first two are tables; the last changes one chat step by step, to
 * see that the picture follows.
 */
import { expect, test } from "vitest";
import { newConversation } from "#records/conversation.ts";
import { admitPicture } from "#records/media/picture.ts";
import { type Message, newMessage } from "#records/message.ts";
import { png } from "#test/pictures.ts";
import { quoteIsLabel, replyQuoteSnippet, replyQuoteThumb } from "./reply-quote.ts";

const image = admitPicture(png(1, 1), "card");
const linkPreview = { url: "https://a.org", host: "a.org", title: "", description: "", image };
/**
 * The text is a lone space unless a row sets one, so rows without text show what stands in for it.
 */
const message = (more: Partial<Message>) => newMessage("m", false, " ", 0, more);

// Deleted and view-once messages must not give away "secret". A caption goes before the kind of
// media. The ending .M4A makes a file a voice message in capitals too, but a.ogg with a video type
// stays a document.
test.each<[Partial<Message>, string]>([
  [{ text: " as written " }, " as written "],
  [{ text: "secret", deleted: true }, "message"],
  [{ text: "secret", viewOnce: true, mediaKind: "image" }, "View once message"],
  [{ linkPreview }, "Link a.org"],
  [{ mediaKind: "image", text: "Dawn" }, "Dawn"],
  [{ mediaKind: "image", contentType: "image/gif" }, "GIF"],
  [{ mediaKind: "file", mediaName: " a.pdf " }, "Document a.pdf"],
  [{ mediaKind: "file", mediaName: " " }, "Document"],
  [{ mediaKind: "file", mediaName: "a.M4A" }, "Voice message"],
  [{ mediaKind: "file", mediaName: "a.ogg", contentType: "video/ogg" }, "Document a.ogg"],
  [{ mediaKind: "poll", text: '{"q":"When?"}' }, "Poll"],
])("%j is quoted as %j", (more, quote) => {
  expect(replyQuoteSnippet(message(more))).toBe(quote);
});

// The word alone proves nothing: "Photo" is a label for an image, but not for a text that says
// "Photo", nor when the answered message is unknown.
test.each<[string, string, Message | undefined, boolean]>([
  ["Profile photo", "pfp:bea", undefined, true],
  ["Profile photo", "pfp-reply", message({ text: "Profile photo" }), true],
  ["Online", "pfp:bea", undefined, false],
  ["Photo", "w", message({ mediaKind: "image" }), true],
  ["Photo", "w", message({ text: "Photo" }), false],
  ["Photo", "w", undefined, false],
])("the quote %j of %j is translated only when it is our own word", (quote, target, answered, isLabel) => {
  expect(quoteIsLabel(quote, target, answered)).toBe(isLabel);
});

test("the picture beside a quote follows the answered message", () => {
  const card = message({ id: "card", wireId: "wire", linkPreview });
  const once = message({ id: "once", mediaKind: "image", viewOnce: true });
  // The same message stands at both ends, with the card between them at index 1.
  const chat = newConversation({ id: "c", nickname: "", handle: "", online: false }, 0, [once, card, once]);
  const thumbs = (...targets: string[]) => targets.map((target) => replyQuoteThumb(chat, target));
  // The card is found by its id and by its wire id. A view-once photo shows nothing, "late" isn't
  // in the chat yet, and "pfp:" names nobody.
  expect(thumbs("card", "wire", "once", "late", "pfp:")).toEqual([
    image,
    image,
    undefined,
    undefined,
    undefined,
  ]);
  expect(thumbs("pfp-reply", "pfp:bea", "story:1")).toEqual(["avatar", "avatar", "flash"]);

  // Added without touching `rev`, and still found.
  chat.messages.push(message({ id: "late", mediaKind: "video" }));
  expect(thumbs("late")).toEqual(["video"]);
  // One goes and another comes, and both ends stay as they were.
  chat.messages[1] = message({ id: "photo", mediaKind: "image" });
  // The length is unchanged too, so `rev` is what tells that the messages are no longer the same.
  chat.rev++;
  expect(thumbs("card", "photo")).toEqual([undefined, "image"]);
  // Changed in place with no new `rev`: the flag has to be read from the message at each call.
  chat.messages[1].deleted = true;
  expect(thumbs("photo")).toEqual([undefined]);
});

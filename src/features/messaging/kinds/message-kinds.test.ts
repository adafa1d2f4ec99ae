/*
 * Checks `preview` and `previewIsLabel` side by side on the same messages, since the second must
 * tell whether the line from the first is the application's word.
 */
import { expect, test } from "vitest";
import { type Message, newMessage } from "#records/message.ts";
import { preview, previewIsLabel } from "./message-kinds.ts";

test("each kind of message has its one line", () => {
  const album = { albumId: "a", albumIdx: 2, albumN: 4 };
  // Each case has the fields, the text, the expected line and whether that is a label. "📎 a.pdf"
  // is none, as the name is the sender's; "View once" hides both the caption and the album's
  // count.
  const cases: [Partial<Message>, string, string, boolean][] = [
    [{}, " hi ", " hi ", false],
    [{ mediaKind: "image" }, " hi ", "📷 hi", false],
    [{ mediaKind: "image", contentType: "image/gif" }, " ", "🎞 GIF", true],
    [{ mediaKind: "file", mediaName: "a.pdf" }, "", "📎 a.pdf", false],
    [{ mediaKind: "image", ...album }, "", "📷 4 photos", true],
    [{ mediaKind: "image", ...album, viewOnce: true }, "a secret", "View once", true],
    [{ mediaKind: "image", ...album, albumN: 1 }, "", "📷 Photo", true],
    [{ mediaKind: "callLog" }, '{"video":true}', "🎥 Video call", true],
    [{ mediaKind: "voice" }, "hi", "🎤 Voice note", true],
    [{ deleted: true }, "", "This message was deleted", true],
  ];
  for (const [fields, text, line, isLabel] of cases) {
    const message = newMessage("m", true, text, 0, fields);
    expect([preview(message), previewIsLabel(message)]).toEqual([line, isLabel]);
  }
});

/*
 * Pins down the JSON that messages become before encryption: for a first send, for a stored
 * message that goes again, and for a copy to the user's own devices. The bodies are built directly
 * from messages, without an app or a relay.
 */
import { expect, test } from "vitest";
import { newMessage } from "#records/message.ts";
import { copyBody, messageBody } from "./outbox/message-body.ts";
import { bodyBytes, textBody } from "./wire-body.ts";

const sender = { h: "ann", pa: "code" };
const plain = { wireId: "w1-dev", sentAt: 500 };

// `sts` is 500 and not 700, because `sentAt` goes before `ts`. A `ttl` of 0 leaves its key out.
test.each([
  ["a plain text", newMessage("m1", true, "hi", 700, plain), 0, { h: "ann", pa: "code", sts: 500 }],
  [
    "all that a text can carry",
    newMessage("m1", true, "hi", 700, {
      ...plain,
      viewOnce: true,
      replyToText: "hm?",
      replyToWire: "w0-dev",
      forwardHops: 3,
      perms: 7,
      linkPreview: { url: "https://a.example/b", host: "a.example", title: "A", description: "" },
    }),
    60,
    {
      vo: true,
      reply: "hm?",
      rw: "w0-dev",
      fwd: true,
      fwdn: 3,
      lp: { u: "https://a.example/b", h: "a.example", t: "A" },
      h: "ann",
      pa: "code",
      sv: false,
      fw: false,
      cp: false,
      ttl: 60,
      sts: 500,
    },
  ],
])("%s", (_, message, ttl, rest) => {
  const body = { mid: "w1-dev", text: "hi", ...rest };
  // Compared as a string, so the order of the keys counts too. `msgWire` is spread last, but
  // `reply` and `rw` keep the places they got earlier, and only `sts` lands at the end.
  expect(new TextDecoder().decode(bodyBytes(textBody(message, sender, ttl)))).toBe(JSON.stringify(body));
});

const live = "52.520008,13.404954,live,9000";
// The present time is 5000. With `expiresAt` 9500, 4500 ms are left and become 5 s; 4000 is past
// and still gives 1. A live place that ended at 1 gives no body, and neither does a text that
// lacks a part, such as the longitude.
test.each([
  ["none", "hi", { expiresAt: 9500 }, { text: "hi", ttl: 5 }],
  ["none", "hi", { expiresAt: 4000 }, { text: "hi", ttl: 1 }],
  ["location", "52.5, 13.4", {}, { loc: { lat: 52.5, lon: 13.4 } }],
  ["location", live, {}, { loc: { lat: 52.520008, lon: 13.404954, live: 9000 } }],
  ["location", live.replace("9000", "1"), {}, undefined],
  ["location", "52.5", {}, undefined],
  ["pay", '{"vpa":"a@b","am":"5","note":"","paid":true}', {}, { pay: { vpa: "a@b", am: "5", note: "" } }],
  ["pay", "5", {}, undefined],
  ["contact", '{"acc":"a1"}', {}, { cshare: { acc: "a1", label: "" } }],
  ["contact", '{"acc":""}', {}, undefined],
  ["poll", "{}", {}, undefined],
] as const)(
  "a stored %s of %j goes again as it went first, and says how long ago that was",
  (mediaKind, text, more, content) => {
    const message = newMessage("m1", true, text, 700, { ...plain, mediaKind, ...more });
    const body = messageBody(message, { h: "ann" }, 5000);
    // `ago` is 5000 - 500 = 4500. Where no content is expected, `body` itself has to be undefined.
    expect(body && JSON.parse(JSON.stringify(body))).toEqual(
      content && { mid: "w1-dev", h: "ann", sts: 500, ago: 4500, ...content },
    );
  },
);

test("an earlier version on another device of the user takes a live place for a still one", () => {
  const message = newMessage("m1", true, live, 700, { ...plain, mediaKind: "location" });
  const { loc } = JSON.parse(JSON.stringify(copyBody(message, 5000)));
  // The end goes under `until` here, where the resend above has it under `live`.
  expect(loc).toEqual({ lat: 52.520008, lon: 13.404954, until: 9000 });
});

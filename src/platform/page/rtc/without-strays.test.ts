/*
 * Compares a description that has stray feedback lines in its video part with the same one without
 * them.
 */
import { expect, test } from "vitest";
import { withoutStrays } from "./without-strays.ts";

test("a description says nothing of codecs that it doesn't offer, and keeps all else", () => {
  const lines = (...video: string[]) =>
    [
      "v=0",
      "s=-",
      "m=audio 9 UDP/TLS/RTP/SAVPF 109 121",
      "a=rtcp-fb:109 transport-cc",
      "a=rtcp-fb:121 nack",
      "m=video 9 UDP/TLS/RTP/SAVPF 120 124",
      "a=rtcp-fb:* ccm fir",
      "a=rtcp-fb:120 nack pli",
      ...video,
      "a=rtpmap:120 VP8/90000",
      "m=application 9 UDP/DTLS/SCTP webrtc-datachannel",
      "a=sctp-port:5000",
      "",
    ].join("\r\n");
  // 121 is offered, but only for audio, so its line goes under video and stays under audio. 99 is
  // offered nowhere.
  expect(withoutStrays(lines("a=rtcp-fb:121 nack", "a=rtcp-fb:99 ccm fir"))).toBe(lines());
});

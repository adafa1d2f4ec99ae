import type { RtcDescription } from "#platform/rtc.ts";

/**
 * Asks the other side for fewer and smaller packets of voice than between two, since one comes from each member, and goes to
 * each: three fit on a line of 200 kbit/s then, beside what the relay brings. In a stream of its own, the voice isn't held back
 * until pictures come that are late, which would be for seconds there. It is always the first lane.
 */
export function withSmallVoice({ sdp, type }: RtcDescription): RtcDescription {
  return {
    type,
    sdp: sdp
      .replace(/^a=fmtp:\d+ .*useinbandfec=1.*$/m, "$&;maxaveragebitrate=24000\r\na=ptime:40")
      .replace(/^a=msid:\S+/m, "a=msid:voice"),
  };
}

/**
 * A description without what it says of formats that it doesn't offer. Some browsers leave that in it for codecs that
 * `setCodecPreferences` has taken out, and others refuse the whole for it.
 */
export function withoutStrays(sdp: string): string {
  const parts = sdp.split(/^(?=m=)/m).map((part) => {
    const [, , , ...formats] = part.split(/\r?\n/, 1)[0]?.split(" ") ?? [];
    const keep = (line: string, format: string) => (formats.includes(format) ? line : "");
    return part.replace(/^a=rtcp-fb:(\d+) .*\r?\n/gm, keep);
  });
  return parts.join("");
}

/** Of one kind in one section. Browsers write up to a hundred. */
const mostAlike = 150;
/** The sizes in which a camera sends. Each has a receiver of its own. */
const mostSizes = 10;
/** A group names all sections, of which there may be hundreds. */
const longestLine = 5000;

/**
 * A description without what would only take time, since the engine compares lines with all others of their kind. It needs no
 * candidates either: it learns where a client is from the packets that come.
 */
export function withoutBallast(sdp: string): string {
  const alike = new Map<string, number>();
  const counts = (line: string): boolean => {
    if (line.length > longestLine || /^a=(end-of-)?candidate/.test(line)) return false;
    if (line.startsWith("m=")) alike.clear();
    const [kind = ""] = line.split(":", 1);
    const count = (alike.get(kind) ?? 0) + 1;
    alike.set(kind, count);
    return count <= (kind === "a=rid" ? mostSizes : mostAlike);
  };
  return sdp.split(/\r?\n/).filter(counts).join("\r\n");
}

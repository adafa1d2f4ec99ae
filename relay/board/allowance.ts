import { day } from "#core/durations.ts";
import type { Relay } from "../relay.ts";
import { Refusal } from "../server/requests/refusal.ts";
import { networkOf } from "../server/shares/lines.ts";
import { ShortLived } from "../server/short-lived.ts";
import type { BoardFile } from "./board-file.ts";

/**
 * Bounds what the board keeps: anybody may post to it, and it shares its disk with the relay's store. Each network has a
 * daily share, so that one of them can't use up the room of all.
 */
export class Allowance {
  readonly #used: ShortLived<{ bytes: number }>;

  constructor(
    private readonly relay: Relay,
    private readonly file: BoardFile,
  ) {
    this.#used = new ShortLived(relay.clock, day);
  }

  /** Counts texts that are about to be kept, or refuses them. */
  spend(address: string, ...texts: string[]): void {
    const { boardBytes, boardBytesPerDay } = this.relay.limits;
    const bytes = texts.reduce((sum, text) => sum + Buffer.byteLength(text), 0);
    const network = networkOf(address);
    const used = this.#used.get(network);
    if ((used?.bytes ?? 0) + bytes > boardBytesPerDay) throw new Refusal(429, "rate_limited");
    if (this.#keptBytes() + bytes > boardBytes) throw new Refusal(507, "board_full");
    this.relay.disk.take("files", address, bytes);
    if (used) used.bytes += bytes;
    else this.#used.set(network, { bytes });
  }

  /** Pages that a deleted report has left are used again, so they don't count. */
  #keptBytes(): number {
    const read = (name: string) => Number(this.file.pragma(name, { simple: true }));
    return (read("page_count") - read("freelist_count")) * read("page_size");
  }
}

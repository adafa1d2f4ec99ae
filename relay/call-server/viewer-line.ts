import { VideoQuality } from "@livekit/protocol";
import type { RtcpReceiverInfo } from "werift";

/** From none to the largest. */
const sizes = [VideoQuality.OFF, VideoQuality.LOW, VideoQuality.MEDIUM, VideoQuality.HIGH] as const;
/** From such shares of lost packets on, a viewer gets smaller pictures, or none. */
const tooMuch = 0.2;
const farTooMuch = 0.4;
/** Fewer packets tell nothing. */
const fewest = 40;
/** Larger pictures are tried after so long without trouble, and later when the last ones were too much. */
const patience = { usual: 15_000, burnt: 30_000 };
/** In milliseconds. Whoever speaks, or is silent with a microphone, sends something more often. */
const longestQuiet = 1000;
/** Until the line shows what the last change did to it. After a smaller size, reports still tell of what was lost before. */
const settling = { grown: 1000, shrunk: 3000 };

/** What reached a viewer's browser of the packets that were sent to it. */
export interface Delivered {
  readonly sent: number;
  readonly lost: number;
}

/** How large the pictures are that a viewer's line carries beside the voices, judged by what is lost on it. */
export class ViewerLine {
  /** How often the line was cut for a moment. What is lost then says nothing of how much it carries. */
  cuts = 0;
  #isQuiet = false;
  #isTooMuch = false;
  #size = sizes.length - 1;
  #changedAt = Number.NEGATIVE_INFINITY;
  #hasGrown = false;
  #patience = patience.usual;
  #sent = 0;
  #lost = 0;

  get most(): VideoQuality {
    return sizes[this.#size] ?? VideoQuality.OFF;
  }

  hear({ sent, lost }: Delivered): void {
    this.#sent += sent;
    this.#lost += lost;
  }

  /** To be called every second, with when something has come from the viewer last. */
  judge(now: number, heardAt: number): void {
    const isQuiet = now - heardAt > longestQuiet;
    if (isQuiet && !this.#isQuiet) this.cuts++;
    this.#isQuiet = isQuiet;
    const since = now - this.#changedAt;
    const isSettling = since <= (this.#hasGrown ? settling.grown : settling.shrunk);
    // While nobody else speaks and no pictures come, there is nothing to judge by, and larger ones are tried all the same.
    const share = this.#sent < fewest ? 0 : this.#lost / this.#sent;
    const wasTooMuch = this.#isTooMuch;
    if (isSettling || this.#sent >= fewest) {
      this.#isTooMuch = share >= tooMuch;
      this.#sent = 0;
      this.#lost = 0;
    }
    if (isSettling) return;
    const isTrial = this.#hasGrown && since < patience.usual;
    if (share >= tooMuch) {
      // A busy computer also loses much for a moment.
      if (!wasTooMuch && !isTrial) return;
      this.#patience = isTrial ? patience.burnt : patience.usual;
      this.#change(share >= farTooMuch ? 0 : Math.max(0, this.#size - 1), now);
    } else if (this.#size < sizes.length - 1 && since >= this.#patience) this.#change(this.#size + 1, now);
  }

  #change(size: number, now: number): void {
    this.#hasGrown = size > this.#size;
    this.#size = size;
    this.#changedAt = now;
  }
}

/** So many of the latest packets are remembered. A report is about some of them. */
const remembered = 1024;

/**
 * Finds out from a viewer's reports what was lost between here and there. They count gaps in the numbers, and so also what its sender's
 * line has lost before.
 */
export class Deliveries {
  /** How many packets had been sent when each number was. */
  readonly #counts = new Uint32Array(remembered);
  #count = 0;
  #latest = 0;
  #before: { count: number; highest: number; missing: number; cuts: number } | undefined;

  sent(number: number): void {
    this.#counts[number % remembered] = ++this.#count;
    this.#latest = number;
  }

  /** What has become of the packets since the last report. Nothing is said of those among which the line was cut. */
  read({ highestSequence: highest, packetsLost: missing }: RtcpReceiverInfo, cuts: number): Delivered {
    const before = this.#before;
    if (((this.#latest - highest) & 0xffff) >= remembered) return { sent: 0, lost: 0 };
    const count = this.#counts[highest % remembered] ?? 0;
    this.#before = { count, highest, missing, cuts };
    if (before?.cuts !== cuts) return { sent: 0, lost: 0 };
    const sent = count - before.count;
    // It has 24 bits and a sign, since packets that were sent again may arrive twice.
    const newlyMissing = ((missing - before.missing) << 8) >> 8;
    const received = highest - before.highest - newlyMissing;
    return { sent, lost: sent - received };
  }
}

import type { RtpPacket } from "werift";

/** Above this share, more is sent than the line carries, and the voice breaks up. Wi-Fi alone loses less. */
const tooMuch = 0.1;
/** Fewer packets tell nothing. */
const fewest = 20;
/** In bits a second, for a camera in all its sizes. Without being told, a browser takes long to dare as much as the highest. */
const highest = 4_000_000;
const lowest = 30_000;

/** How much a guest's pictures may take of their line beside the voice, judged by what of their tracks arrives. */
export class SenderLine {
  rate = highest;
  #came = 0;
  #lost = 0;
  #pictureBits = 0;

  /** Gives what counts the packets of one more track. */
  follow(kind: "audio" | "video"): (packet: RtpPacket) => void {
    let last: number | undefined;
    return ({ header: { sequenceNumber }, payload }) => {
      if (kind === "video") this.#pictureBits += payload.length * 8;
      const ahead = last === undefined ? 1 : (sequenceNumber - last) & 0xffff;
      // It was sent once more, or has been overtaken.
      if (ahead === 0 || ahead > 0x8000) return;
      last = sequenceNumber;
      this.#came++;
      this.#lost += ahead - 1;
    };
  }

  /** To be called after so many seconds each time. */
  judge(seconds: number): void {
    if (this.#came < fewest) return;
    const share = this.#lost / (this.#came + this.#lost);
    if (share <= tooMuch) this.rate = Math.min(highest, this.rate * (1 + 2 * (tooMuch - share)));
    else if (this.#pictureBits > 0) this.rate = Math.max(lowest, (0.8 * this.#pictureBits) / seconds);
    this.#came = 0;
    this.#lost = 0;
    this.#pictureBits = 0;
  }
}

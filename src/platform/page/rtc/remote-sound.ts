import type { Voices } from "../recording/voices.ts";

/** A browser plays the other side's sound only through an element. These are in no view, so they outlive every screen. */
export class RemoteSound {
  readonly #players = new Set<HTMLAudioElement>();
  /** Empty for the default. */
  #output = "";

  constructor(private readonly voices: Voices) {}

  /** Returns a function that ends it. */
  play(track: MediaStreamTrack): () => void {
    const player = new Audio();
    player.autoplay = true;
    player.srcObject = new MediaStream([track]);
    // An output that is gone by now leaves the sound on the default one.
    if (this.#output) player.setSinkId(this.#output).catch(() => {});
    this.#players.add(player);
    const leave = this.voices.add(track);
    return () => {
      leave();
      this.#players.delete(player);
      player.srcObject = null;
    };
  }

  async playThrough(output: string): Promise<void> {
    // Without a player, nothing would say that there is no such output.
    const players = this.#players.size > 0 ? [...this.#players] : [new Audio()];
    await Promise.all(players.map((player) => player.setSinkId(output)));
    this.#output = output;
  }
}

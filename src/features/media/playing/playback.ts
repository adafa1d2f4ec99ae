import { Family } from "#core/family.ts";
import { logError } from "#platform/log-error.ts";

export type PlayerKind = "voice" | "video" | "call";

/** Lets only one thing sound at a time. A player claims the slot before it starts, which silences the one that had it. */
export class PlaybackArbiter extends Family {
  #holder: { id: PlayerKind; owner: object; onStop: () => void } | undefined;

  override hangUp(): void {
    this.stopAll();
  }

  override storeClosed(): void {
    this.stopAll();
  }

  override stop(): void {
    this.stopAll();
  }

  get owner(): object | undefined {
    return this.#holder?.owner;
  }

  claim(id: PlayerKind, owner: object, onStop: () => void): void {
    if (this.owner !== owner) this.stopAll();
    this.#holder = { id, owner, onStop };
  }

  release(owner: object): void {
    if (this.owner === owner) this.#holder = undefined;
  }

  stopAll(): void {
    const holder = this.#holder;
    this.#holder = undefined;
    try {
      holder?.onStop();
    } catch (error) {
      logError(this.app.log, "player_stop_fail", error);
    }
  }
}

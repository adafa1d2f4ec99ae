import type { AppState } from "#core/hall.ts";

const newsMs = 10_000;

/** Why a call has ended or couldn't be joined. The user reads it once, wherever calls are shown. */
export class EndNotice {
  #latest: { readonly text: string; readonly at: number } | undefined;

  constructor(private readonly app: AppState) {}

  get isThere(): boolean {
    return this.#latest !== undefined;
  }

  note(text: string): void {
    this.#latest = { text, at: this.app.clock.now() };
    this.app.changed();
  }

  clear(): void {
    this.#latest = undefined;
  }

  /** Gives it only while it is news. */
  take(): string | undefined {
    const latest = this.#latest;
    this.clear();
    return latest && this.app.clock.now() - latest.at <= newsMs ? latest.text : undefined;
  }
}

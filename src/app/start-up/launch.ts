import { Family } from "#core/family.ts";

/** How long the picture stays at least, in milliseconds. */
const shortest = { onboarded: 900, newcomer: 1200, tapped: 400 };

/** After so many milliseconds the picture goes, even if the chats aren't loaded yet. */
const longest = 6000;

const fade = 220;

/** Keeps the launch picture over the window until there is something to see, so that a start doesn't flicker. */
export class Launch extends Family {
  phase: "shown" | "fading" | "gone" = "shown";
  #tapped = false;
  #look = () => {};

  /**
   * Called once it can end. The page was painted so many milliseconds ago, which spares the user the shortest time. The longest
   * begins now: a question may have stood here until then. Returns a function that stops watching.
   */
  begin(seenFor = 0): () => void {
    const { clock } = this.app;
    const since = clock.steady() - Math.min(seenFor, shortest.newcomer);
    this.#look = () => this.#mayGo(clock.steady() - since);
    const endListening = this.app.listen(this.#look);
    const timer = clock.every(50, this.#look);
    return () => {
      timer.stop();
      endListening();
    };
  }

  /** For an application that takes the place of another unseen. */
  skip(): void {
    this.phase = "gone";
  }

  /** The user doesn't want to wait. */
  tap(): void {
    this.#tapped = true;
    this.#look();
  }

  #mayGo(ms: number): void {
    const why = this.phase === "shown" && this.#reasonToGo(ms);
    if (!why) return;
    this.phase = "fading";
    this.app.log("lifecycle", "splash_done", { why, ms: Math.round(ms) });
    this.app.clock.after(fade, () => {
      this.phase = "gone";
      this.app.changed();
    });
    this.app.changed();
  }

  #reasonToGo(ms: number): "ready" | "tap" | "cap" | undefined {
    const { onboarding, start, storeBoot } = this.app;
    if (!start.bootstrapped) return undefined;
    if (ms >= longest) return "cap";
    if (!storeBoot.dataReady) return undefined;
    if (ms >= (onboarding.onboarded ? shortest.onboarded : shortest.newcomer)) return "ready";
    return this.#tapped && ms >= shortest.tapped ? "tap" : undefined;
  }
}

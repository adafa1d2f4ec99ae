import type { Display } from "../platform.ts";

/** The Idle Detection API, which only some browsers have, and only with the user's leave. */
interface IdleDetectorClass {
  new (): EventTarget & { screenState: string | null; start(): Promise<void> };
  requestPermission(): Promise<PermissionState>;
}

const { IdleDetector } = globalThis as { IdleDetector?: IdleDetectorClass };

export class PageDisplay implements Display {
  readonly #detector = IdleDetector && new IdleDetector();
  #watching: Promise<boolean> | undefined;

  constructor() {
    void this.#watch();
  }

  get locked(): boolean {
    return this.#detector?.screenState === "locked";
  }

  follow(change: () => void): () => void {
    this.#detector?.addEventListener("change", change);
    return () => this.#detector?.removeEventListener("change", change);
  }

  async askToSeeLock(): Promise<boolean> {
    const answer = await IdleDetector?.requestPermission().catch(() => "denied");
    return answer === "granted" && this.#watch();
  }

  /** By the key alone, of which many systems tell only that it was released, and some not even that. */
  followCaptures(take: () => void): () => void {
    const released = ({ key }: KeyboardEvent) => {
      if (key === "PrintScreen") take();
    };
    window.addEventListener("keyup", released, { capture: true });
    return () => window.removeEventListener("keyup", released, { capture: true });
  }

  keepAwake(): () => void {
    const over = new AbortController();
    const { signal } = over;
    const hold = async () => {
      if (document.visibilityState !== "visible") return;
      // A browser refuses it on a low battery. The screen then goes dark as usual.
      const lock = await navigator.wakeLock?.request("screen").catch(() => undefined);
      if (signal.aborted) await lock?.release();
      else signal.addEventListener("abort", () => lock?.release());
    };
    // The browser takes it back whenever the page is hidden.
    document.addEventListener("visibilitychange", hold, { signal });
    void hold();
    return () => over.abort();
  }

  /** Without the user's leave it fails, and asks nobody. A detector that runs can't be started again. */
  async #watch(): Promise<boolean> {
    if (!this.#detector) return false;
    this.#watching ??= this.#detector.start().then(
      () => true,
      () => {
        this.#watching = undefined;
        return false;
      },
    );
    return this.#watching;
  }
}

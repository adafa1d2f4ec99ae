import type { Ticks } from "../clock.ts";

export type TickOrder = { id: number; ms: number } | { stop: number };

/** Timers that run in a worker, since a browser slows down those of a hidden page to one a minute. */
export function workerTicks(): { ticks: Ticks; stop(): void } {
  const worker = new Worker(new URL("./tick-worker.ts", import.meta.url), { type: "module" });
  const order = (one: TickOrder) => worker.postMessage(one);
  const waiting = new Map<number, () => void>();
  let last = 0;
  worker.onmessage = ({ data: id }: MessageEvent<number>) => {
    const run = waiting.get(id);
    waiting.delete(id);
    run?.();
  };
  return {
    ticks(ms, run) {
      const id = ++last;
      waiting.set(id, run);
      order({ id, ms });
      return () => {
        if (waiting.delete(id)) order({ stop: id });
      };
    },
    stop: () => worker.terminate(),
  };
}

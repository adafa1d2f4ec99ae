/*
 * Runs timers in a worker: an order starts or stops one by its id, and the id is sent back when
 * its time is up.
 */
import type { TickOrder } from "./ticks.ts";

const timers = new Map<number, ReturnType<typeof setTimeout>>();

self.onmessage = ({ data }: MessageEvent<TickOrder>) => {
  if ("stop" in data) {
    // For an id that has already ticked, this does nothing.
    clearTimeout(timers.get(data.stop));
    timers.delete(data.stop);
    return;
  }
  const { id, ms } = data;
  const tick = () => {
    timers.delete(id);
    self.postMessage(id);
  };
  timers.set(id, setTimeout(tick, ms));
};

import type { Platform } from "#platform/platform.ts";
import { type DiagEvent, mostEvents } from "#storage/event-log.ts";

/** More than fill a window. */
const firstRead = 50;

export interface LogSeen {
  /** The newest first. */
  events: readonly DiagEvent[];
  /** False while the older ones are still being read. */
  whole: boolean;
}

/**
 * Shows the events of the log, and again with each new one until `end`. The log lies in the host, so reading it takes a
 * while: we listen first and read then, which misses nothing, and drop by their numbers the events that came both ways.
 */
export async function watchLog(
  eventLog: Pick<Platform["eventLog"], "events" | "follow">,
  show: (seen: LogSeen) => void,
  end: AbortSignal,
): Promise<void> {
  let events: DiagEvent[] = [];
  let whole = false;

  function join(newer: DiagEvent[], older: DiagEvent[]): void {
    events = [...newer.filter(({ n }) => n > (older[0]?.n ?? 0)), ...older].slice(0, mostEvents);
    if (!end.aborted) show({ events, whole });
  }

  // The newest come first, so that a full log opens as quickly as a short one.
  async function read(): Promise<void> {
    for (const most of [firstRead, mostEvents]) {
      const kept = await eventLog.events(most);
      whole = kept.length < most || most === mostEvents;
      join(events, kept.reverse());
      if (whole) return;
    }
  }

  await Promise.all([eventLog.follow((event) => join([event], events), end), read()]);
}

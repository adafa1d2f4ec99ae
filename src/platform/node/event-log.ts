import type { Build } from "#build";
import { EventLog } from "#storage/event-log.ts";
import type { Clock } from "../clock.ts";
import { machineFacts, thisComputer } from "./device.ts";
import { NodeFiles } from "./files/files.ts";
import { SourcePlaces } from "./files/source-places.ts";
import { machineClock } from "./machine-clock.ts";

/** The log of this process, which outlives the pages that come and go. */
export function openEventLog(folder: string, build: Build, given?: Clock): Promise<EventLog> {
  // Nothing that the log does by the clock can fail, and there would be nobody to tell.
  const clock = given ?? machineClock(() => {});
  const [language = "en"] = thisComputer().language.split(/[-_]/);
  const { sourceOf } = new SourcePlaces();
  return EventLog.open({
    files: new NodeFiles(folder),
    build,
    clock,
    machine: machineFacts(),
    language,
    sourceOf,
  });
}

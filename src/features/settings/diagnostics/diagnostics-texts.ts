/*
 * Turns what the diagnostics screen knows into plain text: the outcome of a network probe, the
 * data of a logged event and the time it was logged. These functions keep no state, so they can be
 * tested by their results alone.
 */
import type { NetQualityReport } from "#net/health/reach-probe.ts";
import type { Fields, Json } from "#platform/platform.ts";

/** What came of the last probe of the network, if there was one. */
export type Probe = NetQualityReport | "unreachable" | undefined;

export function probeText(probe: Probe): string {
  if (!probe)
    return "Measure this network against our relay — four requests, nothing else, nothing stored off-device.";
  if (probe === "unreachable")
    return "Relay unreachable from here — the chat banner explains which kind of unreachable.";
  const { cold, warm, spread } = probe;
  return `Relay round trip: cold ${cold} ms · warm ${warm} ms · jitter ${spread} ms — ${verdictOf(warm)}`;
}

function verdictOf(warm: number): string {
  // Each bound belongs to the verdict above it: 149 is good, 150 and 399 are fair, 400 is poor.
  if (warm < 150) return "good — nothing here needs adapting";
  if (warm < 400) return "fair — messaging fine, large media will feel it";
  return "poor — this is the network #130’s adaptations are for";
}

/** "{why: ready, at: [a, b]}" */
export function fieldsText(value: Fields | Json | undefined): string {
  if (typeof value !== "object" || value === null) return String(value);
  // An undefined item in a list is written as "undefined", while an undefined field of an object
  // is left out below.
  if (Array.isArray(value)) return `[${value.map(fieldsText).join(", ")}]`;
  const given = Object.entries(value).filter(([, field]) => field !== undefined);
  return `{${given.map(([name, field]) => `${name}: ${fieldsText(field)}`).join(", ")}}`;
}

/** "09:05:03", on the user's own clock. */
export function hhmmss(time: number): string {
  // `toTimeString` begins with the padded 24-hour time, and its first eight characters end before
  // the zone.
  return new Date(time).toTimeString().slice(0, 8);
}

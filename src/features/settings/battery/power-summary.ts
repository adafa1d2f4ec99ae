/*
 * Turns battery facts into a line of text and into a yes or no for heat. Both functions are pure
 * and accept undefined, which stands for a device that tells nothing.
 */
import type { PowerFacts } from "#platform/platform.ts";

const hotStates = ["moderate", "severe", "critical", "emergency", "shutdown", "serious"];

/** "76% · charging · thermal: n/a" */
export function powerSummary(facts: PowerFacts | undefined): string {
  if (!facts) return "Not available on this device";
  const { level, charging, saver, thermal = "n/a", tempC } = facts;
  // Parts that don't apply are false and are filtered out below. A level of 0 survives because it
  // has become the text "0%" by then.
  const parts = [
    level !== undefined && level >= 0 && `${Math.trunc(level)}%`,
    charging && "charging",
    saver && "OS power saver on",
    `thermal: ${thermal}`,
    tempC !== undefined && `${tempC.toFixed(1)} °C`,
  ];
  return parts.filter(Boolean).join(" · ");
}

export function isHot(facts: PowerFacts | undefined): boolean {
  // A missing thermal state becomes "", which isn't in the list, so unknown never counts as hot.
  return hotStates.includes(facts?.thermal ?? "");
}

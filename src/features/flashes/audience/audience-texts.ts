import { type FlashAudience, flashAudienceModeLabels } from "#records/zidure/flash-audience.ts";
import type { Words } from "#ui/language/lang.ts";

function countText(picks: number): string {
  return picks === 1 ? "1 :Handle" : `${picks} :Handles`;
}

/** "Your picture and your Flashes reach everyone but 3 :Handles" */
export function audienceSentence({ mode, on, picks }: FlashAudience): string {
  if (!on) return "Off — nobody sees your picture or your Flashes";
  const reached = {
    everyone: "everyone",
    noOne: "no one",
    showOnly: `${countText(picks.length)} only`,
    hideOnly: `everyone but ${countText(picks.length)}`,
  };
  return `Your picture and your Flashes reach ${reached[mode]}`;
}

/** "Hide only to · 3" */
export function flashAudienceSummaryTitle({ mode, picks }: FlashAudience): Words {
  const label = flashAudienceModeLabels[mode];
  return isListMode(mode) ? `${label} · ${picks.length}` : label;
}

export function isListMode(mode: FlashAudience["mode"]): mode is "showOnly" | "hideOnly" {
  return mode === "showOnly" || mode === "hideOnly";
}

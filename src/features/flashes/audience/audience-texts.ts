/*
 * Puts an audience into words for the switch, the summary row and the settings page, without
 * reading or changing any state.
 */
import { type FlashAudience, flashAudienceModeLabels } from "#records/zidure/flash-audience.ts";

const off = "Off — nobody sees your picture or your Flashes";

function countText(picks: number): string {
  return picks === 1 ? "1 :Handle" : `${picks} :Handles`;
}

/** "Your picture and your Flashes reach everyone but 3 :Handles" */
export function audienceSentence({ mode, on, picks }: FlashAudience): string {
  if (!on) return off;
  // All four texts are built before one is chosen, so `picks` has to be an array in the modes
  // without a list too.
  const reached = {
    everyone: "everyone",
    noOne: "no one",
    showOnly: `${countText(picks.length)} only`,
    hideOnly: `everyone but ${countText(picks.length)}`,
  };
  return `Your picture and your Flashes reach ${reached[mode]}`;
}

/** "Hide only to · 3" */
export function flashAudienceSummaryTitle({ mode, picks }: FlashAudience): string {
  const label = flashAudienceModeLabels[mode];
  // The count is shown just for the modes that use the list: picks kept under "everyone" don't
  // appear.
  return isListMode(mode) ? `${label} · ${picks.length}` : label;
}

/** "Who can see · Everyone" */
export function audienceLine(audience: FlashAudience): string {
  // Being off wins over the mode.
  return audience.on ? `Who can see · ${flashAudienceSummaryTitle(audience)}` : off;
}

export function isListMode(mode: FlashAudience["mode"]): mode is "showOnly" | "hideOnly" {
  return mode === "showOnly" || mode === "hideOnly";
}

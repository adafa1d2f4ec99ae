import { readJsonObject } from "#core/json.ts";

/** In the order in which they are offered. */
export const flashAudienceModeLabels = {
  everyone: "Everyone",
  noOne: "No one",
  showOnly: "Show only to",
  hideOnly: "Hide only to",
} as const;

export type FlashAudienceMode = keyof typeof flashAudienceModeLabels;

/** Who may see the user's picture and Flashes. */
export interface FlashAudience {
  readonly on: boolean;
  readonly mode: FlashAudienceMode;
  /** For "showOnly" and "hideOnly": ids of chats. That of a group stands for all its members. */
  readonly picks: readonly string[];
}

/** What can't be used of a stored text gives way to the default: on, for everyone. */
function decode(text = ""): FlashAudience {
  const { on, mode, picks } = readJsonObject(text) ?? {};
  const isMode = typeof mode === "string" && Object.hasOwn(flashAudienceModeLabels, mode);
  return {
    on: on !== false,
    mode: isMode ? (mode as FlashAudienceMode) : "everyone",
    picks: Array.isArray(picks) ? picks.filter((pick) => typeof pick === "string" && pick !== "") : [],
  };
}

function encode({ on, mode, picks }: FlashAudience): string {
  return JSON.stringify({ on, mode, picks });
}

/** `ids` stand for one peer: their own chat, and each group that they are in. */
function allows({ on, mode, picks }: FlashAudience, ids: readonly string[]): boolean {
  const picked = ids.some((id) => picks.includes(id));
  return on && { everyone: true, noOne: false, showOnly: picked, hideOnly: !picked }[mode];
}

/** The order of the picks doesn't count. */
function equal(a: FlashAudience, b: FlashAudience): boolean {
  const samePicks = a.picks.length === b.picks.length && b.picks.every((pick) => a.picks.includes(pick));
  return a.on === b.on && a.mode === b.mode && samePicks;
}

export const FlashAudience = { allows, decode, encode, equal };

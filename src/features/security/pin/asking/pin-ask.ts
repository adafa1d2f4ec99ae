/** Why somebody is asked for the account's PIN. */
export interface PinAsk {
  /** After the words were entered; when a device has to sign in again; or to choose a new one. */
  kind: "restore" | "confirm" | "choose";
  /** What was wrong with the last one. */
  message?: string | undefined;
  triesLeft?: number | undefined;
  lockedUntil?: number | undefined;
}

/** What they did about it. Nothing when they turned away. */
export type PinReply = { pin: string } | "forgot" | "passkey" | undefined;

export type PinAsker = (ask: PinAsk) => Promise<PinReply>;

/** Why whoever comes back with their words is asked for it. */
export const besideWords =
  "Your 12 words are right. This account also has a Velmura PIN, the six digits that open Velmura on your other devices.";

/**
 * What may lie over the whole window, from the bottom up. This order is what keeps the lock above the chats, so
 * no view draws outside its layer.
 */
export const layerOrder = [
  "main",
  "switcherCover",
  "call",
  "callNote",
  "callAboveNote",
  "lock",
  "pinSetUp",
  "callAboveLock",
  "phoneLocked",
  "tour",
  "signUpFull",
  "desktopSignUpClosed",
  "regionClosed",
  "update",
  "securityAlert",
  "held",
  "numberCheck",
  "pinResetWait",
  "fingerPrompt",
  "lost",
  "launch",
  "duressRecording",
] as const;

export type LayerName = (typeof layerOrder)[number];

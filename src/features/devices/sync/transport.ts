export type Frame = string | Uint8Array;

/** Why two devices can't go on with each other, in words for the user. */
export class SyncFailure extends Error {
  override readonly name = "SyncFailure";
}

export const noRoom = "no room on this device";

/** Carries texts and bytes between two devices: each whole, and all in their order. */
export interface SyncTransport {
  /** To be taken once. It ends when either side closes, and fails with a `SyncFailure` when something is wrong. */
  readonly frames: AsyncIterable<Frame>;
  /** Done once there is room for the next one. Fails once the transport has ended. */
  sendText(text: string): Promise<void>;
  sendBytes(bytes: Uint8Array): Promise<void>;
  /** Lets what was sent leave before. It never fails, and takes for ever where the other side takes nothing. */
  close(): Promise<void>;
  /** Ends it at once, also while it is being closed. */
  cut(): void;
}

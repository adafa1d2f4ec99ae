/** For an operation whose callers are being written before it. None is left when a room is done. */
export function unbuilt(): never {
  throw new Error("this isn't built yet");
}

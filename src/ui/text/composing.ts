import type { KeyboardEvent } from "react";

/** The key code that some browsers report for the key that ends an IME composition, after it has ended. */
const composingKey = 229;

/** Whether the key belongs to what is being composed, such as the Enter that takes a word of it. */
export function isComposing({
  keyCode,
  nativeEvent,
}: Pick<KeyboardEvent, "keyCode" | "nativeEvent">): boolean {
  return nativeEvent.isComposing || keyCode === composingKey;
}

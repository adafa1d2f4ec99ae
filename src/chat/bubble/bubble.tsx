/*
 * Draws a message as one verbatim paragraph, with the text that `preview` makes of it.
 */
import { preview } from "../../records/message.ts";
import { Text } from "../../ui/text/text.tsx";
import type { BubbleProps } from "./bubble-props.ts";

/** One row of a conversation. */
export function Bubble({ message }: BubbleProps) {
  return (
    <Text as="p" verbatim>
      {preview(message)}
    </Text>
  );
}

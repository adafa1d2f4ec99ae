import { messageKinds } from "#features/messaging/kinds/message-kinds.ts";
import type { MediaKind } from "#records/message.ts";

/** What a message is called when a person is reported. */
export function reportKindOf(kind: MediaKind): string {
  return messageKinds[kind].reportedAs;
}

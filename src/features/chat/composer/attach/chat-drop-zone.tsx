/*
 * Wraps the general drop area for one conversation, switching it on only where the user may write
 * and naming the contact in its label.
 */
import type { ComponentProps } from "react";
import { DropZoneArea } from "#features/media/composing/drop-zone-area.tsx";
import { type Conversation, isFocus } from "#records/conversation.ts";
import { shownName } from "#records/shown-name.ts";
import { useApp } from "#ui/app-scope.tsx";
import { canWriteIn } from "../../banners/banner-texts.ts";

/**
 * Callers can't pass enabled or label, which matters because their other props are spread last and
 * would win over the ones set here.
 */
type ChatDropZoneProps = Omit<ComponentProps<typeof DropZoneArea>, "enabled" | "label"> & {
  conversation: Conversation;
};

/** For what is to go to this chat, in which the user may write. */
export function ChatDropZone({ conversation, ...zone }: ChatDropZoneProps) {
  const { enabled, name } = useApp((app) => ({
    enabled: !isFocus(conversation.contact) && canWriteIn(app, conversation),
    name: shownName(app.contacts.contactDisplay(conversation.contact)),
  }));
  return <DropZoneArea enabled={enabled} label={["Drop to send to {0}", name]} {...zone} />;
}

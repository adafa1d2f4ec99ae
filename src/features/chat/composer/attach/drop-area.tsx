import type { ReactNode } from "react";
import { DropZoneArea } from "#features/media/composing/drop-zone-area.tsx";
import { isFocus } from "#records/conversation.ts";
import { shownName } from "#records/shown-name.ts";
import { useApp } from "#ui/app-scope.tsx";
import { canWriteIn } from "../../banners/banner-texts.ts";
import { useVisitState } from "../../visit-scope.tsx";
import { useAttach } from "./use-attach.ts";

/** Around the whole conversation: files that are dropped on it are sent. */
export function DropArea({ children }: { children: ReactNode }) {
  const { conversation } = useVisitState();
  const attach = useAttach();
  const { enabled, name } = useApp((app) => ({
    enabled: !isFocus(conversation.contact) && canWriteIn(app, conversation),
    name: shownName(app.contacts.contactDisplay(conversation.contact)),
  }));
  return (
    <DropZoneArea
      enabled={enabled}
      label={["Drop to send to {0}", name]}
      onDrop={(dropped) => attach((roads, gates) => roads.sendDropped(gates, dropped))}
    >
      {children}
    </DropZoneArea>
  );
}

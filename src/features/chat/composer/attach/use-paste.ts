import type { MouseEvent } from "react";
import { isFocus } from "#records/conversation.ts";
import { attempt } from "#ui/attempt.ts";
import { useMenu } from "#ui/over/popups/popup-menu.tsx";
import { useChatPlace, useVisitState } from "../../visit-scope.tsx";
import { useAttach } from "./use-attach.ts";

const entries = [
  { value: "text", label: "Paste", icon: "contentPaste" },
  { value: "media", label: "Paste photo or file", icon: "image" },
] as const;

/** What the message field needs to take photos and files from the clipboard. */
export function usePaste() {
  const { app, conversation, draft } = useVisitState();
  const here = useChatPlace();
  const attach = useAttach();
  const showMenu = useMenu();
  if (isFocus(conversation.contact)) return {};
  return {
    /** The browser's menu takes no items of ours. It stays where there is text, since it has the spelling. */
    onContextMenu(click: MouseEvent<HTMLElement>): void {
      if (draft.text !== "") return;
      click.preventDefault();
      attempt(here, async () => {
        const chosen = await showMenu(click.currentTarget, { name: "Paste", entries });
        if (chosen === "media") attach((roads, gates) => roads.pasteMedia(gates));
        if (chosen === "text") draft.type(await app.program.platform.desk.paste());
      });
    },
  };
}

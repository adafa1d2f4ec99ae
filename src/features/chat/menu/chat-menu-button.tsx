import type { MouseEvent } from "react";
import { attempt } from "#ui/attempt.ts";
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { useMenu } from "#ui/over/popups/popup-menu.tsx";
import { useVisitState } from "../visit-scope.tsx";
import { menuEntries } from "./chat-choices.ts";
import { onMenu } from "./on-menu.ts";

/** Opens the menu of the chat. */
export function ChatMenuButton() {
  const here = usePlace();
  const visit = useVisitState();
  const showMenu = useMenu();

  async function open({ currentTarget }: MouseEvent<HTMLElement>): Promise<void> {
    const entries = menuEntries(visit.app, visit.conversation);
    const chosen = await showMenu(currentTarget, { name: "Chat menu", entries });
    if (chosen) await attempt(here, () => onMenu(here, visit, chosen));
  }

  return (
    <IconButton
      icon="moreVert"
      size={24}
      label="Chat menu"
      aria-haspopup="menu"
      style={{ color: "var(--green)" }}
      onClick={open}
    />
  );
}

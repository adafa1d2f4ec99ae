/*
 * Joins the menu to the open chat: the entries are given as a function rather than a finished
 * list, and the chosen value goes to onMenu with the visit it was offered for.
 */
import { usePlace } from "#ui/over/place-scope.tsx";
import { MenuButton } from "#ui/over/popups/menu-button.tsx";
import { useVisitState } from "../visit-scope.tsx";
import { menuEntries } from "./chat-choices.ts";
import { onMenu } from "./on-menu.ts";

/** Opens the menu of the chat. */
export function ChatMenuButton() {
  const here = usePlace();
  const visit = useVisitState();
  return (
    <MenuButton
      label="Chat menu"
      size={24}
      entries={() => menuEntries(visit.app, visit.conversation)}
      onChosen={(chosen) => onMenu(here, visit, chosen)}
      style={{ color: "var(--green)" }}
    />
  );
}

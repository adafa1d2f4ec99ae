import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { useMenu } from "#ui/over/popups/popup-menu.tsx";
import { useAction } from "#ui/use-action.ts";
import { v4MenuItem } from "../../elements/menu-item.ts";
import { deleteRow, type ProfileMenuRow, v4ProfileMenu } from "./profile-menu.ts";

/** Leads from the user's profile to all else that is theirs. */
export function ProfileMenuButton() {
  const here = usePlace();
  const menu = useMenu();
  const { run } = useAction(async (below: HTMLElement) => {
    const item = (row: ProfileMenuRow, danger = false) =>
      v4MenuItem(row, row.icon, row.label, { danger, testId: `v4-menu-${row.value}` });
    const entries = [
      ...v4ProfileMenu(here.app).map((row) => item(row)),
      "divider" as const,
      item(deleteRow, true),
    ];
    const chosen = await menu(below, { name: "Menu", entries });
    if (chosen && !here.gone) await chosen.open(here);
  });
  return (
    <IconButton
      icon="menu"
      size={24}
      label="Menu"
      data-testid="v4-profile-menu"
      onClick={({ currentTarget }) => run(currentTarget)}
    />
  );
}

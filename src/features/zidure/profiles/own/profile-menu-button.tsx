/*
 * Turns the rows of the profile menu into the entries of a popup, with deletion set apart below a
 * divider, and opens the chosen row from the place where the button stands.
 */
import { usePlace } from "#ui/over/place-scope.tsx";
import { MenuButton } from "#ui/over/popups/menu-button.tsx";
import { v4MenuItem } from "../../elements/menu-item.ts";
import { deleteRow, type ProfileMenuRow, v4ProfileMenu } from "./profile-menu.ts";

/**
 * The row itself is the item's value, so the choice comes back with its own way to open.
 */
const item = (row: ProfileMenuRow, danger = false) =>
  v4MenuItem(row, row.icon, row.label, { danger, testId: `v4-menu-${row.value}` });

/** Leads from the user's profile to all else that is theirs. */
export function ProfileMenuButton() {
  const here = usePlace();
  return (
    <MenuButton
      icon="menu"
      size={24}
      label="Menu"
      entries={() => [...v4ProfileMenu(here.app).map((row) => item(row)), "divider", item(deleteRow, true)]}
      onChosen={(row) => row.open(here)}
      testId="v4-profile-menu"
    />
  );
}

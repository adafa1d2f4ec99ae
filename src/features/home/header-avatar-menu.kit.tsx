/*
 * Puts a plain person icon into the account menu as its avatar.
 */
import { IconOrb } from "#ui/settings/icon-orb.tsx";
import { HeaderAvatarMenu } from "./header-avatar-menu.tsx";

export function AccountMenu() {
  return (
    <HeaderAvatarMenu>
      <IconOrb name="person" size={36} />
    </HeaderAvatarMenu>
  );
}

/*
 * An exhibit for the kit page: the avatar menu around a person icon.
 */
import { HeaderAvatarMenu } from "./header-avatar-menu.tsx";
import { IconOrb } from "./icon-orb.tsx";

export function AccountMenu() {
  return (
    <HeaderAvatarMenu>
      <IconOrb name="person" size={36} />
    </HeaderAvatarMenu>
  );
}

import { IconOrb } from "#ui/settings/icon-orb.tsx";
import { VelmuraSwitchTile } from "#ui/settings/switch-tile.tsx";

/** Says why it can't be turned on here, to whoever looks for it. */
export function SwitcherPrivacyRow() {
  return (
    <VelmuraSwitchTile
      secondary={<IconOrb name="centerFocusStrong" size={42} />}
      contentPadding={0}
      title="Hide in app switcher"
      subtitle="Blanks the app switcher preview. Screenshots of the open app still work."
      note="Not available on this computer: a browser can’t hide its window there."
      value={false}
    />
  );
}

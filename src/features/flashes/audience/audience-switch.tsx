/*
 * Draws the tile that turns the audience on or off, with a sentence below it that tells who is
 * reached at the moment. A change is written to the shared audience state.
 */
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { IconOrb } from "#ui/settings/icon-orb.tsx";
import { VelmuraSwitchTile } from "#ui/settings/switch-tile.tsx";
import { useAction } from "#ui/use-action.ts";
import { audienceSentence } from "./audience-texts.ts";

/** Whether anybody may see the user's picture and Flashes. Who that is stays as it was. */
export function FlashAudienceSwitch() {
  const { audience } = useAppState().flashes;
  const current = useApp(() => audience.flashAudience);
  // `on` alone is replaced. Mode and picks go along unchanged, so switching off and on again
  // brings back the same list.
  const change = useAction((on: boolean) => audience.setFlashAudience({ ...current, on }));
  return (
    <VelmuraSwitchTile
      title="Avatar & Vazad"
      subtitle={audienceSentence(current)}
      contentPadding={0}
      value={current.on}
      onChanged={change.run}
      secondary={<IconOrb name="autoAwesome" size={42} />}
      testId="flash-audience-switch"
    />
  );
}

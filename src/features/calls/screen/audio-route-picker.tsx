/*
 * Asks the call's routes which sound outputs there are, shows them in a menu sheet and hands the
 * user's choice back to the routes. The sheet's lines don't switch anything themselves: a tap
 * closes the sheet with its option, and the waiting function then sets the route.
 */
import type { PageProps } from "#core/pages.ts";
import { GradientIcon } from "#ui/elements/buttons/gradient.tsx";
import type { IconName } from "#ui/elements/icons/icon.tsx";
import { verbatim } from "#ui/language/lang.ts";
import { useLang } from "#ui/language/lang-scope.tsx";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { lastPress } from "#ui/over/popups/last-press.tsx";
import { SheetLine } from "#ui/over/sheets/sheet-line.tsx";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import type { AudioRoute, AudioRouteOption, AudioRoutes } from "../audio-routes.ts";
import { useCallEnd } from "./use-call-end.ts";

export const routeIcons: Record<AudioRoute, IconName> = {
  earpiece: "volumeDown",
  speaker: "volumeUp",
  headset: "headset",
};

/** Lets the user choose through which output a call is heard. */
export async function showCallAudioRoutePicker(here: Place, routes: AudioRoutes): Promise<void> {
  // Taken before the first wait, as a later press could change where the menu opens.
  const at = lastPress();
  const options = await routes.availableAudioRoutes();
  if (here.gone) return;
  if (options.length === 0) return showVelmuraSnack(here, "No other sound output was found.");
  // Several headsets can be listed, so that route is matched by device too. With headsets "a" and
  // "b" and `routeDeviceId` "b", only "b" is marked; for the speaker, the route alone decides.
  const inUse = options.find(
    ({ id, route }) => route === routes.route && (route !== "headset" || id === routes.routeDeviceId),
  );
  const chosen = await showVelmuraSheet(
    here,
    AudioOutputs,
    { options, inUse },
    { title: "Audio output", menu: true, at },
  );
  // Closed without a choice, the sheet leaves the route as it is.
  if (chosen) await routes.setAudioRoute(chosen);
}

interface AudioOutputsProps extends PageProps<AudioRouteOption> {
  options: readonly AudioRouteOption[];
  inUse: AudioRouteOption | undefined;
}

function AudioOutputs({ options, inUse, close }: AudioOutputsProps) {
  useCallEnd(close);
  const lang = useLang();
  // A headset's label goes through `verbatim`, the others' don't. The check mark compares objects,
  // which works because `inUse` was found in this same list.
  return options.map((option) => (
    <SheetLine
      key={option.id ?? option.route}
      icon={routeIcons[option.route]}
      label={option.route === "headset" ? verbatim(option.label) : option.label}
      trailing={option === inUse && <GradientIcon name="check" size={20} label={lang.tx("In use")} />}
      onTap={() => close(option)}
    />
  ));
}

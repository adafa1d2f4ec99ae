import { lazyView } from "#ui/lazy-view.tsx";
import type { Place } from "#ui/over/place.ts";
import { showVelmuraModal } from "#ui/over/sheets/sheets.tsx";
import { echoesAwareRoute } from "../../front/routes.tsx";

const VoiceEditPage = lazyView(() => import("./voice-editor.tsx"), "VoiceEditPage");
const VoiceEditSheet = lazyView(() => import("./voice-editor.tsx"), "VoiceEditSheet");

/** Opens the user's @handle for changes, or to be made, on a page that has their topics as well. */
export function openVoiceEditScreen(here: Place): Promise<void> {
  return echoesAwareRoute(here, VoiceEditPage, {});
}

/** Opens the user's @handle in a sheet, above whatever they are doing. A tap beside it doesn't throw away what they have typed. */
export function showVoiceEditSheet(here: Place): Promise<void> {
  return showVelmuraModal(here, VoiceEditSheet, {}, { isDismissible: false });
}

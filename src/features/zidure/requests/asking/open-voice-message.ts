import { PublicEcho } from "#records/zidure/public-echo.ts";
import { lazyView } from "#ui/lazy-view.tsx";
import type { Place } from "#ui/over/place.ts";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import { echoesAwareRoute } from "../../front/routes.tsx";
import type { NoteTo } from "./use-note.ts";

const VoiceMessage = lazyView(() => import("./voice-message.tsx"), "VoiceMessage");
const VoiceMessagePage = lazyView(() => import("./voice-message-page.tsx"), "VoiceMessagePage");

/** Lets the user ask the owner of an @handle to talk. `met` is the echo in which they have come across them. */
export function showVoiceMessageSheet(here: Place, target: PublicEcho, met?: string): Promise<void> {
  const title = ["Message {0}", PublicEcho.display(target)] as const;
  return showVelmuraSheet<NoteTo>(here, VoiceMessage, { target, met }, { title });
}

/** Lets the user ask the owner of an @handle to talk, on a page of its own. */
export function openVoiceMessagePage(here: Place, target: PublicEcho, met?: string): Promise<void> {
  return echoesAwareRoute<NoteTo>(here, VoiceMessagePage, { target, met });
}

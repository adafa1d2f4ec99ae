/*
 * Opens the preview of one received request on a route of its own, and loads the code of that
 * screen lazily.
 */
import { lazyView } from "#ui/lazy-view.tsx";
import type { Place } from "#ui/over/place.ts";
import { echoesAwareRoute } from "../front/routes.tsx";
import type { VoiceRequest } from "./voice-request.ts";

const EchoRequestPreviewScreen = lazyView(() => import("./request-preview.tsx"), "EchoRequestPreviewScreen");

export function openEchoRequestPreview(here: Place, request: VoiceRequest): Promise<void> {
  return echoesAwareRoute<{ request: VoiceRequest }>(here, EchoRequestPreviewScreen, { request });
}

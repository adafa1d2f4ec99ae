import { lazyView } from "#ui/lazy-view.tsx";
import type { Place } from "#ui/over/place.ts";
import { echoesFormRoute } from "../../front/routes.tsx";

const V4ProfileSetupPage = lazyView(() => import("./profile-setup-page.tsx"), "V4ProfileSetupPage");

/** Before whatever needs an @handle: lets the user make one, and tells whether they have it. */
export async function showCreateHandle(here: Place): Promise<boolean> {
  const { profile } = here.app.zidure;
  if (!profile.myVoice) await echoesFormRoute(here, V4ProfileSetupPage, {});
  return profile.myVoice !== undefined;
}

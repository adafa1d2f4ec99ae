import { lazyView } from "#ui/lazy-view.tsx";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { echoesAwareRoute } from "../routes.tsx";

const ConsentPage = lazyView(() => import("./consent-page.tsx"), "ConsentPage");

/** Before a link leads to the public side: asks whoever hasn't been there to agree to it. Without that, they are told why nothing opens. */
export async function openConsent(here: Place): Promise<boolean> {
  const { access } = here.app.zidure;
  if (!access.echoConsented && !here.app.orgs.isWorkAccount) await echoesAwareRoute(here, ConsentPage, {});
  if (here.gone) return false;
  if (!access.echoConsented) showVelmuraSnack(here, access.publicGate ?? "", { kind: "error" });
  return access.echoConsented;
}

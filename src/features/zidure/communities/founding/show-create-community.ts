import { lazyView } from "#ui/lazy-view.tsx";
import type { Place } from "#ui/over/place.ts";
import { echoesFormRoute } from "../../front/routes.tsx";

const CreateCommunity = lazyView(() => import("./create-community.tsx"), "CreateCommunity");

/** Lets the user found a community, or change the one of which they are the Conductor. */
export async function showCreateCommunity(here: Place, { edit }: { edit?: string } = {}): Promise<void> {
  if (!here.gone) await echoesFormRoute(here, CreateCommunity, { edit });
}

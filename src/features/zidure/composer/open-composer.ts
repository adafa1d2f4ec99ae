import { lazyView } from "#ui/lazy-view.tsx";
import type { Place } from "#ui/over/place.ts";
import { echoesRoute } from "../front/routes.tsx";
import { showCreateHandle } from "../handle/show-create-handle.ts";
import type { PublicDraftOptions } from "./public-draft.ts";

const V4PublicComposer = lazyView(() => import("./public-composer.tsx"), "V4PublicComposer");

/** Lets the user write a public post, once they have an @handle. True when it was posted. */
export async function openV4Composer(here: Place, options: PublicDraftOptions = {}): Promise<boolean> {
  if (!(await showCreateHandle(here)) || here.gone) return false;
  return (await echoesRoute<PublicDraftOptions, boolean>(here, V4PublicComposer, options)) === true;
}

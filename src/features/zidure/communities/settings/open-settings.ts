import { lazyView } from "#ui/lazy-view.tsx";
import type { Place } from "#ui/over/place.ts";
import { echoesFormRoute } from "../../front/routes.tsx";

const pages = {
  appearance: lazyView(() => import("./appearance-page.tsx"), "AppearancePage"),
  description: lazyView(() => import("./description-page.tsx"), "DescriptionPage"),
  type: lazyView(() => import("./type-page.tsx"), "TypePage"),
  rules: lazyView(() => import("./rules-page.tsx"), "RulesPage"),
};

/** Opens one of the pages on which a Conductor changes how their community presents itself. */
export function openCommunitySettings(
  here: Place,
  page: keyof typeof pages,
  community: string,
): Promise<void> {
  return echoesFormRoute(here, pages[page], { community });
}

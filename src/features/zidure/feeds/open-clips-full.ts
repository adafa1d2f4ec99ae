import { lazyView } from "#ui/lazy-view.tsx";
import type { Place } from "#ui/over/place.ts";
import { echoesRoute } from "../front/routes.tsx";
import type { FeedItem } from "./feed-item.ts";

const V4ClipsFull = lazyView(() => import("./clips-full.tsx"), "V4ClipsFull");

/** Shows a feed one post at a time, beginning with one of them. */
export function openV4ClipsFull(here: Place, items: readonly FeedItem[], first: number): Promise<void> {
  return echoesRoute(here, V4ClipsFull, { items, first });
}

import { HomeTab } from "../feeds/home-tab.tsx";
import { useDesk } from "../front/desk.ts";
import { V4DeskChapters } from "./desk-chapters.tsx";

/** The tab of long posts: shelves where there is room for them, and otherwise a feed. */
export function ChaptersTab() {
  return useDesk().wide ? <V4DeskChapters /> : <HomeTab form="chapter" />;
}

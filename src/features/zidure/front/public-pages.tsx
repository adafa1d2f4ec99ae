/*
 * Describes each tab of the public side once, for both layouts. `PublicHome` walks the map to
 * mount the tabs that were opened, and filters out the `onlyWide` ones for the bar of a narrow
 * window. Insertion order therefore decides the order on screen. Positions in the bar are counted
 * after that filter: Search is fourth in the map but has index 2 there.
 */
import type { ComponentType } from "react";
import type { IconName } from "#ui/elements/icons/icon.tsx";
import { ChaptersTab } from "../chapters/chapters-tab.tsx";
import { V4CommunitiesSide } from "../communities/desk/communities-side.tsx";
import { V4DeskCommunities } from "../communities/desk/desk-communities.tsx";
import { HomeTab } from "../feeds/home-tab.tsx";
import { V4Notifications } from "../notifications/notifications-tab.tsx";
import { V4ProfileCard } from "../profiles/own/profile-card.tsx";
import { V4Search } from "../search/v4-search.tsx";
import { ProfileTab } from "./profile-tab.tsx";
import { type PublicTab, publicTabs } from "./zidure-front.ts";

interface PublicPage {
  label: string;
  /**
   * The bar picks by position, 0 while idle and 1 when selected, so the order of the pair matters.
   */
  icons: readonly [idle: IconName, selected: IconName];
  Page: ComponentType;
  /** What stands beside its column where there is room. */
  Beside?: ComponentType;
  /** Takes the whole width of a wide window. */
  full?: boolean;
  /** Has no place in the bar of a narrow window. */
  onlyWide?: boolean;
}

/** The tabs in the order of the rail. */
export const publicPages: ReadonlyMap<PublicTab, PublicPage> = new Map<PublicTab, PublicPage>([
  [
    publicTabs.clips,
    {
      label: "Clips",
      icons: ["movieCreationOutlined", "movieCreation"],
      // Created once with the map, so its identity stays the same between renders; a new function
      // each time would make React mount the tab afresh and lose its state.
      Page: () => <HomeTab form="clip" />,
    },
  ],
  [
    publicTabs.chapters,
    {
      label: "Chapters",
      icons: ["menuBookOutlined", "menuBook"],
      Page: ChaptersTab,
      full: true,
    },
  ],
  [
    publicTabs.communities,
    {
      label: "Communities",
      icons: ["groupsOutlined", "groups"],
      Page: V4DeskCommunities,
      Beside: V4CommunitiesSide,
      onlyWide: true,
    },
  ],
  [publicTabs.search, { label: "Search", icons: ["search", "manageSearch"], Page: V4Search }],
  [
    publicTabs.notifications,
    { label: "Notifications", icons: ["notificationsNone", "notifications"], Page: V4Notifications },
  ],
  [
    publicTabs.profile,
    { label: "Profile", icons: ["personOutline", "person"], Page: ProfileTab, Beside: V4ProfileCard },
  ],
]);

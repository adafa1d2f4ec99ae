/*
 * Names the choices by which the notification list can be narrowed, and the words for when it is
 * empty. The rows serve both the filter menu and the sheet for deleting.
 */
import type { IconName } from "#ui/elements/icons/icon.tsx";
import type { NotifKind } from "./notif-entry.ts";

/**
 * Requests can be chosen like a kind but are no kind of entry, so comparing entries with this
 * value finds none.
 */
export type NotifFilter = NotifKind | "requests";

interface FilterRow {
  readonly value: NotifFilter | "all";
  readonly label: string;
  readonly icon: IconName;
}

/**
 * The order here is the order on the screen. The tab keeps "all" as no filter at all, not as this
 * value.
 */
export const notifFilters: readonly FilterRow[] = [
  { value: "all", label: "All", icon: "allInclusive" },
  { value: "mentions", label: "Mentions", icon: "alternateEmail" },
  { value: "likes", label: "Likes", icon: "favoriteBorder" },
  { value: "replies", label: "Replies", icon: "reply" },
  { value: "reposts", label: "Reposts", icon: "repeat" },
  { value: "update", label: "Communities", icon: "groups" },
  { value: "requests", label: "Chat Request", icon: "markChatUnread" },
];

const usual = "Replies, mentions, likes and reposts of your posts show here, newest first.";

/** What will be in a list in which there is nothing yet. That of requests has its own words. */
export const emptyTexts: Readonly<Record<NotifKind | "all", string>> = {
  all: usual,
  update: usual,
  mentions: "When a public post mentions your @handle, it shows here.",
  likes:
    "When a post of yours reaches 10, 50, 100, 500 or 1,000 likes, or is liked in a community, it shows here.",
  replies: "When someone replies under a post of yours, it shows here.",
  reposts: "When someone reposts a post of yours, it shows here.",
};

import type { IconName } from "#ui/elements/icons/icon.tsx";

export interface MessageMenuItem {
  /** The key under which the settings record that the item is switched off. */
  readonly key: string;
  readonly label: string;
  readonly icon: IconName;
}

/** What the user can switch off in the menu of a message, in the order of the switches. */
export const messageMenuItems = [
  { key: "react", label: "Reactions", icon: "emojiEmotions" },
  { key: "reply", label: "Reply", icon: "reply" },
  { key: "copy", label: "Copy", icon: "contentCopy" },
  { key: "edit", label: "Edit", icon: "edit" },
  { key: "forward", label: "Forward", icon: "forward" },
  { key: "focus", label: "Reruv", icon: "centerFocusStrong" },
  { key: "share", label: "Share", icon: "iosShare" },
  { key: "download", label: "Download", icon: "download" },
  { key: "pin", label: "Pin", icon: "pushPinOutlined" },
  { key: "ping", label: "Ping", icon: "notificationsActiveOutlined" },
  { key: "pin_all", label: "Pin for everyone", icon: "pushPin" },
  { key: "info", label: "Message info", icon: "infoOutlined" },
  { key: "evidence", label: "Export as evidence", icon: "gavel" },
  { key: "delete_me", label: "Delete for me", icon: "deleteSweepOutlined" },
  { key: "delete_peer", label: "Delete to Peer", icon: "personRemoveOutlined" },
  { key: "delete_both", label: "Delete to Both", icon: "deleteOutline" },
] as const satisfies readonly MessageMenuItem[];

export type MenuKey = (typeof messageMenuItems)[number]["key"];

export const menuItem = Object.fromEntries<MessageMenuItem>(
  messageMenuItems.map((item) => [item.key, item]),
) as Record<MenuKey, MessageMenuItem>;

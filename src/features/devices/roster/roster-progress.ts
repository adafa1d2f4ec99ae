/**
 * How far this device has got with the people and groups of the account. None before it has asked, or while nobody has
 * answered.
 */
export type RosterProgress =
  typeof justLinked | "has_chats" | "answered" | "groups_asked" | "answered_groups";

/** A device that was just linked asks whatever it has: a message that waited for it may have begun a chat already. */
export const justLinked = "just_linked";

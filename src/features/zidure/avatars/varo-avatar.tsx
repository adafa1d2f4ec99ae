/*
 * Shows a private Varo by its avatar path or, without one, by an orb whose icon and quiet look
 * tell whether it has ended.
 */
import type { Group } from "#records/group.ts";
import { InitialsAvatar } from "#ui/avatars/initials-avatar.tsx";
import { EchoOrb } from "./voice-avatar.tsx";

/** The picture of a private Varo. */
export function VaroAvatar({ group, size }: { group: Pick<Group, "avatarPath" | "ended">; size: number }) {
  const { avatarPath, ended } = group;
  if (avatarPath) return <InitialsAvatar group size={size} avatarPath={avatarPath} />;
  return <EchoOrb icon={ended ? "graphicEq" : "waves"} size={size} quiet={ended} />;
}

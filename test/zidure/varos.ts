import type { AppState } from "#app/app-state.ts";
import { newGid, newGroup } from "#records/group.ts";

/** A private Varo ":::sea_club", of which this account is the Conductor. No screen makes one. Gives the group's id. */
export async function plantVaro(
  { groups, relayAccountId: me = "" }: AppState,
  followers: readonly string[] = [],
): Promise<string> {
  const echo = { hd: "sea_club", k: "first-key", tp: [] };
  const group = newGroup(newGid(), "Sea club", [me, ...followers], [me], 1, me, { echo });
  await groups.inTurn(group.id, () => groups.states.broadcastGroupMeta(group, "create", []));
  return group.id;
}

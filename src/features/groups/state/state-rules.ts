import { day } from "#core/durations.ts";
import { callOnly, type Group, isAdmin, newGroup, normalizeHandle } from "#records/group.ts";
import { isReservedName } from "#records/zidure/reserved-names.ts";
import type { State } from "./state-form.ts";

/** How far a member who is no admin may raise the epoch. Without a limit they could leave no room for any later change. */
export const longestLeap = 1000;

/**
 * An admin may name a far later epoch. After the last number that there is no change would count, and nobody could remove them any more. So
 * none is above the time in milliseconds, which is the same for everybody and always leaves room for the next.
 */
export function isAheadOfTime(epoch: number, now: number): boolean {
  return epoch > now + day;
}

/** Somebody puts the user into a group that they run, and says so themselves. */
export function isLetInAgain({ admins, by, op }: State, sender: string): boolean {
  return op === "add" && by === sender && admins.includes(by);
}

/** The accounts that the state takes out of the group, or out of its admins. */
export function losingRights(group: Group | undefined, { admins, members }: State): string[] {
  const loses = (one: string) => !members.includes(one) || (isAdmin(group, one) && !admins.includes(one));
  return group?.members.filter(loses) ?? [];
}

/** Whether a state only makes its author an admin. Whoever takes over a group may change nothing else. */
export function isMereClaim(group: Group, { admins, by, members, name }: State): boolean {
  return (
    sameSet(members, group.members) &&
    sameSet(admins, [...group.admins, by]) &&
    (!name || name === group.name)
  );
}

/** Whether two lists name the same people. Neither has an entry twice. */
function sameSet(some: readonly string[], others: readonly string[]): boolean {
  return some.length === others.length && some.every((one) => others.includes(one));
}

/** The group with the state's members, admins and epoch, and nothing else of it. */
export function withPeopleOf(group: Group, { admins, members }: State, epoch: number): Group {
  // The history marks admins among the members, so any other would be one only until the next start.
  const running = (admins.length > 0 ? admins : group.admins).filter((admin) => members.includes(admin));
  return { ...group, members, admins: running, epoch };
}

/** The group with all that the state says. A field that it leaves out stays, unless its operation has emptied it. */
export function withAllOf(group: Group, state: State, epoch: number): Group {
  const { av, desc, echo, ended, flags, name, op, pins } = state;
  // What a group is for is settled by its first state. One that a text has begun is no call's, or no list would show the text any more.
  const isNew = group.epoch === 0;
  const rules = flags ?? (op === "polls" || op === "media" ? 0 : group.flags);
  return {
    ...withPeopleOf(group, state, epoch),
    name: name || group.name,
    description: desc ?? group.description,
    ended: group.ended || ended,
    pins: pins ?? (op === "unpin" ? [] : group.pins),
    flags: (rules & ~callOnly) | (group.flags & callOnly),
    echo: echo && (isNew || group.echo) && isHandle(echo.hd) ? { ...echo, v: group.echo?.v } : group.echo,
    photo: av && av.blobId !== group.photo?.blobId ? av : group.photo,
  };
}

/** Whether a text is a handle. Anything else could be a whole sentence, and would stand in notices as Velmura's own. */
function isHandle(text: string): boolean {
  return normalizeHandle(text) === text && !isReservedName(text);
}

/**
 * A group that is first heard of through this state, or that begins anew with it in the chat of an earlier one. `pair` is the user and
 * whoever sent it.
 */
export function groupFrom(
  id: string,
  state: State,
  epoch: number,
  pair: [me: string, sender: string],
  earlier?: Group,
): Group {
  const members = state.members.length > 0 ? state.members : [...new Set(pair)];
  const flags = (state.flags ?? 0) & (earlier?.flags ?? callOnly) & callOnly;
  const begun = newGroup(id, "Group", members, [pair[1]], 0, state.by, { flags });
  return withAllOf(begun, { ...state, members }, epoch);
}

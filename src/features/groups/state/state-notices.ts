/*
 * Turns the difference between a group before and after a change into the lines that its chat
 * shows. noticesOfChange looks the operation up in a map, hands the change to the function found
 * there, and flattens what comes back into a list. Most wording rests on comparing the two groups,
 * so an “add” that added nobody gives no line. noticeOfJoining stands apart, for a group with no
 * earlier state to compare.
 */
import { type Group, noExplicitMedia, pollsAdminsOnly } from "#records/group.ts";
import { shownName } from "#records/shown-name.ts";
import { EchoTopics } from "#records/zidure/topics.ts";
import { silentDaysForClaim } from "../admin/admin-silence.ts";

/** What a member's change has made of a group. */
export interface Change {
  readonly before: Group;
  readonly after: Group;
  /** The account that made it. */
  readonly by: string;
  readonly me: string;
  readonly label: (account: string) => string;
  /** Others came before it that nobody has told of here, so some of those who are gone may have left, or were removed by somebody else. */
  readonly isAfterGap?: boolean;
}

/**
 * A list gives a line for each entry, and `false` gives none.
 */
type Notices = (change: Change, actor: string) => string | string[] | false;

const renamed = ({ after }: Change, actor: string) =>
  `${actor} renamed the group to “${shownName(after.name)}”`;

/**
 * A Map finds nothing but these keys. In a plain object, an op such as “toString” would find an
 * inherited function and never reach `otherwise`.
 */
const noticesByOp = new Map<string, Notices>(
  Object.entries({
    rename: renamed,
    add: ({ after, before, label }, actor) =>
      without(after.members, before.members).map((one) =>
        after.echo ? `${capital(label(one))} followed` : `${actor} added ${label(one)}`,
      ),
    remove: ({ after, before, isAfterGap, label }, actor) =>
      without(before.members, after.members).map((one) =>
        isAfterGap ? `${capital(label(one))} is no longer in the group` : `${actor} removed ${label(one)}`,
      ),
    // The label is already “you” for the user here, so the comparison with `me` is needed for the
    // verb: “You are”, where others have “is”.
    leave: (change, actor) => [
      change.after.echo ? `${actor} unfollowed` : `${actor} left`,
      ...newAdmins(change).map((one) =>
        one === change.me ? "You are now an admin" : `${change.label(one)} is now an admin`,
      ),
    ],
    promote: (change, actor) => newAdmins(change).map((one) => `${actor} made ${change.label(one)} an admin`),
    demote: ({ after, before, label }, actor) =>
      without(before.admins, after.admins).map((one) => `${actor} removed ${label(one)} as admin`),
    claim: (_, actor) =>
      `${actor} took over as admin: no admin had written here for ${silentDaysForClaim} days or more`,
    desc: ({ after }, actor) =>
      after.description ? `${actor} updated the group description` : `${actor} removed the group description`,
    // Ending a group that had ended before gives no line.
    dissolve: ({ after, before }, actor) => after.ended && !before.ended && `${actor} ended the group`,
    avatar: (_, actor) => `${actor} changed the group photo`,
    // An equal count still gives the line, as when one pin takes another's place. Fewer pins than
    // before give none.
    pin: ({ after, before }, actor) => after.pins.length >= before.pins.length && `${actor} pinned a message`,
    unpin: (_, actor) => `${actor} unpinned a message`,
    media: ({ after, before }, actor) =>
      after.flags !== before.flags &&
      (after.flags & noExplicitMedia
        ? `${actor} turned on No explicit media`
        : `${actor} turned off No explicit media`),
    polls: ({ after, before }, actor) =>
      after.flags !== before.flags &&
      (after.flags & pollsAdminsOnly
        ? `${actor} limited polls to admins`
        : `${actor} allowed every member to create polls`),
    echo_topics: ({ after }) => `The Conductor set the topics: ${EchoTopics.labels(after.echo?.tp ?? [])}`,
    echo_key: () => "The Conductor rotated the invite key — older links no longer work",
  } satisfies Record<string, Notices>),
);

/**
 * Takes every op without an entry above, such as “create”. A new name comes first, and a
 * description changed along with it goes unmentioned.
 */
const otherwise: Notices = (change, actor) => {
  const { after, before } = change;
  if (after.name !== before.name) return renamed(change, actor);
  return after.description === before.description
    ? "Group updated"
    : `${actor} updated the group description`;
};

/** What the chat says of a change to a group that was known already. */
export function noticesOfChange(op: string, change: Change): string[] {
  const { by, label, me } = change;
  // The user is “you” within a sentence. The actor begins one and so gets the caller's own label
  // below, or the user's own change would read “you left”.
  const within = { ...change, label: (account: string) => (account === me ? "you" : label(account)) };
  return [(noticesByOp.get(op) ?? otherwise)(within, label(by)) || []].flat();
}

/** The first line in the chat of a group that is new here. Without an actor, the user has made it, on another device. */
export function noticeOfJoining({ echo, members, name }: Group, op: string, actor?: string): string {
  if (echo)
    return `You follow :::${echo.hd} · “${shownName(name)}”. Sealed to its members — nobody outside can read it.`;
  const about = `“${shownName(name)}” · ${members.length} members. End-to-end encrypted, quantum-safe.`;
  if (actor === undefined) return about;
  return op === "add" ? `${actor} added you to ${about}` : `You were added to ${about}`;
}

/** At the beginning of a sentence. */
function capital(label: string): string {
  return label === "you" ? "You" : label;
}

/**
 * The author is left out even if newly an admin: with ann as admin before, ann and bob after, and
 * ann as author, the result is bob alone.
 */
function newAdmins({ after, before, by }: Change): string[] {
  return without(after.admins, [...before.admins, by]);
}

/**
 * The order of the arguments decides the meaning: after without before gives those who came,
 * before without after those who went.
 */
function without(accounts: readonly string[], others: readonly string[]): string[] {
  return accounts.filter((account) => !others.includes(account));
}

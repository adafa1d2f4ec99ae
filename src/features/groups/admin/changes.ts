/*
 * Decides what a user's wish does to a group, without carrying it out: each function takes the
 * group as it stands and gives the fields that change, a sentence that refuses, or undefined.
 * Nothing here is saved or sent. `GroupAdmin` calls `outcomeOf` with a deed, lays the fields over
 * the group, raises the epoch and broadcasts the result. A deed is plain data, a name from `deeds`
 * and its arguments, so the same wish can be judged a second time against a newer group. `create`
 * stands apart, as there is no group yet to act on.
 */
import * as v from "valibot";
import {
  callOnly,
  type Group,
  isAdmin,
  isMember,
  membersExcept,
  mostMembers,
  newGid,
  newGroup,
  noExplicitMedia,
  peopleWithout,
  pollsAdminsOnly,
} from "#records/group.ts";
import { shownName } from "#records/shown-name.ts";
import { readAccountName } from "#records/wire-names.ts";
import { isReservedName, reservedMessage } from "#records/zidure/reserved-names.ts";
import { EchoTopics } from "#records/zidure/topics.ts";
import { type GroupOp, groupDescription, groupName } from "../state/state-form.ts";
import { silentDaysForClaim } from "./admin-silence.ts";

/**
 * A further pin pushes out the oldest one instead of being refused; see `pin`.
 */
const mostPins = 3;
const tooMany = `A group can have up to ${mostMembers} members (including you).`;
const nameless = "Give the group a name.";

/** The user in a group. */
export interface Acting {
  /**
   * The state against which the wish is judged. When a deed is made again this is the newer group,
   * so an outcome must not be kept for later.
   */
  readonly group: Group;
  readonly me: string;
  readonly label: (account: string) => string;
}

interface Change {
  readonly op: GroupOp;
  /**
   * They replace the group's own fields whole, by a spread. A list or an `echo` in here must
   * therefore be complete, not just the part that differs.
   */
  readonly fields: Partial<Group>;
  /**
   * What the chat tells of the change. They are left out when the deed is made again, because the
   * chat has told of it before.
   */
  readonly notices: readonly string[];
  /** Where the log has another name for it than `op`. */
  readonly event?: string;
  /**
   * Goes to the log along with the epoch. The type admits numbers and booleans, so that no account
   * or text gets there this way.
   */
  readonly logged?: Readonly<Record<string, number | boolean>>;
}

/** A change, or why the user can't make it, or nothing where there is neither anything to do nor to say. */
export type Outcome = Change | string | undefined;

/** The group, or why there can't be one. */
export function create(me: string, typedName: string, accounts: readonly string[]): Group | string {
  // Parsing trims: " Choir " becomes "Choir", and a name of blanks becomes empty and is refused
  // below.
  const name = v.parse(groupName, typedName);
  if (!name) return nameless;
  if (isReservedName(name)) return reservedMessage("group name");
  // The user is also passed as an existing member, so naming oneself adds nobody: from ["me"]
  // comes a list of one, which the next line refuses.
  const members = [me, ...newcomers(accounts, [me])];
  if (members.length === 1) return "Pick at least one contact to add.";
  return members.length > mostMembers ? tooMany : newGroup(newGid(), name, members, [me], 1, me);
}

export function rename({ group, me }: Acting, typed: string): Outcome {
  if (!isAdmin(group, me)) return "Only an admin can rename the group.";
  const name = v.parse(groupName, typed);
  if (!name) return nameless;
  // Comes before the check for reserved names, so that a group which already bears such a name can
  // be left as it is without a complaint.
  if (name === group.name) return undefined;
  if (isReservedName(name)) return reservedMessage(group.echo ? "Varo title" : "group name");
  return { op: "rename", fields: { name }, notices: [`You renamed the group to “${shownName(name)}”`] };
}

export function describe({ group, me }: Acting, typed: string): Outcome {
  if (group.ended) return undefined;
  if (!isAdmin(group, me)) return "Only an admin can edit the description.";
  // An empty text is allowed here, unlike an empty name: it removes the description.
  const description = v.parse(groupDescription, typed);
  if (description === group.description) return undefined;
  const notice = description ? "You updated the group description" : "You removed the group description";
  return { op: "desc", fields: { description }, notices: [notice] };
}

/** Sets the group's photo. Without one, it is only asked whether the user may choose it. */
export function setPhoto({ group, me }: Acting, fields: Pick<Group, "photo" | "avatarPath">): Outcome {
  if (group.ended) return undefined;
  if (!isAdmin(group, me)) return "Only an admin can change the group photo.";
  // Without a photo in `fields` this doesn't apply, and a permitted user gets a change with no
  // fields. `groupSetAvatar` relies on that to ask for leave before it uploads anything.
  if (fields.photo && fields.photo.blobId === group.photo?.blobId) return undefined;
  const notice = group.echo ? "You set the Varo's picture" : "You changed the group photo";
  return { op: "avatar", fields, notices: [notice], event: "avatar_set" };
}

/** In a group that only holds a call, everybody may add people, and all are admins. */
export function add({ group, label, me }: Acting, accounts: readonly string[]): Outcome {
  const isCall = (group.flags & callOnly) !== 0;
  // Picks the test first and then applies it. Somebody who has left a call is no member of it and
  // is refused like anybody else.
  if (!(isCall ? isMember : isAdmin)(group, me)) return "Only an admin can add members.";
  const added = newcomers(accounts, group.members);
  if (added.length === 0) return "Those contacts are already members.";
  const members = [...group.members, ...added];
  // The limit counts the present members too: 3 members and 62 newcomers make 65 and are refused
  // as a whole, not cut to fit. A call isn't held to it here.
  if (!isCall && members.length > mostMembers) return tooMany;
  return {
    op: "add",
    fields: { members, admins: isCall ? [...group.admins, ...added] : group.admins },
    notices: added.map((account) => `You added ${label(account)}`),
    logged: { n: added.length },
  };
}

export function remove({ group, label, me }: Acting, member: string): Outcome {
  if (!isAdmin(group, me)) return "Only an admin can remove members.";
  // Leaving has to go through `leave`, which also finds a new admin when the last one goes.
  if (member === me) return "Use “Leave group” to remove yourself.";
  if (!isMember(group, member)) return undefined;
  // Both lists are changed together, or a removed admin would keep their rights without being a
  // member.
  const fields = { members: membersExcept(group, member), admins: adminsExcept(group, member) };
  return { op: "remove", fields, notices: [`You removed ${label(member)}`] };
}

export function promote({ group, label, me }: Acting, member: string): Outcome {
  if (!isAdmin(group, me)) return "Only an admin can promote members.";
  // A stranger must not get into `admins`, and an admin must not stand there twice.
  if (!isMember(group, member) || isAdmin(group, member)) return undefined;
  return {
    op: "promote",
    fields: { admins: [...group.admins, member] },
    notices: [`You made ${label(member)} an admin`],
  };
}

export function demote({ group, label, me }: Acting, admin: string): Outcome {
  if (group.ended) return undefined;
  if (!isAdmin(group, me)) return "Only an admin can change admins.";
  // Asked before the number of admins is, so that demoting somebody who is no admin gives nothing
  // instead of the sentence about the last admin.
  if (!isAdmin(group, admin)) return undefined;
  if (group.admins.length < 2) return "A group needs at least one admin.";
  return {
    op: "demote",
    fields: { admins: adminsExcept(group, admin) },
    notices: [`You removed ${label(admin)} as admin`],
  };
}

/**
 * Needs neither an admin nor a group that goes on: any member may leave, also after the end. If
 * the last admin goes, another member takes their place: with ann, bob and cem, of whom ann is the
 * admin, bob becomes the admin.
 */
export function leave({ group, me }: Acting): Outcome {
  if (!isMember(group, me)) return undefined;
  return {
    op: "leave",
    fields: peopleWithout(group, me),
    notices: [group.echo ? `You unfollowed :::${group.echo.hd}` : "You left the group"],
    logged: group.echo ? { echo: true } : {},
  };
}

export function dissolve({ group, me }: Acting): Outcome {
  if (group.ended) return undefined;
  if (!isAdmin(group, me)) return "Only an admin can end the group.";
  return { op: "dissolve", fields: { ended: true }, notices: ["You ended the group"] };
}

export function claim({ group, me }: Acting, silentDays: number | undefined): Outcome {
  if (group.ended || !isMember(group, me) || isAdmin(group, me)) return undefined;
  // Undefined means that the silence can't be judged, which is not the same as zero days, and it
  // must be caught before the comparison below.
  if (silentDays === undefined)
    return "This device has not held the group long enough to tell whether the admin is gone.";
  if (silentDays < silentDaysForClaim)
    return `An admin wrote here ${silentDays} day(s) ago; a member can take over after ${silentDaysForClaim} silent days.`;
  // The silent admins keep their rights; the claimant is put beside them.
  return {
    op: "claim",
    fields: { admins: [...group.admins, me] },
    notices: [`You took over as admin: no admin had written here for ${silentDays} days`],
    logged: { d: silentDays },
  };
}

export function setNoExplicitMedia({ group, me }: Acting, on: boolean): Outcome {
  if (group.ended) return undefined;
  if (!isAdmin(group, me)) return "Only an admin can change this rule.";
  const flags = withFlag(group, noExplicitMedia, on);
  // Comparing the whole number is enough, as `withFlag` touches no other bit.
  if (flags === group.flags) return undefined;
  const notice = on ? "You turned on No explicit media" : "You turned off No explicit media";
  return { op: "media", fields: { flags }, notices: [notice], event: "media_rule", logged: { on } };
}

export function setPollsAdminsOnly({ group, me }: Acting, on: boolean): Outcome {
  if (group.ended) return undefined;
  if (!isAdmin(group, me)) return "Only an admin can change who creates polls.";
  const flags = withFlag(group, pollsAdminsOnly, on);
  if (flags === group.flags) return undefined;
  const notice = on ? "You limited polls to admins" : "You allowed every member to create polls";
  return { op: "polls", fields: { flags }, notices: [notice], logged: { admins_only: on } };
}

/** Lets somebody follow a private Varo, who has shown its key and becomes a member of it. */
function letFollow({ group, label, me }: Acting, follower: string): Outcome {
  const { echo, ended, members } = group;
  // All refusals here are silent, also the one for lack of rights, unlike in the functions around
  // it.
  if (!echo || ended || !isAdmin(group, me)) return undefined;
  // With 64 members there is no room for one more, so equality is refused too.
  if (isMember(group, follower) || members.length >= mostMembers) return undefined;
  return { op: "add", fields: { members: [...members, follower] }, notices: [`${label(follower)} followed`] };
}

/** Of a private Varo. */
function rotateKey({ group, me }: Acting, key: string): Outcome {
  const { echo, ended } = group;
  if (!echo || ended) return undefined;
  if (!isAdmin(group, me)) return "Only the Conductor can rotate the invite key.";
  // The key comes with the deed and isn't made here. A deed that is made again thus brings the
  // same key, and if the group has it already, nothing is left to do.
  if (echo.k === key) return undefined;
  return {
    op: "echo_key",
    fields: { echo: { ...echo, k: key } },
    notices: ["You rotated the invite key — older links no longer work"],
    event: "key_rotated",
  };
}

/** Of a private Varo. */
export function setTopics({ group, me }: Acting, topics: readonly string[]): Outcome {
  const { echo } = group;
  if (group.ended || !echo) return undefined;
  if (!isAdmin(group, me)) return "Only the Conductor can set the topics.";
  // Unknown topics are dropped, and three are kept at most: " Food", "?", "tech", "money" and
  // "home" give food, tech and money. Only if nothing is left is the user told.
  const tp = EchoTopics.normalize(topics);
  if (tp.length === 0) return "Pick at least one topic.";
  return {
    op: "echo_topics",
    fields: { echo: { ...echo, tp } },
    notices: [`You set the topics: ${EchoTopics.labels(tp)}`],
    event: "topics_set",
    logged: { n: tp.length },
  };
}

export function pin({ group, me }: Acting, wireId: string | undefined, on: boolean): Outcome {
  if (group.ended || !wireId) return undefined;
  if (!isAdmin(group, me)) return "Only an admin can pin messages.";
  // Covers both idle cases at once: pinning what is pinned and unpinning what isn't.
  if (group.pins.includes(wireId) === on) return undefined;
  // New pins go to the end and the last three stay: 1, 2, 3 and then 4 leave 2, 3, 4.
  return on
    ? {
        op: "pin",
        fields: { pins: [...group.pins, wireId].slice(-mostPins) },
        notices: ["You pinned a message"],
      }
    : {
        op: "unpin",
        fields: { pins: group.pins.filter((one) => one !== wireId) },
        notices: ["You unpinned a message"],
      };
}

/**
 * The keys are the names that stand in deeds. Since deeds are kept and made again later, renaming
 * a function here also changes what a kept deed has to say.
 */
const deeds = {
  add,
  claim,
  demote,
  describe,
  dissolve,
  leave,
  letFollow,
  pin,
  promote,
  remove,
  rename,
  rotateKey,
  setNoExplicitMedia,
  setPhoto,
  setPollsAdminsOnly,
  setTopics,
};

type Deeds = typeof deeds;

/** What the user does to a group: the change's name and what it is about, so that it can be kept and made again. */
export type Deed = {
  /**
   * Takes the arguments after `acting` from each function's own signature. A function of another
   * shape would give never and so vanish from the union.
   */
  [Name in keyof Deeds]: Deeds[Name] extends (acting: Acting, ...about: infer About) => Outcome
    ? readonly [Name, ...About]
    : never;
}[keyof Deeds];

export function outcomeOf(acting: Acting, [name, ...about]: Deed): Outcome {
  // Once name and arguments are taken apart, the compiler no longer knows that they belong
  // together, hence the cast. `Deed` has paired them for the caller.
  return (deeds[name] as (acting: Acting, ...about: unknown[]) => Outcome)(acting, ...about);
}

/** In their order, and each once. Members would refuse a state with anything in it that is no account's name. */
function newcomers(accounts: readonly string[], members: readonly string[]): string[] {
  // What can't be read as an account's name becomes an empty list, which `flatMap` drops. The set
  // keeps the first place of each: " a ", "", "me", "b" and "a" give a, me, b, and if "me" is a
  // member, a and b remain.
  const named = new Set(accounts.flatMap((account) => readAccountName(account.trim()) ?? []));
  return [...named].filter((account) => !members.includes(account));
}

function adminsExcept({ admins }: Group, account: string): string[] {
  // Neither caller can empty the list: `remove` keeps the user, who is an admin, and `demote` has
  // made sure that there are two.
  return admins.filter((admin) => admin !== account);
}

function withFlag({ flags }: Group, bit: number, on: boolean): number {
  // With flags 3 and bit 2, switching off gives 1 and switching on leaves 3, so the rule in the
  // other bit stays as it was.
  return on ? flags | bit : flags & ~bit;
}

import { minute } from "#core/durations.ts";
import { type Group, isAdmin, isMember, peopleWithout } from "#records/group.ts";
import type { State } from "./state-form.ts";
import { isMereClaim, longestLeap, withAllOf, withPeopleOf } from "./state-rules.ts";

/** A state that is known to come from its author. */
export interface Heard {
  readonly e: number;
  readonly state: State;
  /** When the relay took it. An own one counts from when it is with everybody, and before that as the last. */
  readonly at: number;
  /** For a "claim": the admins had been silent for long enough when it came. */
  readonly mayClaim?: boolean | undefined;
}

/** A change that counts, and what it has made of the group. */
export interface Counted<One extends Heard = Heard> {
  readonly one: One;
  readonly before: Group;
  readonly after: Group;
}

export interface Standing<One extends Heard = Heard> {
  readonly group: Group;
  /** The state that holds; none while `settled` does. */
  readonly holding: One | undefined;
  /** All that count, in their order. */
  readonly counted: readonly Counted<One>[];
}

/** On the way from the settled group to the present one. */
interface Course<One extends Heard> {
  /** As its last admin has it, who may not have heard yet that somebody has left. */
  readonly group: Group;
  readonly counted: readonly Counted<One>[];
  /** The epochs in which members were last added, as far as that was seen. */
  readonly added: ReadonlyMap<string, number>;
}

/** By so much an earlier change is ahead of one that crosses it. */
const lead = minute;

/**
 * The group after all states since `settled`, in whatever order they are given, and how it came to that. What a later epoch has replaced
 * for a minute is settled, so that nobody can date a state back.
 */
export function groupAfter<One extends Heard>(settled: Group, heard: readonly One[]): Standing<One> {
  let base: Course<One> = { group: settled, counted: [], added: new Map() };
  let open: One[] = [];
  for (const one of [...heard].sort((some, other) => some.at - other.at || some.e - other.e)) {
    const holding = follow(base, open).counted.at(-1)?.one;
    if (holding && open.includes(holding) && one.at - holding.at > lead) {
      const isOpen = ({ e, state }: One) => state.op === "leave" || e >= holding.e;
      base = follow(
        base,
        open.filter(({ e, state }) => state.op === "leave" || e < holding.e),
      );
      open = open.filter(isOpen);
    }
    open.push(one);
  }
  const { added, counted, group } = follow(base, open);
  const leaves = leavesSince(open, added);
  const epoch = Math.max(group.epoch, ...leaves.map(({ e }) => e));
  return {
    group: { ...without(group, leaves), epoch },
    holding: counted.at(-1)?.one,
    counted,
  };
}

/** States by epoch, each only if its author runs the group by then. A leave only takes its author out. */
function follow<One extends Heard>(base: Course<One>, states: readonly One[]): Course<One> {
  let course = base;
  for (;;) {
    const { added, counted, group } = course;
    const leaves = leavesSince(states, added);
    const at = (epoch: number) =>
      without(
        group,
        leaves.filter(({ e }) => e < epoch),
      );
    const next = states.filter((one) => one.e > group.epoch && mayMake(at(one.e), one));
    if (next.length === 0) return course;
    const epoch = Math.min(...next.map(({ e }) => e));
    const before = at(epoch);
    const one = firstOf(
      before,
      next.filter(({ e }) => e === epoch),
    );
    const after = made(before, one);
    const newest = one.state.op === "add" ? one.state.members.at(-1) : undefined;
    const stillOut = leaves.filter(({ state }) => state.by !== newest);
    course = {
      group: after,
      counted: [...counted, { one, before, after: without(after, stillOut) }],
      added: newest === undefined ? added : new Map([...added, [newest, epoch]]),
    };
  }
}

function mayMake(group: Group, { e, mayClaim, state }: Heard): boolean {
  const { admins, by, op } = state;
  if (op === "leave" || state.members.length === 0) return false;
  if (isAdmin(group, by)) return true;
  if (group.epoch === 0) return admins.length === 0 || admins.includes(by);
  if (op !== "claim" || !mayClaim || e - group.epoch > longestLeap) return false;
  return isMember(group, by) && isMereClaim(group, state);
}

function made(group: Group, { e, state }: Heard): Group {
  const isClaim = state.op === "claim" && !isAdmin(group, state.by) && group.epoch > 0;
  return (isClaim ? withPeopleOf : withAllOf)(group, state, e);
}

/**
 * Which of several states of one epoch counts. One is beaten by another that takes its author out of the admins, unless it does the same to
 * the author of that, and came no more than `lead` later.
 */
function firstOf<One extends Heard>(group: Group, tied: readonly One[]): One {
  const takes = (one: One, other: One) => !isAdmin(made(group, one), other.state.by);
  const isBeaten = (one: One) =>
    tied.some((other) => takes(other, one) && (!takes(one, other) || one.at - other.at > lead));
  const standing = tied.filter((one) => !isBeaten(one));
  const rank = ({ state }: One) => group.admins.indexOf(state.by);
  const [first] = (standing.length > 0 ? standing : [...tied]).sort(
    (one, other) => rank(one) - rank(other) || (one.state.signedText < other.state.signedText ? -1 : 1),
  );
  return first as One;
}

/** The states by which somebody has left, and hasn't been added again since. */
function leavesSince<One extends Heard>(states: readonly One[], added: ReadonlyMap<string, number>): One[] {
  return states.filter(({ e, state }) => state.op === "leave" && e > (added.get(state.by) ?? 0));
}

/** Without those who have left. */
function without(group: Group, leaves: readonly Heard[]): Group {
  let rest = group;
  for (const { state } of leaves)
    if (isMember(rest, state.by)) rest = { ...rest, ...peopleWithout(rest, state.by) };
  return rest;
}

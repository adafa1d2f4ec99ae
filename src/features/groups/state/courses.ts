import * as v from "valibot";
import { day } from "#core/durations.ts";
import { Family } from "#core/family.ts";
import { asText } from "#core/json.ts";
import {
  type Group,
  type GroupExit,
  groupConversationId,
  isAdmin,
  isMember,
  type SignedState,
} from "#records/group.ts";
import type { Json } from "#records/message.ts";
import type { Deed } from "../admin/changes.ts";
import { groupAfter, type Heard, type Standing } from "./standing.ts";
import { readState } from "./state-form.ts";
import { longestLeap } from "./state-rules.ts";

/** A state that a group has had lately, or that may still count there. */
export interface Recent extends Heard {
  readonly sig?: string | undefined;
  /** When it came here. */
  readonly came: number;
  /** This device has made it: so many items were to take it to the others, and that is what the user has done. */
  readonly own?: { readonly copies: number; readonly deed?: Deed | undefined } | undefined;
}

/** Something that the user has decided on this device. It is made again when the group lacks it, until somebody undoes it. */
export interface Wish {
  readonly deed: Deed;
  readonly e: number;
  readonly at: number;
}

/** How a group has come to what it is. */
export interface Course {
  readonly settled: Group;
  readonly recent: readonly Recent[];
  readonly wishes: readonly Wish[];
}

/** Whoever was away for longer hears of a change too late to have it crossed. */
const keptFor = 7 * day;
/** A member could send any number of states that never count. */
const mostRecent = 48;
const mostOfOne = 12;

/** Of one group. Each may have 50,000 characters. */
const mostAppointments = 16;

const time = v.number();
const courseForm = v.object({
  settled: v.custom<Group>((value) => Array.isArray((value as Group | undefined)?.members)),
  recent: v.array(
    v.object({
      e: time,
      at: v.nullable(time),
      came: time,
      meta: v.unknown(),
      sig: v.optional(v.string()),
      mayClaim: v.optional(v.boolean()),
      own: v.optional(v.object({ copies: time, deed: v.optional(v.custom<Deed>(Array.isArray)) })),
    }),
  ),
  wishes: v.array(v.object({ deed: v.custom<Deed>(Array.isArray), e: time, at: time })),
});

/** Remembers the latest states of each group, which is what the present one follows from. A group without any is settled. */
export class Courses extends Family {
  readonly #courses = this.untilLock(new Map<string, Course>());

  override async storeOpened(): Promise<void> {
    const { clock, messageStore, storeBoot } = this.app;
    const stored = await messageStore.loadCourses();
    if (!storeBoot.isOpen) return;
    for (const [id, json] of stored) {
      const course = readCourse(json);
      const isOpen = ({ at, came }: Recent) => isUntold(at) || clock.now() - came < keptFor;
      if (course && (course.recent.some(isOpen) || neededLeaves(course).length > 0))
        this.#courses.set(id, this.#folded(course));
      // A full disk refuses this, and the others have to be read all the same.
      else this.app.aside("course_drop_fail", messageStore.keepCourse(id, undefined));
    }
  }

  /** That the user has left is remembered, or anybody who hasn't heard of it would bring the group back. */
  override groupForgotten(groupId: string): void {
    this.#courses.delete(groupId);
    const { groupExits } = this.app.rows;
    const exit = groupExits.get(groupId);
    groupExits.delete(groupId);
    if (exit) this.noteExit(groupId, exit);
  }

  noteExit(id: string, exit: GroupExit): void {
    const { groups, rows } = this.app;
    if (groups.groupOf(id)) rows.groupExits.set(id, exit);
    else if (exit.hasLeft) rows.groupExits.set(id, { ...exit, admins: [] });
  }

  /** The groups of which something is still to be told or made again. */
  get all(): readonly string[] {
    return [...this.#courses.keys()];
  }

  of(group: Group): Course {
    return this.#courses.get(group.id) ?? settledAt(group);
  }

  standingOf(group: Group): Standing<Recent> {
    const { recent, settled } = this.of(group);
    return groupAfter(settled, recent);
  }

  /** Whether an account was in the group, and isn't any more. */
  isFormer(group: Group, account: string): boolean {
    const { recent, settled } = this.of(group);
    const known = [settled, ...recent.map(({ state }) => state)];
    const wasIn = known.some(({ members }) => members.includes(account));
    const isKnown = this.app.rows.formerMembers.get(groupConversationId(group.id))?.has(account) === true;
    return (
      !isMember(group, account) && (isKnown || wasIn || recent.some(({ state }) => state.by === account))
    );
  }

  /** For the user's next change: above all that anybody may have heard. */
  nextEpoch(group: Group): number {
    const { recent, settled } = this.of(group);
    const isKnown = ({ e, state }: Recent) =>
      (isAdmin(group, state.by) || isAdmin(settled, state.by)) && e - group.epoch <= longestLeap;
    return Math.max(group.epoch, ...recent.filter(isKnown).map(({ e }) => e)) + 1;
  }

  /** Whoever was away believes a new admin only once they know who has made them one. */
  override groupChanged(group: Group, before: Group | undefined): void {
    const added = before?.epoch ? group.admins.filter((one) => !isAdmin(before, one)) : [];
    if (!before || added.length === 0) return;
    const { appointments } = this.app.rows;
    const chat = groupConversationId(group.id);
    const states = [group.signed, ...this.of(group).recent.map(signedOf)]
      .flatMap((one) => (one && one.e > before.epoch ? one : []))
      .sort((one, other) => one.e - other.e);
    const known = new Map(appointments.get(chat));
    for (const admin of added) {
      const state = states.find(({ meta }) => readState(meta)?.admins.includes(admin));
      known.delete(admin);
      if (state) known.set(admin, state);
    }
    appointments.set(chat, new Map([...known].slice(-mostAppointments)));
  }

  /** What a member lacks who knows the group as it was in that epoch, as far as it was signed. */
  signedSince(group: Group, since: number): SignedState[] {
    const { epoch, id, signed } = group;
    const course = this.#courses.get(id);
    if (!course) return signed && signed.e > since ? [...this.appointing(id, signed, since), signed] : [];
    const { counted, group: present, holding } = groupAfter(course.settled, course.recent);
    // Without it, whoever didn't believe a takeover believes nothing that follows from it.
    const claims = counted.flatMap(({ one }) => (one.mayClaim && one !== holding ? signedOf(one) : []));
    const leaves = course.recent.filter(
      ({ e, state }) => state.op === "leave" && e <= epoch && !isMember(present, state.by),
    );
    const latest = holding ? signedOf(holding) : course.settled.signed;
    const appointing = latest ? this.appointing(id, latest, since) : [];
    return [...appointing, ...claims, latest, ...leaves.map(signedOf)].flatMap((one) =>
      one && one.e > since ? one : [],
    );
  }

  /** How its author came to run the group, for a member of that epoch. Whoever doesn't know the group yet believes any admin. */
  appointing(id: string, { e, meta }: SignedState, since: number): SignedState[] {
    const state = this.app.rows.appointments.get(groupConversationId(id))?.get(asText(meta.by) ?? "");
    if (!state || since === 0 || state.e <= since || state.e >= e) return [];
    return [...this.appointing(id, state, since), state];
  }

  /** The course as it goes to the disk, and a function that remembers it once it is there. */
  next(id: string, course: Course): { json: Json; remember: () => void } {
    const kept = this.#folded(course);
    return { json: writeCourse(kept), remember: () => void this.#courses.set(id, kept) };
  }

  async keep(id: string, course: Course): Promise<void> {
    const { json, remember } = this.next(id, course);
    await this.app.messageStore.keepCourse(id, json);
    remember();
  }

  /** What was replaced long ago is settled for good, and of what can't count only so much is kept. */
  #folded({ recent, settled, wishes }: Course): Course {
    const now = this.app.clock.now();
    const { counted, holding } = groupAfter(settled, recent);
    const needed = neededLeaves({ recent, settled });
    const isNeeded = (one: Recent) => needed.includes(one);
    const places = new Map(counted.map(({ one }, place) => [one, place]));
    const isOld = ({ at, came }: Recent) => !isUntold(at) && now - came > keptFor;
    const isWaiting = (wish: Wish) => recent.some(({ at, e, own }) => own && e === wish.e && isUntold(at));
    const excess = counted.length - mostRecent / 2;
    const last = counted.findLast(({ one }, place) => one !== holding && (isOld(one) || place < excess));
    const ground = last?.after ?? settled;
    const staying = recent.filter((one) => {
      if (isNeeded(one)) return true;
      if (one.state.op === "leave") return !isOld(one) && !(last && isMember(ground, one.state.by));
      return one.e > ground.epoch && (places.has(one) || !isOld(one));
    });
    const idle = staying.filter((one) => !places.has(one) && !isNeeded(one));
    const dropped = new Set([
      ...idle.slice(0, -mostRecent / 2),
      ...idle.filter(
        (one, place) => idle.slice(place).filter(({ state }) => state.by === one.state.by).length > mostOfOne,
      ),
    ]);
    return {
      settled: ground,
      recent: staying.filter((one) => !dropped.has(one)),
      wishes: wishes.filter((wish) => now - wish.at < keptFor || isWaiting(wish)),
    };
  }
}

/** The user's own, which not everybody has heard of. They may be offline for longer than anything else is kept. */
function isUntold(at: number): boolean {
  return at === Number.POSITIVE_INFINITY;
}

/** The state that holds still lists who has left. Without these, they would be in the group again. */
function neededLeaves({ recent, settled }: Pick<Course, "recent" | "settled">): Recent[] {
  const { group, holding } = groupAfter(settled, recent);
  const { members } = holding?.state ?? settled;
  return recent.filter(
    ({ state: { by, op } }) => op === "leave" && !isMember(group, by) && members.includes(by),
  );
}

/** Gives the wishes for which these states were made their time, once others can hear of them. */
export function renewed(wishes: readonly Wish[], made: readonly Recent[], at: number): readonly Wish[] {
  return wishes.map((wish) => (made.some(({ e }) => e === wish.e) ? { ...wish, at } : wish));
}

/** Of a group without anything open. Its record is changed in place later. */
export function settledAt(group: Group): Course {
  return { settled: { ...group }, recent: [], wishes: [] };
}

export function signedOf({ e, sig, state }: Recent): SignedState | undefined {
  return sig === undefined ? undefined : { e, meta: state.meta, sig };
}

function writeCourse({ recent, settled, wishes }: Course): Json {
  const states = recent.map(({ at, state, ...rest }) => ({
    ...rest,
    at: at < Number.POSITIVE_INFINITY ? at : null,
    meta: state.meta,
  }));
  return { settled, recent: states, wishes };
}

function readCourse(json: Json): Course | undefined {
  const { output, success } = v.safeParse(courseForm, json);
  if (!success) return undefined;
  const recent = output.recent.flatMap(({ at, meta, ...rest }): Recent[] => {
    const state = readState(meta);
    return state ? [{ ...rest, at: at ?? Number.POSITIVE_INFINITY, state }] : [];
  });
  return { ...output, recent };
}

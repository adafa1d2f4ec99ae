import { type Group, isAdmin, isMember } from "#records/group.ts";
import type { Wish } from "../state/courses.ts";
import type { Counted, Heard } from "../state/standing.ts";
import { type Acting, type Deed, outcomeOf } from "./changes.ts";

/** The group isn't as the user wanted it, whether or not they may still change it. */
export function isLacking(acting: Acting, deed: Deed): boolean {
  const { group, me } = acting;
  const asAdmin: Group = {
    ...group,
    members: isMember(group, me) ? group.members : [...group.members, me],
    admins: isAdmin(group, me) ? group.admins : [...group.admins, me],
  };
  return typeof outcomeOf({ ...acting, group: asAdmin }, deed) === "object";
}

const ops: Partial<Record<Deed[0], readonly string[]>> = {
  rename: ["rename"],
  describe: ["desc"],
  setPhoto: ["avatar"],
  setNoExplicitMedia: ["media"],
  setPollsAdminsOnly: ["polls"],
  setTopics: ["echo_topics"],
  rotateKey: ["echo_key"],
};

/**
 * Whoever made this change meant to undo the deed, and didn't just not know of it. `others` are the states that the user hasn't made
 * themselves since.
 */
export function isUndoing(
  { after, before, one: { e, state } }: Counted,
  deed: Deed,
  others: readonly Heard[],
): boolean {
  const only = (accounts: readonly string[], left: readonly string[], about: string | undefined) => {
    const gone = accounts.filter((account) => !left.includes(account));
    return gone.length === 1 && gone[0] === about;
  };
  switch (deed[0]) {
    case "add":
    case "letFollow":
      return state.op === "remove" && only(before.members, after.members, [deed[1]].flat()[0]);
    case "remove": {
      if (state.op !== "add") return false;
      if (state.members.at(-1) === deed[1]) return true;
      // Some programs add several in one step, former members among them, who stand at the end or before the others.
      const lists = others.flatMap((other) => (other.e < e ? other.state.members : []));
      const known = new Set([...before.members, ...lists]);
      const added = state.members.slice(state.members.findLastIndex((member) => known.has(member)) + 1);
      return added.includes(deed[1]);
    }
    case "promote":
      return state.op === "demote" && only(before.admins, after.admins, deed[1]);
    case "demote":
      return state.op === "promote" && state.admins.at(-1) === deed[1];
    case "pin": {
      const [wire = "", on] = deed.slice(1) as [string | undefined, boolean];
      const isUndone = before.pins.includes(wire) === on && after.pins.includes(wire) !== on;
      // The oldest makes room for a fourth one.
      const isMeant = state.op === "unpin" || after.pins.length === before.pins.length;
      return isUndone && (on ? isMeant : state.op === "pin");
    }
    default:
      return ops[deed[0]]?.includes(state.op) === true;
  }
}

/** The user's wishes with what they have just done, in the place of what they wanted before. */
export function wishesWith(
  wishes: readonly Wish[],
  deed: Deed | undefined,
  when: Omit<Wish, "deed">,
): readonly Wish[] {
  if (!deed || deed[0] === "leave") return wishes;
  // Each alone, since somebody may have to be added again who has left.
  const deeds: Deed[] = deed[0] === "add" ? deed[1].map((account) => ["add", [account]]) : [deed];
  const decided = new Set(deeds.map(matterOf));
  if (deed[0] === "remove") decided.add(`admin ${deed[1]}`);
  return [
    ...wishes.filter((wish) => !decided.has(matterOf(wish.deed))),
    ...deeds.map((one) => ({ deed: one, ...when })),
  ];
}

/** Of two deeds in one matter, the later one counts. */
function matterOf([name, about]: Deed): string {
  if (name === "add" || name === "remove" || name === "letFollow") return `member ${about}`;
  if (name === "promote" || name === "demote") return `admin ${about}`;
  return name === "pin" ? `pin ${about}` : name;
}

import type { Store } from "../../server/disk/store.ts";
import type { CommunityRow } from "./community-row.ts";

export interface MemberRow {
  readonly n: number;
  readonly community: string;
  /** The key by which they are known there. */
  readonly mark: string;
  /** The key to which the community's keys are sealed for them. */
  readonly box: string;
  readonly role: "member" | "co" | "conductor";
  readonly state: "requested" | "paid" | "active" | "declined" | "removed" | "left";
  /** When they asked or paid. */
  readonly since: number;
  readonly note: string;
  /** A JSON list: who they are, sealed to each of the staff. */
  readonly who: string;
  readonly plan: string | null;
  /** What they paid for it, in Velm. */
  readonly price: number | null;
  readonly until: number | null;
  /** Until when they can't post; 0 for no end. */
  readonly blocked: number | null;
}

/** Whoever is new has nothing else. */
const usual = {
  role: "member",
  note: "",
  who: "[]",
  plan: null,
  price: null,
  until: null,
  blocked: null,
} as const;

/** Who is in which community, and as what. */
export class Roster {
  constructor(private readonly store: Store) {}

  /** By the mark that they have now. */
  member(community: string, mark: string): MemberRow | undefined {
    return this.store.get(
      "SELECT * FROM community_members WHERE community = ? AND mark = ?",
      community,
      mark,
    );
  }

  /** Finds a member by any mark that they have had. */
  known(community: string, mark: string): MemberRow | undefined {
    return this.store.get(
      `SELECT m.* FROM community_marks k JOIN community_members m ON m.n = k.member
        WHERE k.community = ? AND k.mark = ?`,
      community,
      mark,
    );
  }

  in(community: string, state: MemberRow["state"]): MemberRow[] {
    return this.store.all(
      "SELECT * FROM community_members WHERE community = ? AND state = ? ORDER BY n",
      community,
      state,
    );
  }

  count(community: string, state: MemberRow["state"]): number {
    const sql = "SELECT count(*) AS n FROM community_members WHERE community = ? AND state = ?";
    return this.store.get<{ n: number }>(sql, community, state)?.n ?? 0;
  }

  /** Members, and those who have paid for a place. */
  taken(community: string): number {
    return this.count(community, "active") + this.count(community, "paid");
  }

  add(
    member: Pick<MemberRow, "community" | "mark" | "box" | "state" | "since"> & Partial<MemberRow>,
  ): MemberRow {
    const { lastId } = this.store.run(
      `INSERT INTO community_members (community, mark, box, role, state, since, note, who)
        VALUES (?, ?, ?, 'member', 'requested', 0, '', '[]')`,
      member.community,
      member.mark,
      member.box,
    );
    return this.set({ ...usual, ...member, n: lastId }, {});
  }

  set(member: MemberRow, change: Partial<Omit<MemberRow, "n" | "community">>): MemberRow {
    const next = { ...member, ...change };
    const { blocked, box, community, mark, n, note, plan, price, role, since, state, until, who } = next;
    this.store.run(
      `UPDATE community_members SET mark = ?, box = ?, role = ?, state = ?, since = ?, note = ?, who = ?, plan = ?,
        price = ?, until = ?, blocked = ? WHERE n = ?`,
      mark,
      box,
      role,
      state,
      since,
      note,
      who,
      plan,
      price,
      until,
      blocked,
      n,
    );
    this.store.run(
      "INSERT OR IGNORE INTO community_marks (community, mark, member) VALUES (?, ?, ?)",
      community,
      mark,
      n,
    );
    this.#recount(community);
    return next;
  }

  forget({ community, n }: MemberRow): void {
    this.store.run("DELETE FROM community_members WHERE n = ?", n);
    this.#recount(community);
  }

  /** Lets go of somebody who isn't in any more. A block doesn't end by leaving and coming back. */
  release(member: MemberRow, now: number): void {
    if (isBlocked(member, now)) {
      this.dropWraps(member);
      this.set(member, { ...usual, blocked: member.blocked, state: "left" });
    } else this.forget(member);
  }

  wrap({ n }: MemberRow, epoch: number, wrapped: string): void {
    this.store.run(
      "INSERT OR REPLACE INTO community_wraps (member, epoch, wrapped) VALUES (?, ?, ?)",
      n,
      epoch,
      wrapped,
    );
  }

  wrapsOf({ n }: MemberRow): { epoch: number; wrapped: string }[] {
    return this.store.all("SELECT epoch, wrapped FROM community_wraps WHERE member = ? ORDER BY epoch", n);
  }

  /** For whoever may no longer read. */
  dropWraps({ n }: MemberRow): void {
    this.store.run("DELETE FROM community_wraps WHERE member = ?", n);
  }

  /** The directory is in the order of this. */
  #recount(community: string): void {
    this.store.run("UPDATE echoes SET reach = ? WHERE id = ?", this.count(community, "active"), community);
  }
}

/** Whether somebody's paid time is over. In a community that became free, only time that came with a code ends. */
export function isLapsed(
  { plan, state, until }: MemberRow,
  { isPaid }: Pick<CommunityRow, "isPaid">,
  now: number,
): boolean {
  return state === "active" && until !== null && until <= now && (isPaid || plan === "code");
}

export function isBlocked({ blocked }: MemberRow, now: number): boolean {
  return blocked !== null && (blocked === 0 || blocked > now);
}

/** The Conductor stands above all, and a co-Conductor only above plain members. */
export function outranks(one: MemberRow, other: MemberRow): boolean {
  return other.role !== "conductor" && (one.role === "conductor" || other.role === "member");
}

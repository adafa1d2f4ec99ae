/*
 * Reads a community out of its two tables and shapes it into the answer that clients get.
 * communityRow joins the echo's columns with the community's own and derives isPaid; describe
 * takes such a row, turns its numbers and texts into booleans, lists and dates, and puts the
 * digest from versionOf among them. Nothing here writes.
 */
import { b64u, utf8 } from "#crypto/primitives/encoding.ts";
import { sha256 } from "#crypto/primitives/primitives.ts";
import type { Store } from "../../server/disk/store.ts";
import type { Fields } from "../../server/requests/calls.ts";
import { iso } from "../../server/times.ts";
import { listed } from "../shelf.ts";

/**
 * Flags arrive as numbers, and pins and topics as one text each, which describe takes apart with
 * listed.
 */
interface StoredRow {
  readonly id: string;
  readonly handle: string;
  readonly title: string;
  readonly blurb: string;
  readonly conductor: string;
  readonly closed: number;
  readonly topics: string;
  readonly avatar: string | null;
  readonly created: number;
  readonly posts: number;
  readonly reach: number;
  readonly hidden: number;
  readonly adult: number;
  readonly rules: string;
  readonly once: number | null;
  readonly month: number | null;
  readonly year: number | null;
  readonly epoch: number;
  readonly rekey: number;
  readonly pins: string;
  readonly invite: string | null;
  readonly banner: string | null;
}

export interface CommunityRow extends StoredRow {
  readonly isPaid: boolean;
}

/** Pictures can be large, so they are only read where they are asked for. */
const columns = `e.id, e.handle, e.title, e.blurb, e.conductor, e.closed, e.topics, e.avatar, e.created, e.posts, e.reach,
  e.hidden, e.adult, c.rules, c.once, c.month, c.year, c.epoch, c.rekey, c.pins, c.invite, c.banner`;

/**
 * The inner join needs both rows, so an id that has only an echo gives undefined, just as an
 * unknown id does.
 */
export function communityRow(store: Store, id: string): CommunityRow | undefined {
  const row = store.get<StoredRow>(
    `SELECT ${columns} FROM communities c JOIN echoes e ON e.id = c.id WHERE c.id = ?`,
    id,
  );
  // Only null means no price: a stored 0 in any of the three still makes the community paid.
  return row && { ...row, isPaid: [row.once, row.month, row.year].some((price) => price !== null) };
}

/** The version of a community's settings, which is another one after each change of what the staff decides. */
export function versionOf(row: CommunityRow): string {
  const { adult, blurb, hidden, month, once, pins, rules, title, topics, year } = row;
  // The order of this array is part of the digest, so moving an entry would give communities a new
  // version with no setting changed. Counts, pictures, epoch and closed are left out and change
  // without touching the version.
  const decided = [adult, blurb, hidden, month, once, pins, rules, title, topics, year];
  return b64u(sha256(utf8(JSON.stringify(decided)))).slice(0, 22);
}

/** A community as everybody sees it who may find it. */
export function describe(row: CommunityRow, mostMembers: number): Fields {
  // A null avatar or banner spreads to nothing, so its field is absent from the answer rather than
  // null.
  const { avatar, banner, month, once, year } = row;
  return {
    id: row.id,
    kind: "community",
    handle: row.handle,
    title: row.title,
    blurb: row.blurb,
    rules: row.rules,
    listing: row.hidden ? "hidden" : "open",
    join: row.isPaid ? "paid" : "free",
    conductor: row.conductor,
    ...(avatar && { avatar }),
    ...(banner && { banner }),
    prices: { once, month, year },
    members: row.reach,
    member_cap: mostMembers,
    key_epoch: row.epoch,
    rekey: row.rekey === 1,
    version: versionOf(row),
    adult: row.adult === 1,
    closed: row.closed === 1,
    pins: listed(row.pins),
    topics: listed(row.topics),
    posts: row.posts,
    reach: row.reach,
    created: iso(row.created),
  };
}

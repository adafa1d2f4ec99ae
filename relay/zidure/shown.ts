import { EchoFormLimits } from "#records/zidure/form-limits.ts";
import type { Store } from "../server/disk/store.ts";
import type { Fields } from "../server/requests/calls.ts";
import { iso } from "../server/times.ts";
import { type EchoRow, halfLife, listed, type PostRow, type Shelf } from "./shelf.ts";

/** A post with what is known of its poster. */
export interface ShownRow extends PostRow {
  live: number | null;
  pav: string | null;
  pph: string | null;
  voice_id: string | null;
  voice_handle: string;
  voice_title: string;
  voice_pav: string;
  voice_avatar: string | null;
  voice_verified: string | null;
}

type VoiceRow = Pick<EchoRow, "id" | "handle" | "title" | "pav" | "avatar" | "verified">;

/** Begins each query for posts that are shown. `p` is the post. */
export const shownPosts = `SELECT p.*, m.posts AS live, m.pav, m.pph, v.id AS voice_id, v.handle AS voice_handle,
  v.title AS voice_title, v.pav AS voice_pav, v.avatar AS voice_avatar, v.verified AS voice_verified
  FROM posts p
  LEFT JOIN members m ON m.echo = p.echo AND m.pn = p.pn
  LEFT JOIN echoes v ON v.conductor = p.pn AND v.kind = 'voice'`;

/** How much text of posts an answer has that everybody fetches, or nobody with a slow line ever could. */
const mostText = 1_000_000;

/**
 * Posts by their numbers, until there is so much text of them. What comes after that isn't even read: some thousands of the
 * longest have more than the relay's memory.
 */
export function* readPosts(store: Store, found: Iterable<{ n: number }>): Iterable<ShownRow> {
  let text = 0;
  for (const { n } of found) {
    const row = store.get<ShownRow>(`${shownPosts} WHERE p.n = ?`, n);
    if (!row) continue;
    yield row;
    text += JSON.stringify(row.body).length;
    if (text > mostText) return;
  }
}

const badges = [
  [500, "platinum"],
  [100, "gold"],
  [25, "silver"],
  [3, "bronze"],
] as const;

/** Whoever owns a profile may appoint any number of keys, and everybody who finds it is told of them. */
const mostModerators = 200;

/** Of a quoted post, only so much comes with the one that quotes it. */
const quotedLength = 1000;

const forms = Object.fromEntries(
  ["clip", "chapter"].map((form) => {
    const { chars, videoSeconds, voiceSeconds } = EchoFormLimits.of(undefined, form);
    return [form, { chars, voice_s: voiceSeconds, video_s: videoSeconds }];
  }),
);

/** The badge for so many live posts in an echo. */
export function badgeOf(posts: number): string | undefined {
  return badges.find(([least]) => posts >= least)?.[1];
}

/** Writes records as they travel. */
export class Shown {
  #echoes = new Map<string, Fields | undefined>();

  constructor(
    private readonly shelf: Shelf,
    private readonly now: number,
    private readonly communityOf: (id: string) => Fields,
  ) {}

  echo(row: EchoRow): Fields {
    if (row.kind === "community") return this.communityOf(row.id);
    const mods = this.shelf.store.all<{ pn: string }>(
      `SELECT pn FROM members WHERE echo = ? AND mod LIMIT ${mostModerators}`,
      row.id,
    );
    return {
      id: row.id,
      kind: row.kind,
      handle: row.handle,
      title: row.title,
      blurb: row.blurb,
      conductor: row.conductor,
      half_life_days: halfLife,
      closed: row.closed === 1,
      posts: row.posts,
      reach: row.reach,
      review: row.review,
      pending: row.pending,
      topics: listed(row.topics),
      created: iso(row.created),
      line: JSON.parse(row.line),
      mods: mods.map(({ pn }) => pn),
      forms,
      verified: row.verified,
      ...(row.avatar && { avatar: row.avatar }),
      ...(row.last_post !== null && { last_post: row.last_post }),
      ...(row.box && { box: row.box }),
      ...(row.box_sig && { box_sig: row.box_sig }),
      ...(row.pav && { pav: row.pav }),
      ...(row.kind === "voice" && { dm: row.dm === 1 }),
    };
  }

  /** The owner of a profile, as posts and lists name them. */
  voice({ avatar, handle, id, pav, title, verified }: VoiceRow): Fields {
    return { id, handle, title, ver: verified, ...(pav && { pav }), ...(avatar && { avatar }) };
  }

  post(row: ShownRow, { quoted = false } = {}): Fields {
    const isOver = row.expires !== null && row.expires <= this.now;
    // A community's post is opened where it is. Elsewhere it is only named.
    const [body, media] = isOver || row.kind === "sealed" ? ["", []] : [row.body, listed(row.media)];
    const [tags, at] = isOver ? [[], []] : [listed(row.tags), listed(row.at)];
    const badge = badgeOf(row.live ?? 0);
    return {
      id: row.id,
      parent: row.parent,
      pn: row.pn,
      body,
      amp: row.amp,
      views: row.views,
      reverbs: row.reverbs,
      removed: row.status === "removed",
      status: row.status === "removed" ? "live" : row.status,
      media,
      has_link: /https?:\/\//i.test(body),
      resounds: row.resounds,
      hype: row.hype,
      tags,
      at,
      created: row.created,
      kind: row.kind,
      form: row.form,
      ...(row.title && !isOver && { title: row.title }),
      ...(badge && { badge }),
      ...(row.pav && { pav: row.pav }),
      ...(row.pph && { pph: row.pph }),
      ...(row.expires !== null && { expires: row.expires }),
      ...(row.voice_id && { voice: this.#posterOf(row, row.voice_id) }),
      ...(row.ref_kind && { ref: { kind: row.ref_kind, echo: row.ref_echo, id: row.ref_id } }),
      ...(!quoted && this.#refPost(row)),
    };
  }

  /** A post with the echo that it is in. Nothing once that is gone. */
  card(row: ShownRow, { quoted = false } = {}): Fields | undefined {
    const echo = this.#ofCard(row.echo);
    return echo && { ...this.post(row, { quoted }), ...this.#answeredBy(row), echo };
  }

  cards(rows: readonly ShownRow[]): Fields[] {
    return rows.map((row) => this.card(row)).filter((card) => card !== undefined);
  }

  /** Who wrote what a reply answers, since a card comes without the rest of its thread. */
  #answeredBy({ echo, parent }: ShownRow): Fields | undefined {
    if (parent === null) return undefined;
    const row = this.shelf.store.get<ShownRow>(`${shownPosts} WHERE p.echo = ? AND p.id = ?`, echo, parent);
    if (!row) return undefined;
    const voice = row.voice_id && this.#posterOf(row, row.voice_id);
    return { answered: { parent: row.parent, pn: row.pn, ...(voice && { voice }) } };
  }

  #posterOf(row: ShownRow, id: string): Fields {
    return this.voice({
      id,
      handle: row.voice_handle,
      title: row.voice_title,
      verified: row.voice_verified,
      pav: row.voice_pav,
      avatar: row.voice_avatar,
    });
  }

  #ofCard(id: string): Fields | undefined {
    if (!this.#echoes.has(id)) {
      const row = this.shelf.echo(id);
      const { avatar, closed, conductor, handle, kind, pav, title, topics, verified } =
        row ?? ({} as EchoRow);
      const echo = row && {
        id,
        handle,
        title,
        conductor,
        half_life_days: halfLife,
        closed: closed === 1,
        kind,
        verified,
        topics: listed(topics),
        ...(avatar && { avatar }),
        ...(pav && { pav }),
      };
      this.#echoes.set(id, echo);
    }
    return this.#echoes.get(id);
  }

  #refPost({ ref_echo, ref_id }: ShownRow): Fields | undefined {
    if (!ref_id || !ref_echo) return undefined;
    const row = this.shelf.store.get<ShownRow>(
      `${shownPosts} WHERE p.echo = ? AND p.id = ? AND p.status = 'live'`,
      ref_echo,
      ref_id,
    );
    const card = row && this.shelf.isForAll(row) ? this.card(row, { quoted: true }) : undefined;
    if (!card) return undefined;
    const body = String(card.body);
    if (body.length <= quotedLength) return { ref_post: card };
    // No character is cut in two.
    return {
      ref_post: { ...card, body: body.slice(0, quotedLength).replace(/[\ud800-\udbff]$/, ""), cut: true },
    };
  }
}

import { day } from "#core/durations.ts";
import { mostFlashbacks } from "#records/zidure/public-post.ts";
import type { Store } from "../server/disk/store.ts";

export interface EchoRow {
  id: string;
  kind: string;
  handle: string;
  title: string;
  blurb: string;
  conductor: string;
  box: string | null;
  box_sig: string | null;
  line: string;
  pav: string;
  dm: number;
  closed: number;
  review: string;
  topics: string;
  lists_hidden: number;
  verified: string | null;
  created: number;
  posts: number;
  reach: number;
  pending: number;
  last_post: number | null;
  avatar: string | null;
  hidden: number;
  adult: number;
}

export interface PostRow {
  n: number;
  echo: string;
  id: string;
  parent: string | null;
  pn: string;
  sig: string;
  body: string;
  title: string;
  kind: string;
  form: string;
  media: string;
  tags: string;
  at: string;
  ref_kind: string | null;
  ref_echo: string | null;
  ref_id: string | null;
  created: number;
  /** The higher, the further up in the feed. */
  rank: number;
  expires: number | null;
  wiped: number;
  status: string;
  amp: number;
  views: number;
  reverbs: number;
  resounds: number;
  hype: number;
  dislikes: number;
  reports: number;
  /** Of a community's posts: which key opens them, what their author is committed to, and whether that key is public. */
  epoch: number | null;
  fc: string | null;
  open: number;
}

type Words = Pick<PostRow, "n" | "title" | "body" | "form">;

export interface MemberRow {
  mod: number;
  muted: number;
  posts: number;
  amps: number;
  reverbs: number;
  pav: string | null;
  pph: string | null;
}

/** Days in which a post's likes count for half as much. */
export const halfLife = 7;
/** Somebody spends one of three in a week for it, so it weighs more than a like. */
const hypeWeight = 10;
/** So many characters are taken from the index at once when a profile is deleted. The rest goes with the next sweep. */
const mostForgotten = 200_000;

/** A picture can be large, so it's only read where it is asked for. */
const echoColumns = `id, kind, handle, title, blurb, conductor, box, box_sig, line, pav, dm, closed, review, topics,
  lists_hidden, verified, created, posts, reach, pending, last_post, avatar, hidden, adult`;

/** Whoever takes an @handle is told that nobody finds it by searching before they post. */
const isListed = "NOT hidden AND (kind <> 'voice' OR posts > 0)";

/** Posts and what follows from them: counts, hashtags, words that can be searched for, and notices. */
export class Shelf {
  constructor(readonly store: Store) {}

  echo(id: string): EchoRow | undefined {
    return this.store.get(`SELECT ${echoColumns} FROM echoes WHERE id = ?`, id);
  }

  echoNamed(handle: string): EchoRow | undefined {
    return this.store.get(`SELECT ${echoColumns} FROM echoes WHERE handle = ?`, handle);
  }

  voiceOf(key: string): EchoRow | undefined {
    return this.store.get(`SELECT ${echoColumns} FROM echoes WHERE conductor = ? AND kind = 'voice'`, key);
  }

  mostFollowed(count: number): EchoRow[] {
    return this.store.all(
      `SELECT ${echoColumns} FROM echoes WHERE NOT closed AND ${isListed} ORDER BY reach DESC LIMIT ?`,
      count,
    );
  }

  /** The one with this handle first, and then those whose handle or title has what the index is asked for. */
  echoesNamed(handle: string, match: string, count: number): EchoRow[] {
    const found = this.store.all<{ id: string }>(
      `SELECT id FROM echoes WHERE handle = ? AND ${isListed}
        UNION ALL SELECT names.id FROM names JOIN echoes ON echoes.rowid = names.rowid
          WHERE names MATCH ? AND ${isListed} LIMIT ?`,
      handle,
      match,
      count,
    );
    return [...new Set(found.map(({ id }) => id))]
      .map((id) => this.echo(id))
      .filter((echo) => echo !== undefined);
  }

  post(echo: string, id: string): PostRow | undefined {
    return this.store.get("SELECT * FROM posts WHERE echo = ? AND id = ?", echo, id);
  }

  /** One after another: all that somebody has posted may be more than the relay's memory. */
  *each(found: Iterable<{ n: number }>): Iterable<PostRow> {
    for (const { n } of found) {
      const post = this.store.get<PostRow>("SELECT * FROM posts WHERE n = ?", n);
      if (post) yield post;
    }
  }

  livePost(echo: string, id: string): PostRow | undefined {
    const post = this.post(echo, id);
    return post?.status === "live" ? post : undefined;
  }

  /** Whether a post may be shown outside of where it is. Only an open community's are, and none for adults. */
  isForAll({ echo, kind, open, parent }: PostRow): boolean {
    if (kind !== "sealed") return true;
    const { adult, hidden } = this.echo(echo) ?? {};
    return open === 1 && parent === null && adult === 0 && hidden === 0;
  }

  member(echo: string, pn: string): MemberRow | undefined {
    return this.store.get(
      "SELECT mod, muted, posts, amps, reverbs, pav, pph FROM members WHERE echo = ? AND pn = ?",
      echo,
      pn,
    );
  }

  /** Changes what a key is or has in an echo. */
  setMember(
    echo: string,
    pn: string,
    change: string,
    ...values: (string | number | Uint8Array | null)[]
  ): void {
    this.store.run("INSERT OR IGNORE INTO members (echo, pn) VALUES (?, ?)", echo, pn);
    this.store.run(`UPDATE members SET ${change} WHERE echo = ? AND pn = ?`, ...values, echo, pn);
  }

  /** Lets a post wait until a moderator has seen it. */
  hold({ echo, n }: PostRow): void {
    this.store.run("UPDATE posts SET status = 'pending' WHERE n = ?", n);
    this.store.run("UPDATE echoes SET pending = pending + 1 WHERE id = ?", echo);
  }

  /** Shows a post to everybody, and tells whomever it names. */
  publish(post: PostRow, now: number): void {
    const { store } = this;
    this.#endWait(post);
    store.run("UPDATE posts SET status = 'live', created = ? WHERE n = ?", now, post.n);
    store.run("UPDATE echoes SET posts = posts + 1, last_post = ? WHERE id = ?", now, post.echo);
    this.#count(post, 1);
    this.rank(post.n);
    if (isFound(post)) {
      for (const tag of new Set(listed(post.tags).map(hashtagOf)))
        store.run("INSERT INTO hashtags (tag, at, post) VALUES (?, ?, ?)", tag, now, post.n);
      store.run(
        "INSERT INTO words (rowid, title, body, form) VALUES (?, ?, ?, ?)",
        post.n,
        post.title,
        post.body,
        post.form,
      );
    }
    for (const handle of listed(post.at)) {
      const voice = this.echoNamed(handle);
      if (voice?.kind === "voice" && voice.conductor !== post.pn)
        this.notify(voice.id, "mention", post.n, now);
    }
  }

  /** Leaves a post in its thread, without words and media. One that nobody has seen yet doesn't get there. */
  withdraw(post: PostRow): void {
    const { store } = this;
    const wasSeen = post.status === "live";
    if (wasSeen) {
      store.run("UPDATE echoes SET posts = posts - 1 WHERE id = ?", post.echo);
      this.#count(post, -1);
      this.#forgetWords(post);
    }
    this.#endWait(post);
    store.run("DELETE FROM notices WHERE post = ?", post.n);
    store.run("UPDATE posts SET status = ? WHERE n = ?", wasSeen ? "removed" : "rejected", post.n);
    this.#wipe(post);
  }

  /** Takes the words of posts whose day is over, and gives how many they were. */
  endFlashes(now: number, most: number): number {
    const ended = this.store.all<PostRow>(
      "SELECT * FROM posts WHERE expires IS NOT NULL AND NOT wiped AND expires <= ? LIMIT ?",
      now,
      most,
    );
    for (const post of ended) {
      this.#wipe(post);
      this.#forgetFlashes(post.echo, now);
    }
    return ended.length;
  }

  /** Deletes those that their author's devices no longer list, with all that was answered to them. */
  #forgetFlashes(echo: string, now: number): void {
    const forgotten = `WITH RECURSIVE forgotten (n, id) AS (
        SELECT n, id FROM (SELECT n, id FROM posts WHERE echo = ? AND expires <= ? ORDER BY expires DESC LIMIT -1 OFFSET ${mostFlashbacks})
        UNION SELECT p.n, p.id FROM forgotten CROSS JOIN posts p ON p.echo = ? AND p.parent = forgotten.id)
      SELECT n FROM forgotten`;
    for (const post of this.each(this.store.all(forgotten, echo, now, echo))) {
      this.#endWait(post);
      this.store.run("DELETE FROM posts WHERE n = ?", post.n);
    }
  }

  /** Deletes all that there is of an echo, and what its owner said elsewhere. */
  deleteEcho(echo: EchoRow): void {
    const { store } = this;
    const elsewhere = "SELECT n FROM posts WHERE pn = ? AND echo <> ? AND status IN ('live', 'pending')";
    for (const post of this.each(store.all(elsewhere, echo.conductor, echo.id))) this.withdraw(post);
    // Replies repost nothing, and no search finds them.
    const here = "SELECT n FROM posts WHERE echo = ? AND status = 'live' AND parent IS NULL";
    let text = 0;
    for (const post of this.each(store.all(here, echo.id))) {
      if (post.ref_id) this.#countRepost(post, -1);
      text += post.body.length;
      if (text <= mostForgotten) this.#forgetWords(post);
      else if (isFound(post))
        store.run("INSERT INTO ended_words SELECT n, title, body, form FROM posts WHERE n = ?", post.n);
    }
    store.run(
      "UPDATE echoes SET reach = reach - 1 WHERE id IN (SELECT echo FROM follows WHERE voice = ?)",
      echo.id,
    );
    store.run("DELETE FROM follows WHERE voice = ?", echo.id);
    store.drop("DELETE FROM echoes WHERE id = ?", echo.id);
  }

  /** Takes the words of one deleted post from the index. Gives whether there was any. */
  forgetEnded(): boolean {
    const { store } = this;
    const ended = store.get<Words>("SELECT post AS n, title, body, form FROM ended_words LIMIT 1");
    if (!ended) return false;
    this.#dropWords(ended);
    store.run("DELETE FROM ended_words WHERE post = ?", ended.n);
    return true;
  }

  /** Ranks a post anew. Posts fade at the same pace, so their order only changes when one is liked. */
  rank(post: number): void {
    this.store.run(
      `UPDATE posts SET rank = log2(1 + max(amp, 0) + ${hypeWeight} * hype) + created / ${halfLife * day}.0 WHERE n = ?`,
      post,
    );
  }

  notify(voice: string, kind: string, post: number | null, at: number, n = 0): void {
    // One notice for each thing that people are told of, with the latest count.
    this.store.run("DELETE FROM notices WHERE voice = ? AND kind = ? AND post IS ?", voice, kind, post);
    this.store.run(
      "INSERT INTO notices (voice, kind, post, n, at) VALUES (?, ?, ?, ?, ?)",
      voice,
      kind,
      post,
      n,
      at,
    );
  }

  #endWait({ echo, status }: PostRow): void {
    if (status === "pending") this.store.run("UPDATE echoes SET pending = pending - 1 WHERE id = ?", echo);
  }

  #count(post: PostRow, by: 1 | -1): void {
    const { echo, parent, pn, ref_id } = post;
    this.setMember(echo, pn, "posts = posts + ?, amps = amps + ?", by, by > 0 ? 0 : -post.amp);
    if (ref_id) this.#countRepost(post, by);
    const answered = parent === null ? undefined : this.post(echo, parent);
    if (!answered) return;
    this.store.run("UPDATE posts SET reverbs = reverbs + ? WHERE n = ?", by, answered.n);
    this.setMember(echo, answered.pn, "reverbs = reverbs + ?", by);
  }

  #countRepost({ ref_echo, ref_id }: PostRow, by: 1 | -1): void {
    this.store.run(
      "UPDATE posts SET resounds = resounds + ? WHERE echo = ? AND id = ?",
      by,
      ref_echo,
      ref_id,
    );
  }

  #forgetWords(post: PostRow): void {
    if (!isFound(post)) return;
    this.store.run("DELETE FROM hashtags WHERE post = ?", post.n);
    this.#dropWords(post);
  }

  /** The index has no copy of the words: to find what it has of them, it has to be told. */
  #dropWords({ body, form, n, title }: Words): void {
    const sql = "INSERT INTO words (words, rowid, title, body, form) VALUES ('delete', ?, ?, ?, ?)";
    this.store.run(sql, n, title, body, form);
  }

  #wipe({ n }: PostRow): void {
    this.store.run("DELETE FROM media WHERE post = ?", n);
    this.store.run(
      "UPDATE posts SET title = '', body = '', media = '', tags = '', at = '', wiped = 1 WHERE n = ?",
      n,
    );
  }
}

/** The parts of a column that holds several. */
export function listed(column: string): string[] {
  return column === "" ? [] : column.split(",");
}

/** Keyboards write an accent as a part of its letter or as a mark of its own, and nobody sees which. */
export function hashtagOf(tag: string): string {
  return tag.normalize("NFC");
}

/** Whether feeds, hashtags and the search may show a live post. */
function isFound({ kind, parent, ref_kind }: PostRow): boolean {
  return parent === null && kind === "post" && ref_kind !== "resound";
}

import { readFileSync } from "node:fs";
import { join } from "node:path";
import { day } from "#core/durations.ts";
import { orNone } from "#core/or-none.ts";
import { EchoPublicCrypto } from "#crypto/zidure/public-statements.ts";
import { EchoFormLimits, fitsIn, longestPost } from "#records/zidure/form-limits.ts";
import { EchoText } from "#records/zidure/post-text.ts";
import { Answer, type Calls, type Fields } from "../server/requests/calls.ts";
import type { Given } from "../server/requests/given.ts";
import { Refusal } from "../server/requests/refusal.ts";
import { iso } from "../server/times.ts";
import { readFitting } from "./answers.ts";
import { isId, isKey } from "./ids.ts";
import type { EchoRow, PostRow } from "./shelf.ts";
import { type ShownRow, shownPosts } from "./shown.ts";
import type { Zidure } from "./zidure.ts";

/** How far back a thread is read. */
const newest = 5000;
/** How many bytes an answer has of a profile's own posts. Nobody else writes them, and their author finds them nowhere else. */
const mostOwn = 8_000_000;
/** Of a post from before that, and how many of those somebody may have open. */
const mostReplies = 200;
const mostOpened = 10;
const longestTag = 1024;
const longestTitle = 120;
const mostMedia = 10;
/** So many live posts make somebody known in an echo. */
const newcomerPosts = 3;

/** What is known of a post before its text is read. */
type Found = Pick<PostRow, "n" | "id" | "parent"> & { bytes: number };
const sizes = "SELECT n, id, parent, octet_length(body) AS bytes FROM posts WHERE echo = ?";

/** What is known of a post that has changed. `whole`: not only its counts. */
type Changed = Pick<PostRow, "n" | "id" | "amp" | "views" | "reverbs" | "resounds" | "hype"> & {
  readonly bytes: number;
  readonly whole: number;
};

const byTime = (one: ShownRow, other: ShownRow) => one.created - other.created || one.n - other.n;

/** A post as it was sent, with all of its fields read. */
type Draft = ReturnType<typeof readDraft>;

/** Takes posts, and gives the thread of an echo. */
export class Posts {
  constructor(private readonly zidure: Zidure) {}

  readonly calls: Calls = {
    "POST /api/echo/{echo}/posts": (call) => {
      const echo = this.zidure.echo(call.part(0));
      this.zidure.limitWrites(this.zidure.tokens.expectAttune(call.headers, echo.id));
      const draft = readDraft(call.body);
      const statement = EchoPublicCrypto.postStatement({ ...draft, echo: echo.id });
      this.zidure.expectSigned(draft.pn, draft.sig, statement);
      const known = this.zidure.shelf.post(echo.id, draft.id);
      // The answer was lost, and it is sent again.
      if (known?.sig === draft.sig) return new Answer(201, this.#shown(known.n));
      if (known) throw new Refusal(409, "duplicate");
      this.#refuse(echo, draft);
      this.zidure.expectWork(call.body.maybeObject("pow"));
      const isStaff = draft.pn === echo.conductor || this.zidure.shelf.member(echo.id, draft.pn)?.mod;
      if (!isStaff) this.zidure.limitLine("posts", echo.id, call);
      this.zidure.relay.disk.takeBody(call);
      return new Answer(201, this.#shown(this.#keep(echo, draft)));
    },

    "GET /api/echo/{echo}/posts": (call) => {
      const echo = this.zidure.echo(call.part(0));
      this.zidure.tokens.expectAttune(call.headers, echo.id);
      const { shown, store } = this.zidure;
      const { query } = call;
      const count = (name: string) => Number(/^\d{1,15}$/.exec(query.get(name) ?? "")?.[0] ?? 0);
      const most = Math.min(count("latest") || newest, newest);
      const since = count("since");
      // A command may write in between, which is then told twice rather than never.
      const last = store.get<{ seq: number }>("SELECT seq FROM sqlite_sequence WHERE name = 'changes'");
      const news = since > 0 ? this.#news(echo.id, since, most) : undefined;
      const rows = news?.rows ?? this.#thread(echo, query.get("post")?.split(",") ?? [], most);
      return {
        posts: rows.map((row) => shown.post(row)),
        until: last?.seq ?? 0,
        handle: echo.handle,
        founded: iso(echo.created),
        ...(news && { since, counts: news.counts }),
      };
    },

    "GET /api/echo/{echo}/posts/{post}/status": (call) => {
      const echo = this.zidure.echo(call.part(0));
      this.zidure.tokens.expectAttune(call.headers, echo.id);
      const post = this.zidure.shelf.post(echo.id, call.part(1));
      if (!post) throw new Refusal(404, "no_post");
      return { status: post.status };
    },
  };

  #shown(n: number): Fields {
    const row = this.zidure.store.get<ShownRow>(`${shownPosts} WHERE p.n = ?`, n);
    if (!row) throw new Error("a post that was just written is gone");
    return this.zidure.shown.post(row);
  }

  /**
   * What has changed since an earlier answer: posts as a whole, and others of which only the counts are new. Nothing where that is more
   * than the answer would have without it.
   */
  #news(echo: string, since: number, most: number): { rows: ShownRow[]; counts: Fields[] } | undefined {
    const { store } = this.zidure;
    const changed = store.all<Changed>(
      `SELECT p.n, p.id, p.amp, p.views, p.reverbs, p.resounds, p.hype, octet_length(p.body) AS bytes,
        max(c.what = 'post') AS whole
        FROM changes c JOIN posts p ON p.n = c.post
        WHERE c.echo = ? AND c.n > ? AND p.status IN ('live', 'removed') GROUP BY p.n LIMIT ?`,
      echo,
      since,
      most + 1,
    );
    const posts = changed.filter(({ whole }) => whole);
    const rows = changed.length > most ? [] : readFitting(store, posts);
    if (changed.length > most || rows.length < posts.length) return undefined;
    const counts = changed
      .filter(({ whole }) => !whole)
      .map(({ amp, hype, id, resounds, reverbs, views }) => ({ id, amp, views, reverbs, resounds, hype }));
    return { rows: rows.sort(byTime), counts };
  }

  /**
   * Oldest first: the newest posts, as many that answer nothing, those that somebody has open, and whatever they answer. Of a Vazad that is
   * over, there is only what people have answered.
   */
  #thread({ id: echo, kind }: EchoRow, opened: readonly string[], most: number): ShownRow[] {
    const { now, store } = this.zidure;
    const lasting = `${sizes} AND (expires IS NULL OR expires > ?)`;
    const order = "ORDER BY created DESC, n DESC LIMIT ?";
    const latest = [
      ...store.all<Found>(`${lasting} AND status IN ('live', 'removed') ${order}`, echo, now, most),
      ...store.all<Found>(`${lasting} AND status = 'live' AND parent IS NULL ${order}`, echo, now, most),
    ];
    const around = opened.slice(0, mostOpened).flatMap((post) => this.#withReplies(echo, post));
    const found = new Map([...around, ...latest].map((post) => [post.id, post]));
    // The parents of those that are added here follow.
    for (const { parent } of found.values()) {
      if (parent === null || found.has(parent)) continue;
      const answered = store.get<Found>(`${sizes} AND id = ?`, echo, parent);
      if (answered) found.set(parent, answered);
    }
    const read = (isReply: boolean) =>
      readFitting(
        store,
        [...found.values()].filter(({ parent }) => (parent !== null) === isReply),
        kind === "voice" && !isReply ? mostOwn : undefined,
      );
    // Anybody may reply, and leaves the posts themselves their room.
    const rows = [...read(false), ...read(true)];
    return rows.sort(byTime);
  }

  /** A post with what is below it. */
  #withReplies(echo: string, id: string): Found[] {
    const { store } = this.zidure;
    const those = `${sizes} AND status IN ('live', 'removed')`;
    const found = store.all<Found>(`${those} AND id = ?`, echo, id);
    for (const post of found) {
      if (found.length >= mostReplies) break;
      // The replies to these follow, since they now stand at the end.
      found.push(...store.all<Found>(`${those} AND parent = ? LIMIT ${mostReplies}`, echo, post.id));
    }
    return found;
  }

  #refuse(echo: EchoRow, draft: Draft): void {
    const { relay, shelf, store } = this.zidure;
    const { parent, pn } = draft;
    const member = shelf.member(echo.id, pn);
    const isOwner = pn === echo.conductor;
    if (store.get("SELECT 1 FROM retired_keys WHERE old = ?", pn)) throw new Refusal(403, "retired");
    if (member?.muted) throw new Refusal(403, "muted");
    if (echo.closed) throw new Refusal(403, "closed");
    if (echo.kind === "voice" && !parent && !isOwner) throw new Refusal(403, "forbidden");
    const answered = parent ? shelf.post(echo.id, parent) : undefined;
    if (answered?.status === "pending") throw new Refusal(400, "bad_parent");
    if (parent && answered?.status !== "live") throw new Refusal(404, "no_ref");
    if (!draft.og) throw new Refusal(400, "untagged");
    this.#refuseMedia(echo.id, draft);
    this.#refuseReference(draft);
    if (hasBlockedLink(`${draft.title}\n${draft.body}`, relay.zidure.folder))
      throw new Refusal(400, "link_blocked");
    this.zidure.limitPosts(echo.id, pn, { isStaff: isOwner || member?.mod === 1 });
  }

  /** Media have to be the poster's own, from here, and in no other post. */
  #refuseMedia(echo: string, { form, isFlash, media, pn }: Draft): void {
    const limits = EchoFormLimits.of(undefined, isFlash ? "clip" : form);
    for (const id of media) {
      const file = this.zidure.store.get<{ ms: number }>(
        "SELECT ms FROM media WHERE id = ? AND echo = ? AND pn = ? AND post IS NULL",
        id,
        echo,
        pn,
      );
      if (!file) throw new Refusal(400, "bad_media");
      const seconds = id.startsWith("vid") ? limits.videoSeconds : limits.voiceSeconds;
      if (file.ms > (seconds + 1) * 1000) throw new Refusal(400, "too_long");
    }
  }

  #refuseReference({ pn, ref }: Draft): void {
    if (!ref) return;
    const { now, shelf, store } = this.zidure;
    const post = shelf.livePost(ref.echo, ref.id);
    if (!post || !shelf.isForAll(post) || (post.expires ?? Number.POSITIVE_INFINITY) <= now)
      throw new Refusal(404, "no_ref");
    if (post.ref_kind === "resound") throw new Refusal(400, "bad_ref");
    const again = `SELECT 1 FROM posts WHERE ref_id = ? AND pn = ? AND ref_echo = ? AND ref_kind = 'resound'
      AND status IN ('live', 'pending')`;
    if (ref.kind === "resound" && store.get(again, ref.id, pn, ref.echo)) throw new Refusal(409, "duplicate");
  }

  #keep(echo: EchoRow, draft: Draft): number {
    const { now, shelf, store } = this.zidure;
    const { isFlash, ref } = draft;
    const { lastId } = store.run(
      `INSERT INTO posts (echo, id, parent, pn, sig, body, title, kind, form, media, tags, at, ref_kind, ref_echo,
        ref_id, og, created, expires, status)
        VALUES (@echo, @id, @parent, @pn, @sig, @body, @title, @kind, @form, @media, @tags, @at, @ref_kind, @ref_echo,
        @ref_id, @og, @created, @expires, 'new')`,
      {
        echo: echo.id,
        id: draft.id,
        parent: draft.parent ?? null,
        pn: draft.pn,
        sig: draft.sig,
        body: draft.body,
        title: draft.title,
        kind: isFlash ? "flash" : "post",
        form: draft.form,
        media: draft.media.join(),
        tags: draft.tags.join(),
        at: draft.at.join(),
        ref_kind: ref?.kind ?? null,
        ref_echo: ref?.echo ?? null,
        ref_id: ref?.id ?? null,
        og: draft.og,
        created: now,
        expires: isFlash ? now + day : null,
      },
    );
    for (const id of draft.media)
      store.run("UPDATE media SET post = ? WHERE id IN (?, ?)", lastId, id, `${id}p`);
    const post = shelf.post(echo.id, draft.id) as PostRow;
    if (this.#waits(echo, draft.pn)) shelf.hold(post);
    else shelf.publish(post, now);
    return lastId;
  }

  /** Whether a moderator has to see what this key posts first. */
  #waits({ conductor, id, review }: EchoRow, pn: string): boolean {
    const member = this.zidure.shelf.member(id, pn);
    if (review === "open" || pn === conductor || member?.mod) return false;
    return review === "all" || (member?.posts ?? 0) < newcomerPosts;
  }
}

/** Reads a post, and refuses one that its statement can't cover as a whole. */
function readDraft(body: Given) {
  const text = (name: string) => body.textOrEmpty(name);
  const id = text("id");
  const pn = text("pn");
  const sig = text("sig");
  const words = text("body");
  const title = text("title");
  const parent = text("parent") || undefined;
  const form = text("form");
  const isFlash = text("kind") === "flash";
  const media = body.has("media") ? body.texts("media", mostMedia, 40) : [];
  const ref = readReference(body);
  const tags = EchoText.tagsOf(words);
  const at = EchoText.mentionsOf(words);
  const og = text("og");
  const isEmpty = !words && media.length === 0 && ref?.kind !== "resound";
  if (!isId(id) || !isKey(pn) || isEmpty || words.length > longestPost) throw new Refusal(400, "bad_body");
  if (words !== words.trim() || !isListed(body, "tags", tags) || !isListed(body, "at", at))
    throw new Refusal(400, "bad_body");
  if (parent && ref) throw new Refusal(400, "bad_ref");
  if (parent && (isFlash || title || media.length > 0)) throw new Refusal(400, "bad_body");
  if (title !== title.trim() || [...title].length > longestTitle) throw new Refusal(400, "bad_title");
  if (new Set(media).size < media.length) throw new Refusal(400, "bad_media");
  const { chars } = EchoFormLimits.of(undefined, form && !isFlash && !parent ? form : "chapter");
  if (!fitsIn(words, chars)) throw new Refusal(400, "too_long");
  // What names no form may be long, and would fill the feed of the short ones.
  const isLong = !isFlash && !parent && !fitsIn(words, EchoFormLimits.of(undefined, "clip").chars);
  return {
    id,
    pn,
    sig,
    body: words,
    title,
    parent,
    media,
    ref,
    tags,
    at,
    isFlash,
    kind: isFlash ? "flash" : "post",
    form: form === "chapter" || isLong ? "chapter" : "clip",
    og: og.length <= longestTag ? og : "",
  };
}

function readReference(body: Given) {
  const given = body.maybeObject("ref");
  if (!given) return undefined;
  const kind = given.oneOf("kind", ["quote", "resound"] as const);
  const echo = given.textOrEmpty("echo");
  const id = given.textOrEmpty("id");
  if (!kind || !isId(echo) || !isId(id)) throw new Refusal(400, "bad_ref");
  return { kind, echo, id };
}

/** Whether a list is the one that the words have. */
function isListed(body: Given, name: string, expected: readonly string[]): boolean {
  const given = body.has(name) ? body.texts(name, 5, 100) : [];
  return given.join() === expected.join();
}

/** Whether a text links to a host, or to one below it, that whoever runs the relay has listed. */
function hasBlockedLink(text: string, folder: string): boolean {
  const links = text.match(/https?:\/\/[^\s<>()"'\]]+/gi);
  if (!links) return false;
  const list = orNone(() => readFileSync(join(folder, "blocked-hosts.txt"), "utf8")) ?? "";
  const blocked = list.toLowerCase().split(/\s+/).filter(Boolean);
  // A name may end with a dot, and is the same.
  const hosts = links.map((link) => (URL.canParse(link) ? new URL(link).hostname.replace(/\.$/, "") : ""));
  return hosts.some((host) => blocked.some((one) => host === one || host.endsWith(`.${one}`)));
}

import { asInteger, asText } from "#core/json.ts";
import { pathOf } from "#net/address.ts";
import type { PowSolution } from "#net/pow-solver.ts";
import type { Json } from "#platform/platform.ts";
import { PublicEcho } from "#records/zidure/public-echo.ts";
import { EchoPost, PostCounts, type WaveCard } from "#records/zidure/public-post.ts";
import { type Answer, asked, askedIfThere, readAll, told } from "./asked.ts";
import { cardsOf, whole } from "./echo-calls.ts";

export interface FeedPage {
  readonly cards: WaveCard[];
  readonly next: string | undefined;
  /** A sponsored post, which its own feature reads. */
  readonly broadcast: unknown;
}

export interface AskedPosts {
  /** How many of the newest are enough. */
  readonly latest?: number | undefined;
  /** Posts that may be older, with what was answered to them. */
  readonly opened?: readonly string[] | undefined;
  /** What an earlier answer was there `until`. This one needs to have only what has changed since. */
  readonly since?: number | undefined;
}

export interface FetchedPosts {
  readonly posts: readonly EchoPost[];
  /** Of posts of which nothing else has changed. */
  readonly counts: readonly PostCounts[];
  /** There is only what has changed. */
  readonly isNews: boolean;
  readonly until: number;
  /** Of the echo's record: its name, and when it was made. */
  readonly handle: string;
  readonly founded: string;
}

/** Posts, whoever reads, likes or moderates them, and where they are found. */
export const postCalls = {
  createPost: (echo: string, token: string, body: { readonly [key: string]: Json | undefined }) =>
    asked("post", { to: pathOf`POST /api/echo/${echo}/posts`, token, body, ok: [201] }, EchoPost.fromJson),

  posts: (echo: string, token: string, { latest, opened, since = 0 }: AskedPosts = {}) =>
    asked(
      "posts",
      {
        to: pathOf`GET /api/echo/${echo}/posts`,
        query: { since: `${since}`, latest: latest?.toString(), post: opened?.join() },
        token,
        limit: "paced",
      },
      (answer): FetchedPosts => ({
        posts: readAll(answer.posts, EchoPost.fromJson),
        counts: readAll(answer.counts, PostCounts.fromJson),
        isNews: since > 0 && (asInteger(answer.since) ?? 0) > 0,
        until: asInteger(answer.until) ?? 0,
        handle: asText(answer.handle) ?? "",
        founded: asText(answer.founded) ?? "",
      }),
    ),

  postStatus: (echo: string, post: string, token: string) =>
    askedIfThere("status", { to: pathOf`GET /api/echo/${echo}/posts/${post}/status`, token }, ({ status }) =>
      asText(status),
    ),

  view: (echo: string, post: string, token: string, view: string) =>
    told({ to: pathOf`POST /api/echo/${echo}/posts/${post}/view`, token, body: { view } }),

  /** Likes a post, or takes that back. Gives the number of likes. */
  amplify: (echo: string, post: string, token: string, vote: string, remove: boolean) =>
    asked(
      "amp",
      {
        to: remove
          ? pathOf`DELETE /api/echo/${echo}/posts/${post}/amplify`
          : pathOf`POST /api/echo/${echo}/posts/${post}/amplify`,
        token,
        body: { vote },
      },
      ({ amp }) => asInteger(amp),
    ),

  moderate: (echo: string, body: { op: string; target?: string | undefined; by: string; sig: string }) =>
    asked("mod", { to: pathOf`POST /api/echo/${echo}/mod`, body }, whole),

  pending: (echo: string, query: { by: string; day: string; sig: string }) =>
    asked("pending", { to: pathOf`GET /api/echo/${echo}/pending`, query }, ({ posts }) =>
      readAll(posts, EchoPost.fromJson),
    ),

  feed: (form: "clip" | "chapter", cursor?: string) =>
    asked("feed", { to: "GET /api/echo/feed", query: { form, cursor } }, feedPageOf),

  frequency: (tag: string, cursor?: string) =>
    asked("frequency", { to: pathOf`GET /api/echo/frequency/${tag}`, query: { cursor } }, feedPageOf),

  search: (q: string, form?: string, proof?: PowSolution) =>
    asked("search", { to: "GET /api/echo/search", query: { q, form }, proof }, ({ echoes, next, posts }) => ({
      echoes: readAll(echoes, PublicEcho.fromJson),
      cards: cardsOf(posts),
      next: asText(next),
    })),
};

function feedPageOf({ broadcast, next, posts }: Answer): FeedPage {
  return { cards: cardsOf(posts), next: asText(next), broadcast };
}

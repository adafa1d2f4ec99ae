import { minute } from "#core/durations.ts";
import { asObject } from "#core/json.ts";
import { orNone } from "#core/or-none.ts";
import { echoTagFromPub } from "#crypto/identity/identity-codes.ts";
import { unb64u } from "#crypto/primitives/encoding.ts";
import { withoutBidi } from "../without-bidi.ts";
import { longestPost, type V4Form } from "./form-limits.ts";
import { kindOf, PublicEcho } from "./public-echo.ts";
import { PublicFields } from "./public-fields.ts";

/** The profile of an @handle, as a post names it. */
export interface VoiceRef {
  readonly id: string;
  readonly handle: string;
  readonly title: string;
  readonly pav: string | undefined;
  readonly avatar: string | undefined;
}

/** Another post that this one reposts ("resound") or quotes. */
export interface EchoRef {
  readonly kind: "resound" | "quote";
  readonly echo: string;
  readonly id: string;
}

/** The photo that somebody has inside one echo. */
export interface PnPhoto {
  readonly echo: string;
  readonly pn: string;
  readonly pph: string;
}

/** What tells who wrote a post. */
type Written = Pick<EchoPost, "parent" | "pn" | "voice">;

export interface EchoPost {
  readonly id: string;
  /** The post that it replies to. */
  readonly parent: string | undefined;
  /** Who wrote that one. Only the service's cards say it. */
  readonly answered: Written | undefined;
  /** The public key of whoever posted it. */
  readonly pn: string;
  body: string;
  amp: number;
  views: number;
  reverbs: number;
  removed: boolean;
  /** "live", "pending" while it waits for a moderator, or "rejected". */
  status: string;
  readonly title: string | undefined;
  media: string[];
  readonly hasLink: boolean;
  readonly badge: string | undefined;
  readonly pav: string | undefined;
  readonly pph: string | undefined;
  readonly voice: VoiceRef | undefined;
  readonly ref: EchoRef | undefined;
  readonly refPost: WaveCard | undefined;
  /** Whether `refPost` is only the beginning of that post. */
  readonly refCut: boolean;
  resounds: number;
  hype: number;
  readonly tags: string[];
  readonly at: string[];
  readonly created: number;
  readonly topic: string | undefined;
  /** "post", or "flash" for one that goes after a day. */
  readonly kind: string;
  readonly expiresMs: number | undefined;
  readonly form: V4Form;
  /** Whether the user likes it. The service isn't told who does, so this never comes from outside. */
  liked: boolean;
}

/** What others have done with a post. */
export type PostCounts = Pick<EchoPost, "id" | "amp" | "views" | "reverbs" | "resounds" | "hype">;

/** A post together with the echo that it is in, as feeds show it. */
export interface WaveCard {
  readonly post: EchoPost;
  readonly echo: PublicEcho;
}

/** So many of their own past Flashes somebody can look at, with their numbers. */
export const mostFlashbacks = 300;
/** A post, one that it quotes, and nothing below that. */
const deepestCard = 2;
/** Reading a key is slow, and lists of thousands ask for the tag of each post with every change. */
const tags = new WeakMap<object, string>();

export const VoiceRef = {
  /** Nothing for whatever isn't one. */
  fromJson(value: unknown): VoiceRef | undefined {
    if (!asObject(value)) return undefined;
    const json = new PublicFields(value);
    const id = json.filled("id");
    const handle = json.filled("handle");
    if (!id || !handle) return undefined;
    return {
      id,
      handle,
      title: withoutBidi(json.filled("title")) ?? "",
      pav: json.filled("pav"),
      avatar: json.filled("avatar"),
    };
  },

  toJson({ avatar, handle, id, pav, title }: VoiceRef): Record<string, unknown> {
    return { id, handle, title, ...(pav && { pav }), ...(avatar && { avatar }) };
  },

  of: ({ avatar, handle, id, pav, title }: VoiceRef): VoiceRef => ({ id, handle, title, pav, avatar }),

  display: ({ handle }: VoiceRef) => `@${handle}`,
  nameOf: ({ handle, title }: VoiceRef) => title.trim() || handle,
};

export const EchoRef = {
  /** Nothing for whatever isn't one. */
  fromJson(value: unknown): EchoRef | undefined {
    if (!asObject(value)) return undefined;
    const json = new PublicFields(value);
    const echo = json.filled("echo");
    const id = json.filled("id");
    const kind = json.get("kind");
    return echo && id && (kind === "resound" || kind === "quote") ? { kind, echo, id } : undefined;
  },
};

export const PostCounts = {
  /** Fails for whatever isn't one. */
  fromJson: (value: unknown): PostCounts => countsIn(new PublicFields(value)),
};

export const PnPhoto = {
  of(echo?: string, pn?: string, pph?: string): PnPhoto | undefined {
    return echo && pn && pph ? { echo, pn, pph } : undefined;
  },
};

export const EchoPost = {
  /** Fails for whatever isn't one. */
  fromJson: (value: unknown): EchoPost => readPost(value, 0),

  /** The form that is stored. */
  toJson(post: EchoPost): Record<string, unknown> {
    const { badge, expiresMs, pav, pph, ref, refPost, title, topic, voice } = post;
    return {
      id: post.id,
      parent: post.parent ?? null,
      pn: post.pn,
      body: post.body,
      amp: post.amp,
      views: post.views,
      reverbs: post.reverbs,
      removed: post.removed,
      status: post.status,
      ...(title !== undefined && { title }),
      media: post.media,
      has_link: post.hasLink,
      ...(badge !== undefined && { badge }),
      ...(pav !== undefined && { pav }),
      ...(pph !== undefined && { pph }),
      ...(voice && { voice: VoiceRef.toJson(voice) }),
      ...(ref && { ref: { kind: ref.kind, echo: ref.echo, id: ref.id } }),
      ...(refPost && { ref_post: { ...WaveCard.toJson(refPost), ...(post.refCut && { cut: true }) } }),
      ...(post.resounds > 0 && { resounds: post.resounds }),
      ...(post.hype > 0 && { hype: post.hype }),
      ...(post.tags.length > 0 && { tags: post.tags }),
      ...(post.at.length > 0 && { at: post.at }),
      created: post.created,
      ...(topic !== undefined && { topic }),
      ...(post.kind !== "post" && { kind: post.kind }),
      ...(expiresMs !== undefined && { expires: expiresMs }),
      ...(post.form === "chapter" && { form: post.form }),
    };
  },

  /** The short tag under which its poster is known: four letters and a digit. */
  tag(post: Pick<EchoPost, "pn">): string {
    const known = tags.get(post) ?? echoTagFromPub(orNone(() => unb64u(post.pn)) ?? new Uint8Array());
    tags.set(post, known);
    return known;
  },

  /** Of its tag, those that stand in the place of a name. */
  letters: (post: Pick<EchoPost, "pn">) => EchoPost.tag(post).slice(0, 4),

  isPending: ({ status }: EchoPost) => status === "pending",
  isResound: ({ ref }: EchoPost) => ref?.kind === "resound",
  isFlash: ({ kind }: EchoPost) => kind === "flash",
  photoIn: ({ pn, pph }: EchoPost, echo: string) => PnPhoto.of(echo, pn, pph),

  /** The likes of a post, halved with each half-life of the echo that has passed. */
  amplitude({ amp, created }: EchoPost, halfLifeDays: number, now: number): number {
    const days = Math.trunc((now - created) / minute) / 1440;
    return amp * 2 ** (-days / Math.max(halfLifeDays, 1));
  },
};

export const WaveCard = {
  /** Posts seldom have a topic of their own. A profile with several says nothing of a single post. */
  topicOf({ echo, post }: WaveCard): string | undefined {
    return post.topic ?? (echo.topics.length === 1 ? echo.topics[0] : undefined);
  },

  /** The @handle that wrote it. Anybody may answer in a profile, but only its owner posts there. */
  authorOf({ echo, post }: { echo: PublicEcho; post: Written }): VoiceRef | undefined {
    const isOwners = echo.kind === "voice" && (post.parent === undefined || post.pn === echo.conductor);
    return post.voice ?? (isOwners ? VoiceRef.of(echo) : undefined);
  },

  /** "@ana", or ":::gardeners" for a Varo. Nothing for a mark that has answered in somebody's profile. */
  signedBy(card: { echo: PublicEcho; post: Written }): string | undefined {
    const author = WaveCard.authorOf(card);
    if (author) return VoiceRef.display(author);
    return card.echo.kind === "voice" ? undefined : PublicEcho.display(card.echo);
  },

  /** Fails for whatever isn't one. */
  fromJson: (value: unknown): WaveCard => readCard(value, 0),

  /** The form that is stored. */
  toJson({ echo, post }: WaveCard): Record<string, unknown> {
    const { avatar, closed, conductor, halfLifeDays, handle, id, kind, pav, title, topics } = echo;
    const ofEcho = { id, handle, title, conductor, half_life_days: halfLifeDays, closed, topics };
    return {
      ...EchoPost.toJson(post),
      echo: { ...ofEcho, ...(avatar !== undefined && { avatar }), kind, ...(pav !== undefined && { pav }) },
    };
  },
};

function readPost(value: unknown, depth: number): EchoPost {
  const json = new PublicFields(value);
  const refPost = asObject(json.get("ref_post"));
  const answered = asObject(json.get("answered"));
  const hasCard = refPost && asObject(refPost.echo) && depth < deepestCard;
  return {
    ...countsIn(json),
    ...writtenIn(json),
    answered: answered && writtenIn(new PublicFields(answered)),
    body: json.short("body", longestPost) ?? "",
    removed: json.flag("removed"),
    status: json.short("status") ?? "live",
    title: json.short("title")?.trim() || undefined,
    media: json.texts("media"),
    hasLink: json.flag("has_link"),
    badge: json.short("badge"),
    pav: json.short("pav"),
    pph: json.filled("pph"),
    ref: EchoRef.fromJson(json.get("ref")),
    refPost: hasCard ? readCard(refPost, depth + 1) : undefined,
    refCut: refPost?.cut === true,
    tags: json.texts("tags"),
    at: json.texts("at"),
    created: json.whole("created", 0),
    topic: json.short("topic"),
    kind: json.short("kind") ?? "post",
    expiresMs: json.wholeOrNone("expires"),
    form: json.get("form") === "chapter" ? "chapter" : "clip",
    liked: false,
  };
}

function countsIn(json: PublicFields): PostCounts {
  return {
    id: json.short("id") ?? json.text("id"),
    amp: json.whole("amp", 0),
    views: json.whole("views", 0),
    reverbs: json.whole("reverbs", 0),
    resounds: json.whole("resounds", 0),
    hype: json.whole("hype", 0),
  };
}

function writtenIn(json: PublicFields): Written {
  return {
    parent: json.short("parent"),
    pn: json.short("pn") ?? "",
    voice: VoiceRef.fromJson(json.get("voice")),
  };
}

function readCard(value: unknown, depth: number): WaveCard {
  const post = readPost(value, depth);
  const json = new PublicFields(new PublicFields(value).get("echo") ?? {});
  const kind = kindOf(json.get("kind"));
  const id = json.short("id") ?? "";
  // A post of the profile's owner shows the same face as the profile.
  const own = kind === "voice" && post.voice?.id === id ? post.voice : undefined;
  const echo = PublicEcho.fromJson({
    id,
    handle: json.short("handle") ?? "",
    title: json.short("title"),
    conductor: json.short("conductor"),
    half_life_days: json.whole("half_life_days", 7),
    closed: json.flag("closed"),
    topics: json.texts("topics"),
    avatar: json.short("avatar") ?? own?.avatar,
    pav: json.filled("pav") ?? own?.pav,
    kind,
  });
  return { post, echo: { ...echo, community: undefined } };
}

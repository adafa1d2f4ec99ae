import { asObject, asObjects, readTime } from "#core/json.ts";
import { orNone } from "#core/or-none.ts";
import { withoutBidi } from "../without-bidi.ts";
import { PublicFields } from "./public-fields.ts";

/** One change of a profile's key, signed by both. */
interface KeyLink {
  readonly old: string;
  readonly new: string;
  readonly sig_old: string;
  readonly sig_new: string;
}

export type EchoKind = "voice" | "community" | "echo";

/** Whatever people post in: the profile of an @handle (a "voice"), or a community. */
export interface PublicEcho {
  readonly id: string;
  readonly handle: string;
  readonly kind: EchoKind;
  title: string;
  blurb: string;
  /** The public key of whoever it belongs to. */
  conductor: string;
  halfLifeDays: number;
  closed: boolean;
  posts: number;
  reach: number;
  /** Who waits for a moderator before a post is shown: "open", "new_voices" or "all". */
  review: string;
  pending: number;
  topics: string[];
  /** The version of its picture. */
  avatar: string | undefined;
  lastPostMs: number | undefined;
  /** A date and time as ISO 8601 has it. */
  created: string;
  box: string | undefined;
  boxSig: string | undefined;
  line: KeyLink[];
  /** A face from the pack. */
  pav: string | undefined;
  /** Whether it takes requests to talk. */
  dm: boolean;
  mods: string[];
  /** All that the service said of a community. It isn't stored. */
  community: Readonly<Record<string, unknown>> | undefined;
  /** The limits of each form of post, where the service sets them. */
  forms: Readonly<Record<string, unknown>> | undefined;
}

/** One more than a sound line has, so that a longer one is seen to be too long. */
const mostLinks = 33;
const longestForms = 4000;

/** What tells the profile that is meant by an @handle from others that had the same one before, or have it since. */
export interface Meant {
  readonly id?: string | undefined;
  /** When the @handle was written down. */
  readonly writtenAt?: number | undefined;
}

export const PublicEcho = { fromJson, toJson, display, createdAt, isMeant };

/** Fails for whatever isn't one. */
function fromJson(value: unknown): PublicEcho {
  const json = new PublicFields(value);
  const kind = kindOf(json.get("kind"));
  const line = json.get("line");
  return {
    id: json.short("id") ?? json.text("id"),
    handle: json.short("handle") ?? json.text("handle"),
    kind,
    title: withoutBidi(json.short("title")) ?? "",
    blurb: json.short("blurb", 20_000) ?? "",
    conductor: json.short("conductor") ?? "",
    halfLifeDays: json.whole("half_life_days", 7),
    closed: json.flag("closed"),
    posts: json.whole("posts", 0),
    reach: json.whole("reach", 0),
    review: json.short("review") ?? "new_voices",
    pending: json.whole("pending", 0),
    topics: json.texts("topics"),
    avatar: json.short("avatar"),
    lastPostMs: json.wholeOrNone("last_post"),
    created: json.short("created") ?? "",
    box: json.filled("box"),
    boxSig: json.filled("box_sig"),
    line: Array.isArray(line) ? asObjects(line.slice(0, mostLinks)).map(linkOf) : [],
    pav: json.filled("pav"),
    dm: json.flag("dm"),
    mods: json.texts("mods", 1000),
    community: kind === "community" ? { ...json.fields } : undefined,
    forms: formsOf(json.get("forms")),
  };
}

/** The form that is stored. */
function toJson(echo: PublicEcho): Record<string, unknown> {
  const { avatar, box, boxSig, forms, lastPostMs, line, pav } = echo;
  return {
    id: echo.id,
    handle: echo.handle,
    title: echo.title,
    blurb: echo.blurb,
    conductor: echo.conductor,
    half_life_days: echo.halfLifeDays,
    closed: echo.closed,
    posts: echo.posts,
    reach: echo.reach,
    review: echo.review,
    pending: echo.pending,
    topics: echo.topics,
    ...(avatar !== undefined && { avatar }),
    ...(lastPostMs !== undefined && { last_post: lastPostMs }),
    created: echo.created,
    kind: echo.kind,
    ...(box !== undefined && { box }),
    ...(boxSig !== undefined && { box_sig: boxSig }),
    ...(line.length > 0 && { line }),
    ...(pav !== undefined && { pav }),
    ...(echo.kind === "voice" && { dm: echo.dm }),
    mods: echo.mods,
    ...(forms && { forms }),
  };
}

/** "@ana", or ":::gardeners" for a community. */
function display({ handle, kind }: Pick<PublicEcho, "handle" | "kind">): string {
  return (kind === "voice" ? "@" : ":::") + handle;
}

function createdAt({ created }: PublicEcho): number | undefined {
  return readTime(created);
}

function isMeant(echo: PublicEcho, { id, writtenAt = Number.POSITIVE_INFINITY }: Meant): boolean {
  return (!id || id === echo.id) && (createdAt(echo) ?? 0) <= writtenAt;
}

export function kindOf(value: unknown): EchoKind {
  return value === "voice" || value === "community" ? value : "echo";
}

/** The forms are stored as they came, so they have to be small. An object nested a thousand times couldn't even be written. */
function formsOf(value: unknown): Readonly<Record<string, unknown>> | undefined {
  const length = orNone(() => JSON.stringify(value))?.length ?? Number.POSITIVE_INFINITY;
  return length <= longestForms ? asObject(value) : undefined;
}

function linkOf(link: Record<string, unknown>): KeyLink {
  const text = (name: string) => String(link[name] ?? "").slice(0, 200);
  return { old: text("old"), new: text("new"), sig_old: text("sig_old"), sig_new: text("sig_new") };
}

import { day } from "#core/durations.ts";
import { asMap, asText, readJsonObject } from "#core/json.ts";
import type { Json } from "#records/message.ts";
import type { NewStory, StoryRow } from "#storage/history/story-rows.ts";

/** Milliseconds. */
export const storyLasts = day;
const longestSnippet = 60;

/** One Vazad. It is replaced when something of it changes, and never changed in place. */
export interface StoryItem {
  readonly id: string;
  /** An account id; empty for the user's own. */
  readonly author: string;
  readonly mine: boolean;
  /** "text", "image", "audio" or "video"; newer versions may send others. */
  readonly kind: string;
  readonly body?: string | undefined;
  readonly blobId?: string | undefined;
  readonly blobKey?: string | undefined;
  readonly contentType?: string | undefined;
  /** By the relay's clock, like the next one. */
  readonly ts: number;
  /** The last millisecond at which it is shown. */
  readonly expires: number;
  /** The user has seen this one of somebody else. */
  readonly viewed: boolean;
  /** What became of an own one: names as they were shown at the time. */
  readonly viewers: readonly string[];
  readonly repliers: readonly string[];
  /** An emoji by the name of who reacted. */
  readonly reactions: ReadonlyMap<string, string>;
}

export function newStory(item: Omit<StoryItem, "viewed" | "viewers" | "repliers" | "reactions">): StoryItem {
  return { ...item, viewed: false, viewers: [], repliers: [], reactions: new Map() };
}

export function storyFromRow(row: StoryRow): StoryItem {
  return {
    id: row.id,
    author: row.author ?? "",
    mine: row.mine === 1,
    kind: row.kind ?? "text",
    body: row.body ?? undefined,
    blobId: row.blob_id ?? undefined,
    blobKey: row.blob_key ?? undefined,
    contentType: row.content_type ?? undefined,
    ts: row.ts ?? 0,
    expires: row.expires ?? 0,
    viewed: row.viewed === 1,
    viewers: namesFrom(row.viewers),
    repliers: namesFrom(row.repliers),
    reactions: reactionsFrom(row.reactions),
  };
}

export function rowOfStory({ id, author, mine, kind, ts, expires, ...item }: StoryItem): NewStory {
  const { blobId = null, blobKey = null, body = null, contentType = null } = item;
  const media = { blob_id: blobId, blob_key: blobKey, content_type: contentType };
  return { id, author, mine: mine ? 1 : 0, kind, body, ...media, ts, expires };
}

/** What travels to each contact. */
export function bodyOfStory(item: StoryItem): Json {
  const { blobId, blobKey: key, body: text, contentType: ct, expires: exp, id, kind, ts } = item;
  return { story: { kind, text, blobId, key, ct, id, ts, exp } };
}

/** Names are stored with commas between them, so they have none of their own. */
export function recordedName(name: string): string {
  return name.replaceAll(",", " ");
}

export function namesText(names: readonly string[]): string {
  return names.join(",");
}

function namesFrom(text: string | null): string[] {
  return (text ?? "").split(",").filter(Boolean);
}

export function reactionsText(reactions: ReadonlyMap<string, string>): string {
  return JSON.stringify(Object.fromEntries(reactions));
}

/** Reads the reactions to a Flash. There are none unless every value is a text. */
function reactionsFrom(text: string | null): Map<string, string> {
  const stored = readJsonObject(text ?? "") ?? {};
  const reactions = asMap(stored, asText);
  return reactions.size === Object.keys(stored).length ? reactions : new Map();
}

/** What a reply to it quotes. */
export function storySnip({ body, kind }: StoryItem): string {
  const words = kind === "text" ? body || "Vazad" : `${kind} Vazad`;
  if (words.length <= longestSnippet) return words;
  return `${words.slice(0, longestSnippet).replace(/[\ud800-\udbff]$/, "")}…`;
}

const quotePrefix = "story:";

/** The target of a reply to it. */
export function storyWire({ id }: StoryItem): string {
  return `${quotePrefix}${id}`;
}

/** Nothing for a reply to anything else. */
export function storyIdOf(target: string): string | undefined {
  return target.startsWith(quotePrefix) ? target.slice(quotePrefix.length) : undefined;
}

import { asInteger, asMap, asObject, asText, asTexts, readInteger } from "#core/json.ts";
import { JsonObject } from "#core/json-object.ts";

type Json = Readonly<Record<string, unknown>>;

/** A post that the user has saved, with a copy of its card. The key is that of its echo and the post. */
export interface SavedPost {
  readonly key: string;
  readonly card: Json;
  /** It is a community's. */
  readonly c: boolean;
  readonly at: number;
}

/** A collection of saved posts, the newest first. */
export interface EchoFocus {
  readonly id: string;
  readonly name: string;
  readonly at: number;
  readonly keys: readonly string[];
}

export interface EchoDraft {
  readonly id: string;
  readonly text: string;
  readonly title: string;
  /** "public", or a community. */
  readonly target: string;
  readonly topic?: string;
  readonly at: number;
}

/** A coin outside the wallet: its worth, its message and the signature that makes it one. */
export interface VelmCoin {
  readonly d: number;
  readonly m: string;
  readonly s: string;
}

/** One of the user's own Flashes, kept after its day. */
export interface Flashback extends Json {
  readonly id: string;
  readonly created?: number;
}

/** The user's place in a community, and the keys that open its posts. */
export interface Membership {
  readonly id: string;
  /** How often the user has taken a new mark there. */
  readonly r: number;
  readonly role: string;
  readonly state: string;
  readonly plan?: string;
  readonly until?: number;
  readonly muted: boolean;
  readonly seen: number;
  readonly info: Json;
  /** By the number of each key. */
  readonly keys: Readonly<Record<string, string>>;
}

export function savedPostOf(stored: unknown): SavedPost {
  const json = new JsonObject(stored);
  return {
    key: json.text("key"),
    card: json.object("card").fields,
    c: json.get("c") === true,
    at: whole(json, "at"),
  };
}

export function focusOf(stored: unknown): EchoFocus {
  const json = new JsonObject(stored);
  return {
    id: json.text("id"),
    name: json.text("name"),
    at: whole(json, "at"),
    keys: asTexts(json.get("keys")),
  };
}

export function draftOf(stored: unknown): EchoDraft {
  const json = new JsonObject(stored);
  const topic = json.textOrNone("topic");
  return {
    id: json.text("id"),
    text: json.textOrNone("text") ?? "",
    title: json.textOrNone("title") ?? "",
    target: json.textOrNone("target") ?? "public",
    ...(topic !== undefined && { topic }),
    at: whole(json, "at"),
  };
}

export function coinOf(stored: unknown): VelmCoin {
  const json = new JsonObject(stored);
  return { d: whole(json, "d"), m: json.text("m"), s: json.text("s") };
}

export function flashbackOf(stored: unknown): Flashback {
  const json = new JsonObject(stored);
  return { ...json.fields, id: json.text("id") };
}

/** Its keys are worth more than anything else in it: an odd word elsewhere doesn't lose them. */
export function membershipOf(stored: unknown): Membership | undefined {
  const json = asObject(stored);
  const [id, info] = [asText(json?.id), asObject(json?.info)];
  if (!json || !id || !info) return undefined;
  const [plan, until] = [asText(json.plan), asInteger(json.until)];
  const keys = [...asMap(json.keys, asText)].filter(([epoch]) => readInteger(epoch) !== undefined);
  return {
    id,
    r: asInteger(json.r) ?? 0,
    role: asText(json.role) ?? "member",
    state: asText(json.state) ?? "requested",
    ...(plan !== undefined && { plan }),
    ...(until !== undefined && { until }),
    muted: json.muted === true,
    seen: asInteger(json.seen) ?? 0,
    info,
    keys: Object.fromEntries(keys),
  };
}

/** What this device knows of a community, with the keys that another device or a backup has beside them. */
export function withKeysOf(present: Membership, other: Membership): Membership {
  return { ...present, r: Math.max(present.r, other.r), keys: { ...present.keys, ...other.keys } };
}

function whole(json: JsonObject, name: string): number {
  return Math.trunc(json.numberOrNone(name) ?? 0);
}

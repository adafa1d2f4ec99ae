import { asTexts } from "#core/json.ts";
import { JsonObject } from "#core/json-object.ts";
import type { V4Form } from "#records/zidure/form-limits.ts";
import { entriesOf } from "./kept-forms.ts";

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

/** A picture, clip or voice note that is attached to a draft, as a sealed file. */
export interface DraftFile {
  readonly kind: "image" | "video" | "voice";
  /** That of what is attached, and the name of its file. */
  readonly id: string;
  readonly key: string;
  /** How long it plays. */
  readonly ms: number;
}

export interface EchoDraft {
  readonly id: string;
  readonly text: string;
  readonly title: string;
  /** "public", or "c:" and the id of a community. */
  readonly target: string;
  readonly topic?: string;
  /** For a community: under the user's @handle, and no longer as their mark. */
  readonly as?: "voice";
  /** For a community: whether others may take screenshots of the post, or save it. */
  readonly shots?: boolean;
  readonly saves?: boolean;
  /** The one form that it may have. */
  readonly form?: V4Form;
  readonly media?: readonly DraftFile[];
  /** The composer that is opened there begins with this again: the user hasn't left it, or it is a reply. */
  readonly place?: string;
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
  const shots = json.get("shots");
  const saves = json.get("saves");
  const form = json.get("form");
  const media = json.get("media");
  const place = json.textOrNone("place");
  return {
    id: json.text("id"),
    text: json.textOrNone("text") ?? "",
    title: json.textOrNone("title") ?? "",
    target: json.textOrNone("target") ?? "public",
    ...(topic !== undefined && { topic }),
    ...(json.get("as") === "voice" && { as: "voice" }),
    ...(typeof shots === "boolean" && { shots }),
    ...(typeof saves === "boolean" && { saves }),
    ...((form === "clip" || form === "chapter") && { form }),
    ...(media !== undefined && { media: entriesOf(media, draftFileOf) }),
    ...(place !== undefined && { place }),
    at: whole(json, "at"),
  };
}

function draftFileOf(stored: unknown): DraftFile | undefined {
  const json = new JsonObject(stored);
  const kind = json.get("kind");
  if (kind !== "image" && kind !== "video" && kind !== "voice") return undefined;
  return { kind, id: json.text("id"), key: json.text("key"), ms: whole(json, "ms") };
}

export function coinOf(stored: unknown): VelmCoin {
  const json = new JsonObject(stored);
  return { d: whole(json, "d"), m: json.text("m"), s: json.text("s") };
}

export function flashbackOf(stored: unknown): Flashback {
  const json = new JsonObject(stored);
  return { ...json.fields, id: json.text("id") };
}

function whole(json: JsonObject, name: string): number {
  return Math.trunc(json.numberOrNone(name) ?? 0);
}

import type { Fields, Json } from "./platform.ts";

/** Texts are cut to this length first: they come from outside, and the patterns below can take quadratic time. */
const mostRead = 4000;
const mostKept = 400;
const mostOfError = 160;
const mostItems = 40;
const mostPlaces = 4;
const deepest = 3;

/** Patterns for personal data and secrets, each with its replacement. The order matters. */
const personal: [pattern: RegExp, instead: (found: string, kept: string) => string][] = [
  [/(https?:\/\/[^\s?#"]+)[?#][^\s"]*/g, (_, address) => `${address}?…`],
  [/([A-Z]:[\\/]Users[\\/])[^\\/"]+/gi, (_, folder) => `${folder}<user>`],
  [/(\/Users\/|\/home\/)[^/\s"]+/gi, (_, folder) => `${folder}<user>`],
  [/[\w.%+-]+@[A-Za-z0-9.-]+\.[A-Za-z]{2,}/g, () => "<email>"],
  [/[\w+/=-]{32,}/g, (found) => `<${found.length}ch>`],
  [/\+?\d(?:[\s.-]?\d){9,}/g, () => "<number>"],
];

/** A text as it may be logged: without people, keys and places, and not too long. */
export function scrub(text: string): string {
  let clean = text.slice(0, mostRead);
  for (const [pattern, instead] of personal) clean = clean.replace(pattern, instead);
  const length = clean.length + Math.max(0, text.length - mostRead);
  return length > mostKept ? `${clean.slice(0, mostKept)}…(${length})` : clean;
}

export function scrubFields(fields: Fields): Fields {
  return scrubValue(fields as Json, 0) as Fields;
}

/** Enough of an id to follow it through a log, and too little to find anybody by it. */
export function shortId(id: string | undefined): string {
  return id ? id.slice(0, 6) : "—";
}

/**
 * The path of an address, without the query and with ids cut short. On the public side, a name may be as short as a word, so
 * nothing is left of whom or what the user looks at.
 */
export function loggablePath(url: string): string {
  const { pathname } = new URL(url);
  if (pathname.startsWith("/api/echo/")) return "/api/echo/…";
  const segments = pathname.split("/").slice(1);
  const isId = (segment: string) => segment.length > 16 || /^[0-9a-f-]{12,}$/.test(segment);
  return segments.map((segment) => `/${isId(segment) ? `${shortId(segment)}…` : segment}`).join("");
}

/** The kind of an error, for where its text could tell of people, or name a path. */
export function errorKind(error: unknown): string {
  return error instanceof Error ? error.name : typeof error;
}

export function errorText(error: unknown): string {
  const message = error instanceof Error ? error.message : String(error);
  const text = scrub(message.replace(/[\r\n]+/g, " "));
  return `${errorKind(error)}: ${text.length > mostOfError ? `${text.slice(0, mostOfError)}…` : text}`;
}

/**
 * Where in this program an error came from, the innermost place first: "app/program.ts:42". A place in a minified script
 * keeps its column, which `loggablePlaces` needs to find it in the sources.
 */
export function errorPlaces(error: unknown): string[] {
  const lines = error instanceof Error ? (error.stack ?? "").split("\n") : [];
  return lines
    .filter((line) => /\/(src|relay|assets|dist)\//.test(line) && !line.includes("/node_modules/"))
    .map((line) => /([^/\s]+\/[^/\s?:]+)(?:\?[^\s:]*)?:(\d+):(\d+)\)?$/.exec(line))
    .flatMap((found) => found?.slice(1, found[1]?.startsWith("assets/") ? 4 : 3).join(":") ?? [])
    .slice(0, mostItems);
}

/** The innermost of these places that are our own, each by its folder, file and line in the sources. */
export function loggablePlaces(places: Json[], sourceOf: (place: string) => string | undefined): string[] {
  const own: string[] = [];
  for (const place of places.slice(0, mostItems)) {
    // Each look takes a while.
    if (own.length === mostPlaces) break;
    const source = sourceOf(String(place));
    if (!source) own.push(scrub(String(place)));
    // Not scrubbed: it comes from the build, and a long file name would be taken for a key.
    else if (!source.includes("/node_modules/")) own.push(source.split("/").slice(-2).join("/"));
  }
  return own;
}

function scrubValue(value: Json | undefined, depth: number): Json | undefined {
  if (typeof value === "number" || typeof value === "boolean" || !value) return value;
  // Callers may pass anything, whatever the type says, and logging must never fail.
  if (typeof value !== "object") return scrub(String(value));
  if (depth > deepest) return "…";
  if (Array.isArray(value))
    return value.slice(0, mostItems).map((item) => scrubValue(item, depth + 1) ?? null);
  const entries = Object.entries(value).slice(0, mostItems);
  return Object.fromEntries(entries.map(([key, item]) => [key, scrubValue(item, depth + 1)])) as Json;
}

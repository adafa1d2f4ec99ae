import type { IncomingHttpHeaders } from "node:http";
import type { Json } from "#platform/platform.ts";
import type { KeptFile } from "../disk/files.ts";
import { Given } from "./given.ts";
import { Refusal } from "./refusal.ts";

export type Fields = { [key: string]: Json };

/** Far more than any call has. 50 MB of empty objects would hold the relay up for many seconds, and take a gigabyte. */
const mostValues = 100_000;

/** One request, read whole. */
export class Call {
  #body: Given | undefined;

  constructor(
    /** What stands where its path has braces. */
    readonly parts: readonly string[],
    readonly query: URLSearchParams,
    readonly headers: IncomingHttpHeaders,
    readonly bytes: Uint8Array,
    /** The line by which somebody asks. It is for limits, and is never kept. */
    readonly address: string,
    /** What has gone into files before the call runs. Those that it names in no row go again. */
    readonly kept: readonly KeptFile[] = [],
  ) {}

  get body(): Given {
    try {
      this.#body ??= new Given(this.bytes.length > 0 ? readOutside(this.bytes) : {});
      return this.#body;
    } catch (error) {
      throw error instanceof Refusal ? error : new Refusal(400, "bad_json");
    }
  }

  part(index: number): string {
    return this.parts[index] ?? "";
  }
}

/** Reads JSON that anybody may have sent. */
export function readOutside(bytes: Uint8Array): unknown {
  if (hasTooManyValues(bytes)) throw new Refusal(413, "too_large");
  return JSON.parse(Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length).toString());
}

/** Counts the commas and opening brackets of JSON that stand outside its texts. */
function hasTooManyValues(json: Uint8Array): boolean {
  if (json.length <= mostValues) return false;
  const [quote, backslash, comma, brace, bracket] = Buffer.from('"\\,{[');
  let values = 0;
  let inText = false;
  for (let at = 0; at < json.length && values <= mostValues; at++) {
    const byte = json[at];
    if (byte === quote) inText = !inText;
    else if (inText && byte === backslash) at++;
    else if (!inText && (byte === comma || byte === brace || byte === bracket)) values++;
  }
  return values > mostValues;
}

/** An answer with another status than 200, or with bytes in place of JSON. */
export class Answer {
  constructor(
    readonly status: number,
    readonly body: Fields | Iterable<Uint8Array> | AsyncIterable<Uint8Array> = {},
    readonly headers: Record<string, string> = {},
  ) {}
}

/**
 * What a group of calls answers, by method and path. Each runs at once and as a whole; its answer leaves when all
 * that it wrote is on disk.
 */
export type Calls = { readonly [route: string]: (call: Call) => Fields | Answer };

/** Finds the call for a path, and what stands in its braces. */
export class Routes {
  #routes: { method: string; path: string[]; run: Calls[string] }[];

  constructor(groups: readonly Calls[]) {
    this.#routes = groups.flatMap(Object.entries).map(([route, run]) => {
      const [method = "", path = ""] = route.split(" ");
      return { method, path: path.split("/"), run };
    });
  }

  find(method: string, path: string): { parts: string[]; run: Calls[string] } | undefined {
    const pieces = path.split("/");
    for (const route of this.#routes) {
      if (route.method !== method || route.path.length !== pieces.length) continue;
      const parts = partsOf(route.path, pieces);
      if (parts) return { parts, run: route.run };
    }
    return undefined;
  }
}

function partsOf(pattern: readonly string[], pieces: readonly string[]): string[] | undefined {
  const parts: string[] = [];
  for (const [index, expected] of pattern.entries()) {
    const piece = pieces[index] ?? "";
    if (expected.startsWith("{") && piece) parts.push(decode(piece));
    else if (piece !== expected) return undefined;
  }
  return parts;
}

function decode(piece: string): string {
  try {
    return decodeURIComponent(piece);
  } catch {
    return piece;
  }
}

import type { IncomingHttpHeaders } from "node:http";
import type { Json } from "#platform/platform.ts";
import { Given } from "./given.ts";
import { Refusal } from "./refusal.ts";

export type Fields = { [key: string]: Json };

/** One request, read whole. */
export class Call {
  #body: Given | undefined;

  constructor(
    /** What stands where its path has braces. */
    readonly parts: readonly string[],
    readonly query: URLSearchParams,
    readonly headers: IncomingHttpHeaders,
    readonly bytes: Uint8Array,
    /** Of whoever asks. It is for limits, and is never kept. */
    readonly address: string,
  ) {}

  get body(): Given {
    try {
      this.#body ??= new Given(JSON.parse(Buffer.from(this.bytes).toString() || "{}"));
      return this.#body;
    } catch (error) {
      throw error instanceof Refusal ? error : new Refusal(400, "bad_json");
    }
  }

  part(index: number): string {
    return this.parts[index] ?? "";
  }
}

/** An answer with another status than 200, or with bytes in place of JSON. */
export class Answer {
  constructor(
    readonly status: number,
    readonly body: Fields | Iterable<Uint8Array> = {},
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

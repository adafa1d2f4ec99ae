import { readFileSync } from "node:fs";
import { join } from "node:path";
import { RecentMap } from "#core/recent-map.ts";
import { programFolder } from "../threads/thread.ts";

interface SourceMap {
  readonly mappings: string;
  readonly sources: readonly string[];
}

/** Turns places in the page's minified scripts back into those in the sources, by the maps that the build leaves. */
export class SourcePlaces {
  /** Errors come again and again, and each look goes through a whole map. */
  readonly #found = new RecentMap<{ source: string | undefined }>(100);
  /** Read once for all places of an error, and then given back. */
  readonly #maps = new Map<string, SourceMap>();

  readonly sourceOf = (place: string): string | undefined => {
    const known = this.#found.get(place) ?? { source: this.#sourceOf(place) };
    this.#found.set(place, known);
    return known.source;
  };

  #sourceOf(place: string): string | undefined {
    // "assets/index-B1c2.js:9:4071" gives "../../../src/app/program.ts:42".
    const [, script, line, column] = /^assets\/([\w.-]+\.js):(\d+):(\d+)$/.exec(place) ?? [];
    if (!script) return undefined;
    try {
      // A stack counts from 1, a map from 0.
      return placeIn(this.#mapOf(script), Number(line) - 1, Number(column) - 1);
    } catch {
      // A later build has replaced it. The log then keeps the place in the script.
      return undefined;
    }
  }

  #mapOf(script: string): SourceMap {
    const path = join(programFolder, "dist/page/assets", `${script}.map`);
    const map = this.#maps.get(script) ?? (JSON.parse(readFileSync(path, "utf8")) as SourceMap);
    this.#maps.set(script, map);
    setImmediate(() => this.#maps.clear());
    return map;
  }
}

const digits = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
const digitOf = new Uint8Array(128);
for (const [digit, letter] of [...digits].entries()) digitOf[letter.charCodeAt(0)] = digit;

/**
 * Node's own `SourceMap` decodes all places at once, which takes 50 MB that the host never gives back. This goes through a
 * million letters while the host does nothing else, so it makes no objects on the way.
 */
function placeIn({ mappings, sources }: SourceMap, line: number, column: number): string | undefined {
  // Each place is told by how far it lies from the one before: column, source, line and column there, and a name.
  const at = new Int32Array(5);
  let found: { source: number; line: number } | undefined;
  let row = 0;
  let field = 0;
  let value = 0;
  let shift = 0;
  for (let index = 0; index <= mappings.length && row <= line; index++) {
    const letter = mappings[index] ?? ";";
    if (letter !== "," && letter !== ";") {
      // Six bits in each letter: the highest says whether more follow, and the lowest of the whole is the sign.
      const digit = digitOf[letter.charCodeAt(0)] ?? 0;
      value += (digit & 31) << shift;
      shift += 5;
      if (digit & 32) continue;
      at[field] = (at[field] ?? 0) + (value & 1 ? -(value >> 1) : value >> 1);
      field++;
      value = 0;
      shift = 0;
      continue;
    }
    if (row === line && field > 1) {
      const [start = 0, source = 0, sourceLine = 0] = at;
      if (start > column) break;
      found = { source, line: sourceLine };
    }
    field = 0;
    if (letter === ",") continue;
    row++;
    at[0] = 0;
  }
  return found && `${sources[found.source]}:${found.line + 1}`;
}

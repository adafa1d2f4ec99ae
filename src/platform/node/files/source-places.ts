import { readFileSync } from "node:fs";
import { SourceMap, type SourceMapping } from "node:module";
import { join } from "node:path";
import { programFolder } from "../threads/thread.ts";

/** Turns places in the page's minified scripts back into places in the sources, by the maps that the build leaves. */
export class SourcePlaces {
  /** Each is read with the first error in its script. */
  #maps = new Map<string, SourceMap>();

  /** "assets/index-B1c2.js:9:4071" gives "../../../src/app/program.ts:42". Nothing where there is no map. */
  readonly sourceOf = (place: string): string | undefined => {
    const [, script, line, column] = /^assets\/([\w.-]+\.js):(\d+):(\d+)$/.exec(place) ?? [];
    // A stack counts from 1, a map from 0.
    const found: Partial<SourceMapping> | undefined = script
      ? this.#mapOf(script)?.findEntry(Number(line) - 1, Number(column) - 1)
      : undefined;
    return found?.originalSource && `${found.originalSource}:${(found.originalLine ?? 0) + 1}`;
  };

  #mapOf(script: string): SourceMap | undefined {
    try {
      const path = join(programFolder, "dist/page/assets", `${script}.map`);
      const map = this.#maps.get(script) ?? new SourceMap(JSON.parse(readFileSync(path, "utf8")));
      this.#maps.set(script, map);
      return map;
    } catch {
      // A later build has replaced it. The log then keeps the place in the script.
      return undefined;
    }
  }
}

import { type Build, webOriginOf } from "#build";
import { hour } from "#core/durations.ts";
import { Family } from "#core/family.ts";
import { asInteger, asMap, asObject, asText, readJsonObject } from "#core/json.ts";
import { U64 } from "#crypto/primitives/u64.ts";
import type { Corpus } from "#net/api/service-calls.ts";
import type { Topic } from "./guide.ts";

const lasts = 6 * hour;

/**
 * The relay's rewordings of the assistant's answers. Each names the hash of the built-in answer that it replaces, so one
 * that was written for another build changes nothing.
 */
export class Overlay extends Family {
  #corpus: Corpus | undefined;
  #refreshedAt = Number.NEGATIVE_INFINITY;

  override async load(): Promise<void> {
    const stored = await this.app.secureStore.corpus.read();
    if (stored === undefined) return;
    const json = readJsonObject(stored);
    if (!json) return this.app.log("corpus", "cache_bad");
    const version = asInteger(json.version);
    const entries = asMap(json.entries, entryFromJson);
    if (version === undefined || entries.size === 0) return;
    this.#corpus = { version, entries };
    this.app.log("corpus", "cached", { v: version, published: entries.size });
  }

  get version(): number {
    return this.#corpus?.version ?? 0;
  }

  /** The answer that is in force. */
  answerOf({ answer, id }: Topic): string {
    const { build } = this.app.program;
    const entry = this.#corpus?.entries.get(id);
    const fits = entry?.base === baseOf(answer) && entry.answer.trim() !== "";
    return (fits && expandPlaceholders(entry.answer, build)) || expandPlaceholders(answer, build) || answer;
  }

  async refreshCorpus(): Promise<void> {
    const { clock, log, relay, secureStore } = this.app;
    if (clock.now() - this.#refreshedAt < lasts) return;
    const corpus = await relay.corpus(this.version);
    if (!corpus) return log("corpus", "refresh_skip", { have: this.version });
    const { entries, version } = corpus;
    this.#refreshedAt = clock.now();
    this.#corpus = corpus;
    await secureStore.corpus.save(JSON.stringify({ version, entries: Object.fromEntries(entries) }));
    log("corpus", "applied", { v: version, published: entries.size });
  }
}

/** What a rewording must name. Answers are written with "$kWebOrigin" unexpanded, so it is the same in every build. */
export function baseOf(answer: string): string {
  return U64.hex(U64.fnv1a64(answer));
}

/** Nothing when a placeholder is left that this build doesn't know. */
function expandPlaceholders(text: string, build: Build): string | undefined {
  const expanded = text.replace(/\$(\{kWebOrigin\}|kWebOrigin)/g, () => webOriginOf(build));
  return /\$[{A-Za-z_]/.test(expanded) ? undefined : expanded;
}

function entryFromJson(json: unknown): { answer: string; base: string } | undefined {
  const answer = asText(asObject(json)?.answer);
  const base = asText(asObject(json)?.base);
  return answer !== undefined && base ? { answer, base } : undefined;
}

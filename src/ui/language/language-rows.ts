import { searchable } from "#core/searchable.ts";
import { sizeLabel } from "./lang-index.ts";
import type { LangPack } from "./lang-pack.ts";
import type { Languages } from "./languages.ts";

export interface LanguageRow {
  code: string;
  /** What its speakers call it. */
  name: string;
  english: string;
  /** Whether its pack is here, or how much there is to fetch. */
  note?: string;
}

const builtIn: LanguageRow = { code: "en", name: "English", english: "Built in" };

/** English, and all that is published. The language in use is there in any case. */
export function languageRows(
  { langIndex = [], langInstalled }: Pick<Languages, "langIndex" | "langInstalled">,
  pack: LangPack | undefined,
): LanguageRow[] {
  const here = "On this device";
  const published = langIndex.map(({ code, name, english, bytes, sha256 }) => {
    const installed = langInstalled.get(code);
    const toFetch = `${installed ? "Update" : "Download"} · ${sizeLabel(bytes)}`;
    return { code, name, english, note: installed === sha256 ? here : toFetch };
  });
  if (!pack || published.some(({ code }) => code === pack.code)) return [builtIn, ...published];
  const { code, name, english } = pack;
  return [builtIn, { code, name, english, note: here }, ...published];
}

export function matchesLanguage(query: string, { code, name, english }: LanguageRow): boolean {
  const wanted = searchable(query.trim());
  return [code, name, english].some((text) => searchable(text).includes(wanted));
}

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

/** English, and all that is published; while that isn't known, at least the language in use. */
export function languageRows(
  { langIndex, langInstalled }: Pick<Languages, "langIndex" | "langInstalled">,
  pack: LangPack | undefined,
): LanguageRow[] {
  const here = "On this device";
  if (!langIndex) {
    if (!pack) return [builtIn];
    return [builtIn, { code: pack.code, name: pack.name, english: pack.english, note: here }];
  }
  const published = langIndex.map(({ code, name, english, bytes, sha256 }) => {
    const installed = langInstalled.get(code);
    const toFetch = `${installed ? "Update" : "Download"} · ${sizeLabel(bytes)}`;
    return { code, name, english, note: installed === sha256 ? here : toFetch };
  });
  return [builtIn, ...published];
}

export function matchesLanguage(query: string, { code, name, english }: LanguageRow): boolean {
  const wanted = query.trim().toLowerCase();
  return [code, name, english].some((text) => text.toLowerCase().includes(wanted));
}

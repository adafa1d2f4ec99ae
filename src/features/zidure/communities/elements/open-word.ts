import type { Lang } from "#ui/language/lang.ts";

const source = "Open (a community anyone may join)";

/** What says that anybody may join. "Open" alone would be ambiguous for translators. */
export function v4OpenWord(lang: Lang): string {
  const said = lang.tx(source);
  return said === source ? "Open" : said;
}

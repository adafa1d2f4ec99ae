import type { SpeechLanguages } from "#platform/platform.ts";

/** The languages that can be spoken in calls, by their tags. */
export const callLanguages: ReadonlyMap<string, string> = new Map([
  ["en-US", "English (US)"],
  ["en-GB", "English (UK)"],
  ["en-IN", "English (India)"],
  ["hi-IN", "Hindi"],
  ["kn-IN", "Kannada"],
  ["ta-IN", "Tamil"],
  ["te-IN", "Telugu"],
  ["ml-IN", "Malayalam"],
  ["mr-IN", "Marathi"],
  ["bn-IN", "Bengali"],
  ["gu-IN", "Gujarati"],
  ["pa-IN", "Punjabi"],
  ["ur-PK", "Urdu"],
  ["es-ES", "Spanish"],
  ["fr-FR", "French"],
  ["de-DE", "German"],
  ["pt-BR", "Portuguese"],
  ["it-IT", "Italian"],
  ["nl-NL", "Dutch"],
  ["ru-RU", "Russian"],
  ["ar-SA", "Arabic"],
  ["tr-TR", "Turkish"],
  ["zh-CN", "Chinese"],
  ["ja-JP", "Japanese"],
  ["ko-KR", "Korean"],
  ["id-ID", "Indonesian"],
  ["vi-VN", "Vietnamese"],
]);

/** What a language is called. For a variant that isn't listed, this is the name of another one of the language, or else its tag. */
export function languageName(tag: string): string {
  const wanted = tag.toLowerCase();
  const language = (one: string) => one.toLowerCase().split("-")[0];
  const all = [...callLanguages];
  const row =
    all.find(([one]) => one.toLowerCase() === wanted) ?? all.find(([one]) => language(one) === language(tag));
  return row?.[1] ?? tag;
}

/** The system may name English without a country. */
export function localeTagOf(language: string): string {
  return language === "en" ? "en-US" : language;
}

/** What the device can do with a language; nothing where it has no speech engine. `word` is what the device is called. */
export function languageState(
  tag: string,
  { installed, supported, translate }: SpeechLanguages,
  isTranslated: boolean,
  word: string,
): string | undefined {
  const wanted = tag.toLowerCase();
  const isIn = (tags: readonly string[]) =>
    tags.some((one) => [wanted, wanted.split("-")[0]].includes(one.toLowerCase()));
  const able = [...supported, ...translate];
  if (able.length === 0) return undefined;
  if (isTranslated) return isIn(able) ? `On this ${word}` : `Not on this ${word}`;
  if (isIn(installed)) return "Ready";
  return isIn(able) ? "Downloads on first use" : `Not on this ${word}`;
}

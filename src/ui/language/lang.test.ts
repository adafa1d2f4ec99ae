/*
 * Checks how texts are looked up in a `LangPack` through `Lang`: whole texts, templates with
 * slots, and texts joined from parts. The packs are built directly from a table, so no signature
 * or file is involved. `tx` is the way in, and the cases show which rule wins when several could
 * apply.
 */
import { expect, test } from "vitest";
import { Lang } from "./lang.ts";
import { LangPack } from "./lang-pack.ts";

function speaking(texts: Record<string, string>): Lang {
  const lang = new Lang();
  lang.use(new LangPack("de", "Deutsch", "German", "1", Object.entries(texts)));
  return lang;
}

/**
 * Two entries are dropped when the pack is built: "Never" has an empty translation, and "{0} –
 * {1}" has fewer than three letters of its own.
 */
const german = {
  Online: "Da",
  Never: "",
  Tap: "Tippen",
  "{0} days left": "noch {0} Tage",
  "{0} left": "{0} übrig",
  "Call {0}?": "{0} anrufen?",
  "{0} of {1} sent": "{1}/{0} verschickt ({2})",
  "Sent {0}": "Gesendet: {0}",
  "You made “{0}” · {1} left": "Du hast „{0}“ gegründet · {1} übrig",
  "{0} – {1}": "zu wenig Text",
};

// "3 days left" fits two templates, and the one with more fixed text is tried first. A slot may
// not swallow " · ", unless its value stands in quotation marks. Words in a slot are translated
// one template deep, so the third "Sent" in "Sent Sent Sent x" stays.
test.each([
  ["Online", "Da"],
  ["", ""],
  ["Never", "Never"],
  ["3 days left", "noch 3 Tage"],
  ["{0} days left", "noch {0} Tage"],
  ["Online · 3 days left", "Da · noch 3 Tage"],
  ["Anna · Offline", "Anna · Offline"],
  ["Tap — 3 days left, Online", "Tippen — noch 3 Tage, Da"],
  ["2 of 5 sent", "5/2 verschickt ({2})"],
  ["line\nbreak days left", "noch line\nbreak Tage"],
  ["Sent Online", "Gesendet: Da"],
  ["Sent Sent Sent x", "Gesendet: Gesendet: Sent x"],
  ["1 – 2", "1 – 2"],
  ["You made “Online” · Online left", "Du hast „Online“ gegründet · Da übrig"],
  ["You made “A · Online” · 2 left", "Du hast „A · Online“ gegründet · 2 übrig"],
])("%j is read as %j", (text, shown) => {
  expect(speaking(german).tx(text)).toBe(shown);
});

test("what people wrote stays as it is in a slot, and our own words are looked up there", () => {
  const lang = speaking(german);
  expect(lang.tx("Call {0}?", "Online")).toBe("Online anrufen?");
  expect(lang.tx("Call {0}?", ["Online"])).toBe("Da anrufen?");
  // Values are put in by a function and in one pass, so neither `$&` nor a `{1}` inside a value is
  // expanded. `{2}` was given no value and stays as written.
  expect(lang.tx("{0} of {1} sent", "$& {1}", 2)).toBe("2/$& {1} verschickt ({2})");
  expect(new Lang().tx("Call {0}?", "$'")).toBe("Call $'?");
});

test("a change of language is announced, and forgets what was looked up before", () => {
  const lang = speaking(german);
  const before = lang.pack;
  const heard: number[] = [];
  lang.listen(() => heard.push(lang.revision));
  expect(lang.plural(3, "1 day left", "3 days left")).toBe("noch 3 Tage");
  lang.use(before);
  expect(heard).toEqual([]);
  lang.use(undefined);
  // `speaking` made the first revision and using the same pack again made none, so the switch to
  // English is the second.
  expect([lang.tx("3 days left"), lang.code, heard]).toEqual(["3 days left", "en", [2]]);
});

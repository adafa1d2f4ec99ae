import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { fileURLToPath } from "node:url";
import { parseSync } from "vite";

// Brings the languages beside it in line with the program: a text that it has no more goes, and a new one is added with an empty
// translation, which stays English until somebody fills it in. Then publish the file.

const here = fileURLToPath(new URL(".", import.meta.url));
const sources = fileURLToPath(new URL("../../src/", import.meta.url));
/** Where texts for people stand. The assistant answers in English. */
const rooms =
  /^(app|features(?!\/help\/assistant\/)|records|ui)\/|^net\/(health\/net-meter|pack-shelf|api\/account-calls)\.ts$|^build\.ts$/;
const notShown = /\.(test|kit)\.tsx?$|\.d\.ts$/;

/** In these calls, attributes and fields, a single small word is for people too. */
const showing = /^(tx|plural)$/;
const shownIn = /^(title|subtitle|label|hint|text|message)$/;
/** What these are given is for the program or its log. */
const notShowing = /^(includes|elementsOf|(Type|Range)?Error|Over|RegExp)$/;
/** What else reads like a text and is none. */
const code = [
  /^V4|^(\{0\})?[A-Z][a-z]+([A-Z][a-z]*)+$|\{0\}[A-Z]/, // names, such as "SettingsPage"
  /^(Alt|Control|Meta|Shift|Tab)$/, // keys
  /^(a|button|input|textarea), |^\[data|^\(\w+-|^:?[\w-]+\(/, // styles and what they select
  /^M\{|^<|^https?:|^\{0\}\/|^\n/, // drawings, markup, addresses, programs
];

/** @type {Set<string>} */
const texts = new Set();
for (const file of readdirSync(sources, { recursive: true, encoding: "utf8" }).sort()) {
  const path = file.replaceAll("\\", "/");
  if (rooms.test(path) && /\.tsx?$/.test(path) && !notShown.test(path))
    collect(parseSync(path, readFileSync(sources + file, "utf8")).program, false);
}
// What is put together from pieces.
for (const text of readFileSync(`${here}composed.txt`, "utf8").trim().split("\n")) texts.add(text);

for (const file of readdirSync(here).filter((name) => name.endsWith(".json"))) {
  const { strings, ...language } = JSON.parse(readFileSync(here + file, "utf8"));
  const known = new Map(Object.entries(strings));
  const next = Object.fromEntries([...texts].map((text) => [text, known.get(text) ?? ""]));
  writeFileSync(here + file, `${JSON.stringify({ ...language, strings: next }, undefined, 2)}\n`);
  const open = Object.values(next).filter((translation) => translation === "").length;
  console.log(`${file}: ${texts.size} texts, ${open} to translate`);
}

/**
 * Takes the texts at and below a node of the syntax tree.
 * @param {any} node
 * @param {boolean} shown whether a single small word is one for people too
 */
function collect(node, shown) {
  if (Array.isArray(node)) for (const one of node) collect(one, shown);
  const isType = /^(Import|TS(?!As|NonNull|Satisfies|Param))/.test(node?.type);
  if (!node?.type || isType) return;
  for (const text of formsOf(node) ?? []) take(text, shown);

  const called = node.callee?.property?.name ?? node.callee?.name;
  const name = called ?? node.key?.name ?? node.name?.name;
  const isShown =
    name === undefined ? shown || node.type === "JSXElement" : (called ? showing : shownIn).test(name);
  for (const [part, child] of Object.entries(node)) {
    if (typeof child !== "object") continue;
    const isCode = part === "arguments" && notShowing.test(called);
    const inside = isCode ? child.filter((/** @type {any} */ one) => !formsOf(one)) : child;
    collect(inside, isShown && part !== "test" && part !== "callee");
  }
}

/**
 * What a text can read, with a "\0" for each slot that has no number yet: `${count} ${count === 1 ? "reply" : "replies"}` is
 * "\0 reply" and "\0 replies". Nothing if it is no text.
 * @param {any} node @returns {string[] | undefined}
 */
function formsOf({ type, value, quasis, expressions }) {
  if (type === "Literal") return typeof value === "string" ? [value] : undefined;
  if (type === "JSXText") return [value.trim().replace(/\s*\n\s*/g, " ")];
  if (type !== "TemplateLiteral") return undefined;
  return quasis.reduce(
    (/** @type {string[]} */ begun, /** @type {any} */ quasi, /** @type {number} */ at) => {
      const { consequent, alternate } = expressions[at - 1] ?? {};
      const [one, other] = [consequent, alternate].map((branch) => branch && formsOf(branch));
      const fillings = at === 0 ? [""] : one && other && begun.length < 8 ? [...one, ...other] : ["\0"];
      return begun.flatMap((text) => fillings.map((filling) => text + filling + quasi.value.cooked));
    },
    [""],
  );
}

/** @param {string} form @param {boolean} shown */
function take(form, shown) {
  // Slots that are written out keep their numbers, and the others follow.
  let slot = Math.max(-1, ...Array.from(form.matchAll(/\{(\d+)\}/g), ([, number]) => Number(number)));
  const text = form.replaceAll("\0", () => `{${++slot}}`);
  const letters = text.replace(/\{\d+\}/g, "");
  const isSentence =
    /^[^a-z]*[A-Z][^./]*[a-z]/.test(letters) ||
    /[\p{L}’'”.,)] [\p{L}“(:]/u.test(letters) ||
    /^\{0\} [a-z]{3,}( \{1\})?$/.test(text);
  const isWord = shown && /^[^a-z]*([a-z’]+|[A-Z ]+)[^a-z]*$/.test(letters);
  if ((isSentence || isWord) && /[A-Za-z]{2}/.test(letters) && !code.some((kind) => kind.test(text)))
    texts.add(text);
}

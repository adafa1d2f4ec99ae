import { orNone } from "#core/or-none.ts";

/** One card of an address book, as far as it is kept. Its numbers are as they were written. */
export interface BookEntry {
  name: string;
  numbers: string[];
}

const longestValue = 200;
/** A line of a card: an optional group, the property, its parameters, and its value. */
const wanted = /^(?:[\w-]+\.)?(BEGIN|FN|N|ORG|TEL)((?:;(?:"[^"]*"|[^:"])*)?):(.*)$/is;

/** The names and numbers of a vCard file, in any version from 2.1 to 4.0. Nothing for what has no card at all. */
export function readVCards(file: Uint8Array): BookEntry[] | undefined {
  const cards: { names: Map<string, string>; numbers: string[] }[] = [];
  for (const line of linesOf(octetsOf(file))) {
    // Photos are long, and nothing that is wanted is.
    const [, property = "", parameters = "", raw = ""] = (line.length < 4000 && wanted.exec(line)) || [];
    const name = property.toUpperCase();
    const card = cards.at(-1);
    if (name === "BEGIN" && /^vcard\s*$/i.test(raw)) cards.push({ names: new Map(), numbers: [] });
    else if (name === "TEL")
      card?.numbers.push(decoded(raw, parameters).replace(/^tel:/i, "").slice(0, longestValue));
    else if (name) card?.names.set(name, decoded(raw, parameters));
  }
  if (cards.length === 0) return undefined;
  return cards
    .filter(({ numbers }) => numbers.length > 0)
    .map(({ names, numbers }) => ({ name: nameOf(names), numbers }));
}

export interface LinkedCard {
  readonly name: string;
  readonly number: string;
  readonly links: readonly [label: string, url: string][];
}

/** GNOME's programs show these three, but only the first of several `URL`. */
const ofGnome = ["URL", "X-EVOLUTION-BLOG-URL", "X-EVOLUTION-VIDEO-URL"];

/** For a file that a contacts program can import, or for the address book of GNOME. */
export function writeVCard({ links, name, number }: LinkedCard, { forGnome = false } = {}): string {
  const escaped = name.replace(/[\\,;]/g, "\\$&").replace(/\p{Cc}+/gu, " ");
  const lines = [
    "BEGIN:VCARD",
    "VERSION:3.0",
    `FN:${escaped}`,
    `N:;${escaped};;;`,
    `TEL:${number}`,
    ...links.flatMap(([label, url], at) =>
      forGnome ? [`${ofGnome[at]}:${url}`] : [`item${at + 1}.URL:${url}`, `item${at + 1}.X-ABLabel:${label}`],
    ),
    "END:VCARD",
  ];
  return lines.map((line) => `${line}\r\n`).join("");
}

/** Joins what was folded: by a blank at the start of the next line, or in quoted-printable by "=" at the end of this one. */
function* linesOf(text: string): Generator<string> {
  let line = "";
  let isQuoted = false;
  for (const piece of text.split(/\r\n|\n|\r/)) {
    if (isQuoted && line.endsWith("=")) line = line.slice(0, -1) + piece;
    else if (/^[ \t]/.test(piece)) line += piece.slice(1);
    else {
      yield line;
      line = piece;
      isQuoted = /^[^:]{0,200}quoted-printable/i.test(piece);
    }
    // What is too long to be wanted needn't be put together.
    if (line.length > 8000) {
      line = line.slice(0, 4000);
      isQuoted = false;
    }
  }
  yield line;
}

/** One character for each byte: a fold may lie within a letter, so it is only known what a value says once that is whole. */
function octetsOf(file: Uint8Array): string {
  let octets = "";
  for (let at = 0; at < file.length; at += 8192)
    octets += String.fromCharCode(...file.subarray(at, at + 8192));
  return octets.replace(/^\xef\xbb\xbf/, "");
}

/** Older programs write as Windows did, and don't say so. */
function decoded(value: string, parameters: string): string {
  const octets = /quoted-printable/i.test(parameters)
    ? value.replace(/=([0-9a-f]{2})/gi, (_, hex: string) => String.fromCharCode(Number.parseInt(hex, 16)))
    : value;
  const bytes = Uint8Array.from(octets, (octet) => octet.charCodeAt(0));
  const charset = /charset=([\w-]+)/i.exec(parameters)?.[1] ?? "utf-8";
  const read = (name: string) => orNone(() => new TextDecoder(name, { fatal: true }).decode(bytes));
  return read(charset) ?? read("utf-8") ?? new TextDecoder("windows-1252").decode(bytes);
}

function nameOf(names: ReadonlyMap<string, string>): string {
  const [family = "", given = ""] = names.get("N")?.split(/(?<!\\);/) ?? [];
  const name = [names.get("FN"), `${given} ${family}`, names.get("ORG")?.split(/(?<!\\);/)[0]].find((one) =>
    one?.trim(),
  );
  return (name ?? "")
    .replace(/\\(.)/g, (_, sign: string) => (/n/i.test(sign) ? " " : sign))
    .trim()
    .slice(0, longestValue);
}

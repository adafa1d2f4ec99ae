/*
 * Hands address-book files to `readVCards` as raw bytes and compares the names and numbers that
 * come out, then reads back a card that `writeVCard` made.
 */
import { expect, test } from "vitest";
import { utf8 } from "#crypto/primitives/encoding.ts";
import { readVCards, writeVCard } from "./vcard.ts";

// In the last card, `TEL:9` stands behind a blank, so it is the photo's last fold and no number.
test.each([
  [
    'FN:Ann\r\n  Lee\r\nitem1.TEL;type=CELL:+49 151\r\nTEL;VALUE=uri;TYPE="a:b":tel:+1-555',
    "Ann Lee",
    ["+49 151", "+1-555"],
  ],
  ["N;CHARSET=UTF-8;ENCODING=QUOTED-PRINTABLE:M=C3=BC=\nller;J=C3=B6rg\nTEL;HOME:1", "Jörg Müller", ["1"]],
  [`ORG:Smith\\, Sons;Sales\nPHOTO;ENCODING=b:${"A\n ".repeat(9000)}TEL:9\ntel:2`, "Smith, Sons", ["2"]],
])("card %# is read", (lines, name, numbers) => {
  const file = `\ufeffBEGIN:VCARD\n${lines}\nEND:VCARD\nBEGIN:VCARD\nFN:No number\nEND:VCARD`;
  expect(readVCards(utf8(file))).toEqual([{ name, numbers }]);
});

test.each([
  ["as Windows writes, without a word of it", "FN:J\xf6rg \x80", "Jörg €"],
  ["the same as quoted signs", "FN;ENCODING=QUOTED-PRINTABLE:J=F6rg", "Jörg"],
  ["in an alphabet that it names", "FN;CHARSET=KOI8-R:\xe1\xce\xce\xc1", "Анна"],
  ["in UTF-8, folded within a letter", "FN:J\xc3\r\n \xb6rg", "Jörg"],
])("a name is read that stands there %s", (_, line, name) => {
  // Latin-1 turns each character into one byte, so `\x80` reaches the reader as that very byte.
  const file = Buffer.from(`BEGIN:VCARD\r\n${line}\r\nTEL:1\r\nEND:VCARD\r\n`, "latin1");
  expect(readVCards(file)).toEqual([{ name, numbers: ["1"] }]);
});

test("a name can't add lines to a card that is written", () => {
  // The line break becomes one blank and the semicolon is escaped, so `TEL:666` stays within the
  // name.
  const file = writeVCard({ name: "A;\r\nTEL:666", number: "+1", links: [] });
  expect([readVCards(utf8(file)), readVCards(utf8("name,number\nAnn,1"))]).toEqual([
    [{ name: "A; TEL:666", numbers: ["+1"] }],
    undefined,
  ]);
});

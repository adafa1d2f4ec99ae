import { expect, test } from "vitest";
import { readVCards, writeVCard } from "./vcard.ts";

test.each([
  [
    'FN:Ann\r\n  Lee\r\nitem1.TEL;type=CELL:+49 151\r\nTEL;VALUE=uri;TYPE="a:b":tel:+1-555',
    "Ann Lee",
    ["+49 151", "+1-555"],
  ],
  ["N;CHARSET=UTF-8;ENCODING=QUOTED-PRINTABLE:M=C3=BC=\nller;J=C3=B6rg\nTEL;HOME:1", "Jörg Müller", ["1"]],
  [`ORG:Smith\\, Sons;Sales\nPHOTO;ENCODING=b:${"A\n ".repeat(9000)}TEL:9\ntel:2`, "Smith, Sons", ["2"]],
])("card %# is read", (lines, name, numbers) => {
  expect(readVCards(`BEGIN:VCARD\n${lines}\nEND:VCARD\nBEGIN:VCARD\nFN:No number\nEND:VCARD`)).toEqual([
    { name, numbers },
  ]);
});

test("a name can't add lines to a card that is written", () => {
  const file = writeVCard({ name: "A;\r\nTEL:666", number: "+1", links: [] });
  expect([readVCards(file), readVCards("name,number\nAnn,1")]).toEqual([
    [{ name: "A; TEL:666", numbers: ["+1"] }],
    undefined,
  ]);
});

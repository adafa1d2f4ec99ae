/*
 * Checks mentions through a real draft: which names a text and cursor offer, which one is marked,
 * and what the keys then do. Text goes in by `draft.type` and keys by `takeKey`, so no field or
 * page is needed.
 */
import { expect, test } from "vitest";
import type { Group } from "#records/group.ts";
import { friends } from "#test/friends.ts";
import { idOf } from "#test/letters.ts";
import { Visit } from "../visit.ts";
import { takeKey } from "./field-keys.ts";

/**
 * Both drafts belong to the same app and contact; only `many` has a group, so only there can two
 * colons offer anything.
 */
async function chats() {
  const { a, atA, b } = await friends();
  a.app.handles.learnHandle(idOf(b), "Dora");
  a.app.handles.learnHandle("c", "dan");
  const group = { name: "Old Boys", members: [idOf(a), idOf(b), "c"] } as Group;
  return { atA, two: new Visit(a.app, atA).draft, many: new Visit(a.app, { ...atA, group }).draft };
}

// A bar in the typed text stands for the cursor, and two bars enclose a selection, which offers
// nobody.
test("the word at the cursor decides who is offered", async () => {
  const { many, two } = await chats();
  for (const [draft, typed, offered] of [
    [many, ":|", [":dan", ":Dora"]],
    [many, "hi\n:DO|x", [":Dora"]],
    [many, "::old|", ["::Old Boys"]],
    [many, "::new|", []],
    [many, "a:d|", []],
    [many, ":d |", []],
    [many, "|:d|", []],
    [two, ":d|", [":Dora"]],
    [two, "::|", []],
  ] as const) {
    const text = typed.replaceAll("|", "");
    // The end is counted from the back: "|:d|" gives 0 and 2, while a single bar gives the same
    // place twice.
    draft.type(text, typed.indexOf("|"), text.length - (typed.length - 1 - typed.lastIndexOf("|")));
    expect(
      draft.mentions.items.map(({ text }) => text),
      typed,
    ).toEqual(offered);
  }
});

test("Enter takes the name that was begun, and sends a smiley or a name that is written out", async () => {
  const { many, two } = await chats();
  for (const [draft, typed, taken] of [
    [two, ":d", undefined],
    [two, "hi :Do", "hi :Dora "],
    [two, ":dora", undefined],
    [many, "::", undefined],
    [many, "::o", undefined],
    [many, "::ol", "::Old Boys "],
  ] as const) {
    draft.type(typed);
    // A name is marked from two characters after the colons on, unless it is written out in full.
    // `taken && 0` expects 0 or undefined.
    expect(draft.mentions.marked, typed).toBe(taken && 0);
    if (!taken) continue;
    takeKey(draft, { key: "Enter", shiftKey: false });
    // An Enter that is held down repeats, and must not send the text that the first one completed.
    takeKey(draft, { key: "Enter", shiftKey: false, repeat: true });
    expect(draft.text).toBe(taken);
  }
});

// One letter offers dan and Dora but marks neither. ArrowUp then starts at the last, and three
// times ArrowDown goes 0, 1, 0.
test("keys choose among them, and Enter sends while none is chosen", async () => {
  const { atA, many, two } = await chats();
  for (const [keys, text] of [
    [["Tab"], "hi :dan , you"],
    [["ArrowUp", "Enter"], "hi :Dora , you"],
    [["ArrowDown", "ArrowDown", "ArrowDown", "Enter"], "hi :dan , you"],
    [["ArrowDown", "Escape"], "hi :d, you"],
  ] as const) {
    many.type("");
    many.type("hi :d, you", 5);
    for (const key of keys) expect(takeKey(many, { key, shiftKey: false })).toBe(true);
    expect(many).toMatchObject({ text, caret: text.indexOf(","), mentions: { items: [] } });
    // With the list closed, Escape is no longer taken here and stays free for others.
    expect(takeKey(many, { key: "Escape", shiftKey: false })).toBe(false);
  }
  two.type("fine :D");
  takeKey(two, { key: "Enter", shiftKey: false });
  expect(atA.messages).toMatchObject([{ text: "fine :D" }]);
});

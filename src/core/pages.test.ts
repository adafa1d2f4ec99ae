/*
 * Drives the pages of one test phone through opening, going back and closing, and checks what is
 * logged, which page goes and when the user is asked. The order of calls matters, since the way
 * back depends on the area in front, on the steps still open and on the questions of keepers.
 */
import { expect, test } from "vitest";
import { phones } from "#test/phone.ts";

const ChatPage = () => null;
const InfoSheet = () => null;

test("the log tells where the user went", async () => {
  const [phone] = await phones(1);
  const { pages } = phone.app;
  const { id: chat } = pages.open(ChatPage, {});
  pages.open(InfoSheet, {}, { over: true });
  pages.back();
  const { id: lockSheet } = pages.open(InfoSheet, {}, { layer: "lock" });
  // The sheet on the lock layer lies above, but the log compares pages within one layer, so this
  // one still counts as the top of main.
  pages.close(chat);
  pages.close(lockSheet);
  const moves = phone.log
    .filter((line) => line.includes("[ui]"))
    .map((line) => line.replace(/.*\[ui\] /, ""));
  expect(moves).toEqual([
    'open  {"s":"ChatPage","from":"main"}',
    'open  {"s":"InfoSheet","from":"ChatPage"}',
    'close  {"s":"InfoSheet","to":"ChatPage"}',
    'open  {"s":"InfoSheet","from":"lock"}',
    'close  {"s":"ChatPage","to":"main"}',
    'close  {"s":"InfoSheet","to":"lock"}',
  ]);
});

test("going back leads through the area in front, and leaves what waits in the others", async () => {
  const [phone] = await phones(1);
  const { pages } = phone.app;
  const left = (name: string) => pages.inArea(name).length;
  pages.open(ChatPage, {}, { area: "left" });
  pages.open(ChatPage, {}, { area: "right" });
  pages.bringToFront("left");
  pages.open(InfoSheet, {}, { over: true });
  // One page over the window and one in the left area; the page on the right doesn't count.
  expect(pages.depth).toBe(2);
  pages.back();
  expect([left("left"), pages.stack.length]).toEqual([1, 0]);
  pages.back();
  expect([left("left"), left("right"), pages.back()]).toEqual([0, 1, false]);
  pages.bringToFront("right");
  pages.back();
  expect(left("right")).toBe(0);
});

test("the way back isn't used up by a page that is closed and still fades", async () => {
  const [phone] = await phones(1);
  const { pages } = phone.app;
  pages.open(ChatPage, {});
  const { id } = pages.open(InfoSheet, {}, { over: true });
  // The step is newer than the sheet and would take the next way back, but it ends once the page
  // with this `leave` is closed.
  pages.stepIn({ layer: "main", area: undefined, leave: pages.stack.at(-1)?.leave }, () => {});
  pages.close(id);
  pages.back();
  expect(pages.stack).toEqual([]);
});

test("a changed form is left only when the user agrees, by the way back as by the start of its area, and no lock waits for them", async () => {
  const [phone] = await phones(1);
  const { pages } = phone.app;
  const area = "left";
  const answers: ((sure: boolean) => void)[] = [];
  const mayGo = () => new Promise<boolean>((answer) => answers.push(answer));
  const openForm = () => {
    pages.open(ChatPage, {}, { area });
    // `leave` ties the keeper to its page: the question is found by comparing this very function.
    const { leave } = pages.inArea(area).at(-1) ?? {};
    return pages.keep({ layer: "main", area, leave, mayGo });
  };
  pages.bringToFront(area);
  const endChange = openForm();
  expect(pages.back()).toBe(false);
  const toStart = pages.backToStart(area);
  // Both ways out have asked by now, so two answers wait. `splice` empties the list for the counts
  // below.
  for (const answer of answers.splice(0)) answer(false);
  expect(await toStart).toBe(false);
  expect([pages.inArea(area).length, pages.isKept]).toEqual([1, false]);
  const again = pages.backToStart(area);
  answers.pop()?.(true);
  expect([await again, pages.inArea(area).length]).toEqual([true, 0]);

  endChange();
  openForm()();
  pages.back();
  openForm();
  // Closing everything asks nobody, so no new answer is waited for.
  pages.closeAll();
  expect([pages.inArea(area).length, answers.length]).toEqual([0, 0]);

  // Without a `leave` it stands on no page, so a notice may still lead away.
  const endOnTab = pages.keep({ layer: "main", mayGo });
  expect(pages.isKept).toBe(false);
  endOnTab();
});

/*
 * Runs a draft's link card on a test clock, from typing through the pause and the fetch to what
 * the other side receives. The replaced fetcher takes its delay and its outcome from the address
 * itself, so a test can work out the exact moment at which a card appears. What counts is the
 * card's state after a typed text, the addresses that were asked for, and the messages that
 * arrived.
 */
import { expect, test } from "vitest";
import type { Unsent } from "#records/unsent.ts";
import { seconds } from "#test/clock.ts";
import { friends } from "#test/friends.ts";
import { Visit } from "../../visit.ts";
import { Drafts } from "./drafts.ts";

/** A page that takes so many seconds. */
const page = (takes: number, name = "page") => `https://velmura.invalid/${name}/${takes}`;

async function writing() {
  const { a, atA, atB } = await friends();
  const asked: string[] = [];
  // The address is noted before the wait, so a failed or empty fetch counts as asked too. page(5)
  // ends in 5 and takes five seconds; "broken" in an address throws after the wait, and "blank"
  // finds nothing.
  a.program.linkPreviewFetcher.fetch = async (url) => {
    asked.push(url);
    await a.clock.sleep(seconds(Number(url.split("/").at(-1))));
    if (url.includes("broken")) throw new Error("broken");
    return url.includes("blank")
      ? undefined
      : { url, host: "velmura.invalid", title: "Page", description: "" };
  };
  const kept = new Map<string, Unsent>();
  const visit = new Visit(a.app, atA, new Drafts(kept));
  const { draft } = visit;
  return {
    a,
    asked,
    atA,
    draft,
    kept,
    visit,
    /** How the card stands so long after this was typed. */
    async type(text: string, ms: number) {
      draft.type(text);
      await a.clock.skip(ms);
      const { shown } = draft.card;
      return shown?.preview ? "built" : shown ? "building" : "none";
    },
    arrived: () => atB.messages.map(({ text, linkPreview }) => [text, linkPreview?.url]),
  };
}

test("a card is built after a pause, once, and goes with its text", async () => {
  const { a, arrived, asked, draft, type } = await writing();
  expect(await type("see https://velmura.inv", 599)).toBe("none");
  expect(await type(`see ${page(2)}`, 599)).toBe("none");
  // The full stop isn't part of the address, but the keystroke starts the pause of 600 ms anew, so
  // the fetch begins only at the end of this wait.
  expect(await type(`see ${page(2)}.`, 600)).toBe("building");
  // The first build is still under way, and its card isn't this one's.
  expect(await type(`see ${page(3)}`, seconds(2))).toBe("none");
  // page(2) came in at the end of those two seconds, and only then did page(3) get its turn. This
  // keystroke restarts its pause, so 600 ms and 3 seconds make 3600.
  expect(await type(`see ${page(3)}.`, 3600)).toBe("built");
  draft.send();
  await a.clock.settle();
  expect(arrived()).toEqual([[`see ${page(3)}.`, page(3)]]);
  expect([asked, draft.card.shown]).toEqual([[page(2), page(3)], undefined]);
});

test("a text whose card isn't ready is out of the field at once, and neither lost nor overtaken", async () => {
  const { a, arrived, asked, atA, draft, kept, type, visit } = await writing();
  await type(page(5), 600);
  draft.send();
  draft.send();
  await type("and this", 0);
  draft.send();
  await type(page(20), 0);
  draft.send();
  await type(" more", 0);
  visit.leave();
  expect([atA.messages.length, arrived()]).toEqual([3, []]);

  await a.clock.skip(seconds(5));
  const first = [
    [page(5), page(5)],
    ["and this", undefined],
  ];
  expect(arrived()).toEqual(first);
  // Six seconds after it was sent, page(20) has waited as long as a text may. It goes without its
  // card, which follows at 20 seconds.
  await a.clock.skip(seconds(1));
  expect(arrived()).toEqual([...first, [page(20), undefined]]);
  await a.clock.skip(seconds(14));
  expect(arrived()).toEqual([...first, [page(20), page(20)]]);
  expect([asked, draft.text, [...kept.values()].map(({ text }) => text)]).toEqual([
    [page(5), page(20)],
    " more",
    [" more"],
  ]);
});

test("a text that waits for its card outlives the program", async () => {
  const { a, arrived, draft, type } = await writing();
  await type(page(5), 0);
  draft.send();
  await a.clock.skip(seconds(1));
  await a.restart();
  await a.clock.skip(seconds(60));
  expect(arrived()).toEqual([[page(5), undefined]]);
});

test("a page with nothing to show leaves no card turning, and isn't asked again", async () => {
  const { a, arrived, asked, draft, type } = await writing();
  const broken = page(1, "broken");
  const blank = page(1, "blank");
  for (const url of [broken, blank]) {
    expect([await type(url, 600), await type(`${url} is`, 1000)]).toEqual(["building", "none"]);
    // 600 ms would be enough for another build to start, but the address is remembered as one
    // without a preview.
    expect(await type(`${url} is it`, 600)).toBe("none");
  }
  draft.send();
  await a.clock.settle();
  expect([asked, arrived()]).toEqual([[broken, blank], [[`${blank} is it`, undefined]]]);
});

test("no card goes where it was closed, with view-once, or against the setting", async () => {
  const { a, arrived, asked, draft, type } = await writing();
  await type(page(1), 600);
  draft.card.dismiss();
  expect(await type(`${page(1)} closed`, 2000)).toBe("none");
  // This message has neither a wanted link nor an option, so the dismissal outlives it and page(1)
  // gets no card in the next text either.
  draft.send();
  expect(await type(`${page(1)} again`, 2000)).toBe("none");

  expect(await type(page(2), 3000)).toBe("built");
  draft.oneShot.arm({ viewOnce: true });
  expect([draft.card.shown, await type(page(3), 5000)]).toEqual([undefined, "none"]);
  draft.send();

  // The view-once message has cleared the dismissal. The card is there right after the pause,
  // although the page takes a second, because page(1) isn't fetched again.
  expect(await type(page(1), 600)).toBe("built");
  await a.app.settings.set("linkPreviews", false);
  draft.send();
  expect(await type(page(4), 5000)).toBe("none");
  expect(arrived().map(([, card]) => card)).toEqual([undefined, undefined, undefined]);
  expect(asked).toEqual([page(1), page(2)]);
});

test("a card that was closed stays so for whoever comes back to the text, or has it back unsent", async () => {
  const { a, arrived, atA, draft, type, visit } = await writing();
  await type(page(1), 600);
  draft.card.dismiss();
  visit.leave();
  const next = new Visit(a.app, atA, visit.drafts);
  a.disk.fill();
  // Not awaited, so that the chat is left before the failure. The text then goes back to the kept
  // drafts with its closed address, and the next visit finds both.
  const failing = next.draft.send();
  next.leave();
  await failing;
  a.disk.free();
  await new Visit(a.app, atA, visit.drafts).draft.send();
  await a.clock.skip(seconds(5));
  expect(arrived()).toEqual([[page(1), undefined]]);
});

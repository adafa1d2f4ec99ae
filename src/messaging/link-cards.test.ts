/*
 * Checks on the test clock how long a text is held for its link's card, and what becomes of a card
 * that comes later. The fetcher is replaced by one that sleeps for the seconds at the end of the
 * address, so the number in page() picks the case. The second test hands cards to a message
 * directly.
 */
import { expect, test } from "vitest";
import { seconds } from "../../test/clock.ts";
import { friends } from "../../test/friends.ts";
import type { Conversation } from "../records/conversation.ts";

/** A page that takes so many seconds. */
const page = (takes: number) => `https://velmura.invalid/${takes}`;

test("a text waits a little for the card of its link, which may also follow it", async () => {
  const { a, atA, atB } = await friends();
  const { linkCards, messageStore, settings } = a.app;
  const asked: string[] = [];
  a.program.linkPreviewFetcher.fetch = async (url) => {
    asked.push(url);
    await a.clock.sleep(seconds(Number(url.split("/").at(-1))));
    return { url, host: "velmura.invalid", title: "Page", description: "" };
  };
  const cards = ({ messages }: Conversation) => messages.map(({ linkPreview }) => linkPreview?.url);
  for (const takes of [2, 10, 40]) {
    await linkCards.sendMessageWithCard(atA, `see ${page(takes)}`);
    await a.clock.skip(1);
  }
  await linkCards.sendMessageWithCard(atA, "or not");
  await a.clock.settle();
  // The sender has all four at once, while even the text without a link waits behind those before
  // it.
  expect([atA.messages.length, atB.messages.length]).toEqual([4, 0]);
  await a.clock.skip(seconds(3));
  expect(atB.messages.at(-1)?.text).toBe("or not");
  expect(cards(atB)).toEqual([page(2), undefined, undefined, undefined]);
  await a.clock.skip(seconds(60));
  // The 2 second card went with its text, the 10 second one came after it, and the 40 second one
  // not at all.
  const expected = [page(2), page(10), undefined, undefined];
  expect([cards(atA), cards(atB)]).toEqual([expected, expected]);
  const stored = await messageStore.loadAllMessages(atA.contact.id);
  expect(stored.map(({ linkPreview }) => linkPreview?.url)).toEqual(expected);

  await linkCards.sendMessageWithCard(atA, `again ${page(10)}`);
  await settings.set("linkPreviews", false);
  await linkCards.sendMessageWithCard(atA, `once more ${page(10)}`);
  await a.clock.settle();
  expect(cards(atB).slice(4)).toEqual([page(10), undefined]);
  // Five links, three fetches: the repeated page(10) got its card without another, and with
  // previews off none was made.
  expect(asked).toEqual([2, 10, 40].map(page));
});

test("a message takes only the card of its own first link, and no second one", async () => {
  const { a, atA } = await friends();
  const { linkCards, outgoing } = a.app;
  await outgoing.write(atA, `${page(1)} and ${page(2)}`);
  const [message] = atA.messages;
  if (!message) throw new Error("no message");
  const attach = (url: string) =>
    linkCards.attachLateCard(atA, message, { url, host: "", title: url, description: "" });
  // Tried in this order: page(2) isn't the first link, page(1) is, and the last try finds a card
  // already there.
  expect([await attach(page(2)), await attach(page(1)), await attach(page(1))]).toEqual([false, true, false]);
});

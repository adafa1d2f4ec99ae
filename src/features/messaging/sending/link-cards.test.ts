/*
 * Checks when a text leaves, and with which card, while the page behind its link loads slowly. The
 * pages are faked on the phone's own clock, so each test decides by its skips whether a card comes
 * within the 2.5 seconds that a text waits, within the 30 seconds after that, or too late. The
 * large table puts deeds such as an edit, a block or a lost connection into that wait and compares
 * what the other side ends up with.
 */
import { expect, test, vi } from "vitest";
import type { AppState } from "#app/app-state.ts";
import { fromUtf8 } from "#crypto/primitives/encoding.ts";
import type { Conversation } from "#records/conversation.ts";
import type { Message } from "#records/message.ts";
import { minutes, seconds } from "#test/clock.ts";
import { friends, storedAt } from "#test/friends.ts";
import type { Phone } from "#test/phone.ts";

/** A page that takes so many seconds. */
const page = (takes: number) => `https://velmura.invalid/${takes}`;

/** Gives the list of those that are asked for. */
function servePages({ clock, program }: Phone): string[] {
  // The caller gets this same array, so addresses that are fetched later still show up in it.
  const asked: string[] = [];
  program.linkPreviewFetcher.fetch = async (url) => {
    asked.push(url);
    // The number at the end of the address is the delay: `/10` answers after ten seconds of the
    // test clock, which pass only when a test skips them.
    await clock.sleep(seconds(Number(url.split("/").at(-1))));
    return { url, host: "velmura.invalid", title: "Page", description: "" };
  };
  return asked;
}

test("a text waits a little for the card of its link, which may also follow it", async () => {
  const { a, atA, atB } = await friends();
  const { linkCards, messageStore, settings } = a.app;
  const asked = servePages(a);
  const cards = ({ messages }: Conversation) => messages.map(({ linkPreview }) => linkPreview?.url);
  // One page for each outcome: 2 is within the wait of 2.5 seconds, 10 misses it but follows
  // later, and 40 is beyond 2.5 + 30 seconds, so its card is dropped.
  for (const takes of [2, 10, 40]) {
    await linkCards.sendMessageWithCard(atA, `see ${page(takes)}`);
    await a.clock.skip(1);
  }
  await linkCards.sendMessageWithCard(atA, "or not");
  await a.clock.settle();
  // The last text has no link, yet it stays behind the three before it, so that the order is kept.
  expect([atA.messages.length, atB.messages.length]).toEqual([4, 0]);
  await a.clock.skip(seconds(3));
  expect(atB.messages.at(-1)?.text).toBe("or not");
  expect(cards(atB)).toEqual([page(2), undefined, undefined, undefined]);
  await a.clock.skip(seconds(60));
  const expected = [page(2), page(10), undefined, undefined];
  expect([cards(atA), cards(atB)]).toEqual([expected, expected]);
  const stored = await messageStore.loadAllMessages(atA.contact.id);
  expect(stored.map(({ linkPreview }) => linkPreview?.url)).toEqual(expected);

  // The card of this page is known by now, so the text needn't wait. With the setting off, the
  // next one goes without a card although the same one is still known.
  await linkCards.sendMessageWithCard(atA, `again ${page(10)}`);
  await settings.set("linkPreviews", false);
  await linkCards.sendMessageWithCard(atA, `once more ${page(10)}`);
  await a.clock.settle();
  expect(cards(atB).slice(4)).toEqual([page(10), undefined]);
  // Three fetches for five links: neither the known card nor the switched-off setting led to
  // another.
  expect(asked).toEqual([2, 10, 40].map(page));
});

type Deed = (app: AppState, chat: Conversation, message: Message) => unknown;

const deeds = {
  react: ({ messages }, chat, message) => messages.react(chat, message, "👍"),
  edit: ({ messages }, chat, message) => messages.editMessage(chat, message, `${message.text} edited`),
  unsend: ({ messages }, chat, message) => messages.unsend(chat, message),
  deleteForThem: ({ messages }, chat, message) => messages.deleteForThem(chat, message),
  deleteForMe: ({ messages }, chat, message) => messages.deleteForMe(chat, message),
  undo: ({ messages }) => messages.undoDeleteForMe(),
  clear: ({ conversations }, chat) => conversations.clearChat(chat),
  deleteChat: ({ conversations }, chat) => conversations.deleteConversation(chat),
  block: ({ blocks }, { contact }) => blocks.setBlocked(contact.accountId ?? "", true),
  lock: ({ appLock }) => appLock.lockNow(),
  unlock: ({ appLock }) => appLock.unlock(),
  cut: ({ connection }) => connection.disconnect(),
  connect: ({ connection }) => connection.connectChannel(),
  wait: () => {},
} satisfies Record<string, Deed>;

/**
 * Only part of a message, for `toMatchObject`. The title is the one that `servePages` gives to
 * every page.
 */
const withCard = { linkPreview: { title: "Page" } };
const edited = { ...withCard, text: expect.stringContaining("edited"), edited: true };
const next = { text: "next" };

// A second passes after each deed but those at the lock, and the text waits for two and a half.
test.for<[takes: number, done: (keyof typeof deeds)[], arrives: object[]]>([
  [2, ["react"], [{ ...withCard, reaction: "👍" }, next]],
  [5, ["edit"], [edited, next]],
  [5, ["unsend"], [next]],
  [5, ["deleteForThem"], [next]],
  [2, ["deleteForMe"], [next]],
  [5, ["deleteForMe", "undo", "edit"], [edited, next]],
  [9, ["deleteForMe", "wait", "wait", "undo"], [withCard, next]],
  [5, ["clear"], []],
  [5, ["deleteChat"], []],
  [5, ["block"], []],
  [2, ["lock", "unlock", "edit"], [edited, next]],
  [5, ["lock", "wait", "wait", "wait", "unlock"], [withCard, next]],
  [5, ["cut", "wait", "wait", "connect"], [withCard, next]],
])("while a text waits for a page of %i s: %j", async ([takes, done, arrives]) => {
  const { a, atA, atB } = await friends();
  const { app, clock } = a;
  servePages(a);
  app.appLock.appLockEnabled = true;
  // The spy still calls the real method. It keeps the bodies as they are before they are sealed,
  // where the link can be read.
  const sealed = vi.spyOn(app.outgoing, "stampEnvelope");
  await app.linkCards.sendMessageWithCard(atA, page(takes));
  await clock.skip(1);
  await app.outgoing.sendMessage(atA, "next");
  // Looked up anew for each deed, as a deed may have removed the chat. `atA` stands in when there
  // is none.
  const chat = () => app.conversations.byId(atA.contact.id) ?? atA;
  // For example, with a page of 9 seconds the text is deleted at 0 and brought back at 3, so its
  // wait ends at 2.5 while it is gone. It must still leave after the undo, and its card follows at
  // 9.
  for (const deed of done) {
    await deeds[deed](app, chat(), chat().messages[0] as Message);
    await clock.skip(seconds(deed === "lock" || deed === "unlock" ? 0 : 1));
  }
  // Long enough for the slowest row, whose page needs 9 seconds.
  await clock.skip(seconds(10));
  expect(atB.messages).toMatchObject(arrives);
  // Where both texts arrive, the sender's own copy must have the card too. In the other rows the
  // link must not have been in anything that was sealed, which is stricter than its absence from
  // the other chat.
  if (arrives.length === 2)
    expect(chat().messages).toMatchObject([{ ...withCard, status: "delivered" }, next]);
  else expect(sealed.mock.calls.map(([body]) => fromUtf8(body)).join()).not.toContain(page(takes));
});

test("the card of a text that was taken back from the others still follows it to the user's other devices", async () => {
  const { a, b, atA } = await friends();
  const tablet = await a.another();
  await a.clock.skip(minutes(1));
  servePages(a);
  await a.app.linkCards.sendMessageWithCard(atA, page(8));
  // The text left without its card at 2.5 seconds, so at 4 it is already with the others when it
  // is taken back. The card is there only at 8.
  await a.clock.skip(seconds(4));
  await a.app.messages.deleteForThem(atA, atA.messages[0] as Message);
  await a.clock.skip(seconds(10));
  expect(await storedAt(tablet, b)).toMatchObject([withCard]);
});

test("a message takes only the card of its own first link, and no second one", async () => {
  const { a, atA } = await friends();
  const { linkCards, outgoing } = a.app;
  await outgoing.sendMessage(atA, `${page(1)} and ${page(2)}`);
  const [message] = atA.messages;
  if (!message) throw new Error("no message");
  const attach = (url: string) =>
    linkCards.attachLateCard(atA, message, { url, host: "", title: url, description: "" });
  // The calls run one after another. The second link's card is refused, the first link's is taken,
  // and the same one again is refused because the message has a card by then.
  expect([await attach(page(2)), await attach(page(1)), await attach(page(1))]).toEqual([false, true, false]);
});

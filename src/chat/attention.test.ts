/*
 * Follows messages from one friend to the other and checks when they count as read. The test flips
 * `inFront` by hand, calls `window.changed()` to announce it, and skips the clock so that messages
 * and receipts get through.
 */
import { expect, test } from "vitest";
import { seconds } from "../../test/clock.ts";
import { friends } from "../../test/friends.ts";
import { ChangeNotifier } from "../app/change-notifier.ts";
import { Visit } from "./visit.ts";

test("a chat is read only while it is seen, and one receipt tells of all that came before", async () => {
  const window = new ChangeNotifier();
  // `visible` stays false throughout, so reading depends on `inFront` here.
  const front = { inFront: false, visible: false, follow: (change: () => void) => window.listen(change) };
  const { a, b, atA, atB } = await friends({ parts: { front } });
  const say = async (text: string) => {
    a.app.outgoing.sendMessage(atA, text);
    await a.clock.skip(seconds(10));
  };
  const state = () => [atB.unread, atA.messages.map(({ status }) => status), b.app.navigation.openChatId];
  const { attention } = new Visit(b.app, atB);

  const cover = attention.show();
  await say("while the window is hidden");
  expect(state()).toEqual([1, ["delivered"], atB.contact.id]);

  // Takes back what `show` began, so no chat is open although the window comes to the front.
  cover();
  front.inFront = true;
  window.changed();
  await say("while another chat lies on top");
  expect(state()).toEqual([2, ["delivered", "delivered"], undefined]);
  expect(atB.messages.map(({ seenAt }) => seenAt)).toEqual([undefined, undefined]);

  attention.show();
  await a.clock.skip(seconds(10));
  expect(state()).toEqual([0, ["read", "read"], atB.contact.id]);
  // Two messages, but a single receipt line with the count 2.
  expect(b.log.filter((line) => /receipt_out.*"read"/.test(line))).toEqual([
    expect.stringContaining('"n":2'),
  ]);

  await say("while it is seen");
  expect(state()).toEqual([0, ["read", "read", "read"], atB.contact.id]);
  const stored = await b.app.messageStore.loadConversations(false);
  // Arrays must match in length, so this load has to bring just one of the three messages.
  expect(stored.find(({ contact }) => contact.id === atB.contact.id)).toMatchObject({
    unread: 0,
    messages: [{ seenAt: expect.any(Number) }],
  });

  // Not announced, so the flag must be read afresh when the message arrives.
  front.inFront = false;
  await say("while another window is in front");
  expect(atB.unread).toBe(1);
  front.inFront = true;
  window.changed();
  await a.clock.settle();
  expect(atB.unread).toBe(0);

  await a.app.controls.tell(atA, { op: "sshot" });
  await a.clock.skip(seconds(1));
  expect(b.app.snacks.shown?.message).toContain("{0} may have screenshotted your protected message.");
});

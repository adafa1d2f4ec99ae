/*
 * Checks that a chat counts as read only while the user can see it, and that messages with an end
 * disappear while it is in sight. The tests build a Visit themselves and use its attention: show
 * puts the chat on top, and the function that it returns takes it away again. Whether the window
 * is in front is a separate matter, which the first test plays with an object of its own.
 */
import { expect, test } from "vitest";
import { ChangeNotifier } from "#core/change-notifier.ts";
import { seconds } from "#test/clock.ts";
import { friends } from "#test/friends.ts";
import { heard } from "#test/history.ts";
import { phoneWith } from "#test/one-chat.ts";
import { Visit } from "./visit.ts";

test("a chat is read only while it is seen, and one receipt tells of all that came before", async () => {
  const window = new ChangeNotifier();
  // The fields can be set at will, but setting one tells nobody. Whoever follows learns of it
  // through window.changed().
  const front = { inFront: false, visible: false, follow: (change: () => void) => window.listen(change) };
  const { a, b, atA, atB } = await friends({ parts: { front } });
  const say = async (text: string) => {
    a.app.outgoing.sendMessage(atA, text);
    await a.clock.skip(seconds(10));
  };
  // A function, so that each check reads the values of that moment: unread at b, the statuses at
  // a, and the chat that b has open.
  const state = () => [atB.unread, atA.messages.map(({ status }) => status), b.app.navigation.openChatId];
  const { attention } = new Visit(b.app, atB);

  const cover = attention.show();
  await say("while the window is hidden");
  expect(state()).toEqual([1, ["delivered"], atB.contact.id]);

  // Now the window is in front but the chat is not on top, so the second message stays unread as
  // well.
  cover();
  front.inFront = true;
  window.changed();
  await say("while another chat lies on top");
  expect(state()).toEqual([2, ["delivered", "delivered"], undefined]);
  expect(atB.messages.map(({ seenAt }) => seenAt)).toEqual([undefined, undefined]);

  attention.show();
  await a.clock.skip(seconds(10));
  expect(state()).toEqual([0, ["read", "read"], atB.contact.id]);
  // Two messages were waiting, and one receipt with a count of 2 covers both.
  expect(b.log.filter((line) => /receipt_out.*"read"/.test(line))).toEqual([
    expect.stringContaining('"n":2'),
  ]);

  await say("while it is seen");
  expect(state()).toEqual([0, ["read", "read", "read"], atB.contact.id]);
  // Reads from the store, since the right values in memory don't show that they were kept.
  const stored = await b.app.messageStore.loadConversations(false);
  expect(stored.find(({ contact }) => contact.id === atB.contact.id)).toMatchObject({
    unread: 0,
    messages: [{ seenAt: expect.any(Number) }],
  });

  front.inFront = false;
  await say("while another window is in front");
  // The notice about the screenshot waits too: no snack while another window is in front, and one
  // as soon as this window is back.
  await a.app.controls.queue(atA, { op: "sshot" });
  await a.clock.skip(seconds(1));
  expect([atB.unread, b.app.snacks.shown]).toEqual([1, undefined]);
  front.inFront = true;
  window.changed();
  await a.clock.settle();
  expect(atB.unread).toBe(0);
  expect(b.app.snacks.shown?.message).toContain("{0} may have screenshotted your protected message.");
});

test("in a chat that is in sight, each message goes when its time is over", async () => {
  const [{ app, clock }, chat] = await phoneWith([heard("stays", 1)]);
  new Visit(app, chat).attention.show();
  // The shorter one is added second, so the wait for the 5 second message must not hold up the one
  // that ends sooner.
  for (const lasts of [5, 3]) {
    await app.conversations.add(
      chat,
      heard(`${lasts} s`, lasts, { expiresAt: clock.now() + seconds(lasts) }),
    );
    await clock.settle();
  }
  // Looks after 2, 4 and 6 seconds: all are there, then the 3 second message is gone, then the 5
  // second one. The message without an end stays.
  for (const left of [["stays", "3 s", "5 s"], ["stays", "5 s"], ["stays"]]) {
    await clock.skip(seconds(2));
    expect(chat.messages.map(({ id }) => id)).toEqual(left);
  }
});

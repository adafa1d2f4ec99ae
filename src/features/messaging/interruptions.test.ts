/*
 * Interrupts simulated phones in the middle of their work, by a lock, a restart, a kill, a full
 * disk or a cut wire, and checks what is stored afterwards. The tests move the time themselves:
 * `settle` and `skip` on a phone's clock let pending work go on. Where the moment counts, a
 * listener or `asSoonAs` picks it.
 */
import { setImmediate as turn } from "node:timers/promises";
import { expect, test } from "vitest";
import { minutes, seconds } from "#test/clock.ts";
import { chatOf, friends, say, storedAt } from "#test/friends.ts";
import { idOf } from "#test/letters.ts";
import { type Phone, phones } from "#test/phone.ts";

async function textsAt(phone: Phone, other: Phone): Promise<string[]> {
  return (await storedAt(phone, other)).map(({ text }) => text);
}

/** Stops in the first turn of the loop in which it holds, and so in the middle of the phone's work. */
async function asSoonAs(holds: () => unknown): Promise<void> {
  // One check in each turn of the event loop, so the phone's work goes on in between. If the
  // condition never holds, only the test's timeout ends this.
  while (!holds()) await turn();
}

async function strangers(): Promise<{ a: Phone; stranger: Phone }> {
  const [a, stranger] = await phones(2, { registered: true });
  // Only the stranger adds the other one, so that their message arrives as a request.
  await stranger.app.contacts.addContact("", "", idOf(a));
  return { a, stranger };
}

test("an unsend that is being applied when the lock falls holds after the unlock", async () => {
  const { a, b, atA, atB } = await friends();
  const oops = await say(a, b, "oops");
  await say(a, b, "sorry");
  const { appLock } = b.app;
  appLock.appLockEnabled = true;
  // The count of unread ones falls before the message goes.
  const stop = b.app.listen(() => {
    // Both texts are unread at first, so the listener waits at 2 and acts at the first change that
    // finds 1.
    if (atB.unread > 1) return;
    stop();
    // Not waited for: the lock has to fall while the unsend is still being applied.
    void appLock.lockNow();
  });
  await a.app.messages.unsend(atA, oops);
  await a.clock.settle();
  await appLock.unlock();
  await a.clock.skip(minutes(1));
  expect(await textsAt(b, a)).toEqual(["sorry"]);
});

test("a text that follows an unsend and a quick restart doesn't get the name of the unsent one", async () => {
  const { a, b, atA } = await friends();
  await a.app.messages.unsend(atA, await say(a, b, "oops"));
  await a.clock.settle();
  await a.restart();
  // If one of these took over the name of the unsent text, it would be missing at the other phone.
  for (const text of ["one", "two", "three"]) await say(a, b, text);
  expect(await textsAt(b, a)).toEqual(["one", "two", "three"]);
});

test("a stranger stays a request when the disk runs full as their chat is begun", async () => {
  const { a, stranger } = await strangers();
  await stranger.app.outgoing.sendMessage(chatOf(stranger, a), "hello");
  // The disk has to fill right after the request is noted, while the chat is still being begun.
  await asSoonAs(() => a.app.requests.isRequest(idOf(stranger)));
  a.disk.fill();
  await a.clock.skip(seconds(5));
  a.disk.free();
  await a.clock.skip(minutes(1));
  // Killed and started again, so that the check sees what reached the disk and not what was in
  // memory.
  await a.kill();
  await a.start();
  expect([await textsAt(a, stranger), a.app.requests.isRequest(idOf(stranger))]).toEqual([["hello"], true]);
});

test("a request that can't be deleted stays a request", async () => {
  const { a, stranger } = await strangers();
  await say(stranger, a, "hello");
  a.disk.fill();
  // The failure has to reach the caller, and the request must survive it.
  await expect(a.app.requests.deleteRequest(chatOf(a, stranger))).rejects.toThrow("full");
  a.disk.free();
  await say(stranger, a, "are you there?");
  await a.clock.skip(minutes(1));
  expect(a.app.requests.isRequest(idOf(stranger))).toBe(true);
  // Neither text gets beyond "sent" on the stranger's side.
  expect((await storedAt(stranger, a)).map(({ status }) => status)).toEqual(["sent", "sent"]);
});

test("a waiting text whose deletion met a full disk neither leaves nor holds up its chat", async () => {
  const { a, b, atA } = await friends();
  a.wire.cut();
  // Until the cut is noticed, the text would be put on the wire and no longer wait.
  await a.clock.settle();
  await a.app.messages.deleteForMe(atA, await say(a, b, "secret"));
  a.disk.fill();
  await a.clock.skip(seconds(10));
  a.disk.free();
  a.wire.mend();
  // A later text shows that the deleted one doesn't block those behind it.
  await say(a, b, "hello");
  await a.clock.skip(minutes(1));
  expect([await textsAt(a, b), await textsAt(b, a)]).toEqual([["hello"], ["hello"]]);
});

test.for(["restarted", "killed"])(
  "a waiting text that was deleted here neither comes back nor leaves when the program is %s at once",
  async (how) => {
    const { a, b, atA } = await friends();
    a.wire.cut();
    await a.clock.settle();
    await a.app.messages.deleteForMe(atA, await say(a, b, "secret"));
    // No time passes between the deletion and the end of the program, so what was deleted must
    // already be kept by then.
    await (how === "killed" ? a.kill() : a.stop());
    a.wire.mend();
    await a.start();
    await a.clock.skip(minutes(1));
    expect([await textsAt(a, b), await textsAt(b, a)]).toEqual([[], []]);
  },
);

test("once all chats are protected, a kill keeps nobody from hearing of it", async () => {
  const [a, ...others] = await phones(4, { registered: true });
  for (const other of others) {
    await a.app.contacts.addContact("", "", idOf(other));
    await other.app.contacts.addContact("", "", idOf(a));
  }
  await a.clock.settle();
  await a.app.protection.setProtectAll(true);
  // Follows without a `settle`, so telling the others may be cut off halfway and has to be taken
  // up after the start.
  await a.kill();
  await a.start();
  await a.clock.skip(minutes(1));
  expect(others.map(({ app }) => app.protection.isProtectedByPeer(idOf(a)))).toEqual([true, true, true]);
});

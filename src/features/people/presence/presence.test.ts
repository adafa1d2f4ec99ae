/*
 * Plays whole phones against a test relay and checks what they learn of each other through
 * restarts, cut wires, wrong clocks and further devices. Typically two phones first write to each
 * other, `showRows` reports whom their lists show, the clock is moved on, and `presenceFor` is
 * read on the viewing side. That reading also passes through the viewer's own sharing, so hiding
 * from somebody changes both directions. After a restart the peers held in memory are gone and
 * what was stored remains, so the rows are shown again wherever fresh answers are expected.
 */
import { expect, test } from "vitest";
import { hours, minutes, seconds } from "#test/clock.ts";
import { chatOf, friends, say, storedAt } from "#test/friends.ts";
import type { Phone } from "#test/phone.ts";
import { presenceSummary } from "./presence-texts.ts";

const idOf = ({ app }: Phone) => app.relayAccountId ?? "";
/**
 * `undefined` means that the viewer doesn't share their own online state with the other, or that
 * nothing is known. Somebody known to be away gives an object with `online: false` instead.
 */
const sees = ({ app }: Phone, other: Phone) => app.presence.presenceFor(idOf(other));
const isOnline = (phone: Phone, other: Phone) => sees(phone, other)?.online === true;

/** What a window does while its list shows these people. */
function showRows({ app }: Phone, ...others: Phone[]): void {
  for (const other of others) app.presence.polls.presenceRowShown(idOf(other));
  app.presence.polls.followList();
}

/** Ephemeral words begin no session, so they have written to each other. */
async function talking() {
  const { a, b } = await friends();
  await say(a, b, "hello");
  await say(b, a, "hello");
  return { a, b };
}

/**
 * Both add each other and both write, for the same reason as in `talking`: without a session in
 * each direction no word of presence could reach the other.
 */
async function friendOf(a: Phone): Promise<Phone> {
  const c = await a.beside();
  await c.register();
  await c.app.contacts.addContact("", "", idOf(a));
  await a.app.contacts.addContact("", "", idOf(c));
  await say(a, c, "hello");
  await say(c, a, "hello");
  return c;
}

test.each([
  ["hidden from", (a: Phone, b: Phone) => a.app.presence.sharing.setPresenceHidden(idOf(b), true)],
  ["blocked by", (a: Phone, b: Phone) => a.app.blocks.setBlocked(idOf(b), true)],
])("somebody who is %s the user learns nothing, while a friend still sees them", async (_, shutOut) => {
  const { a, b } = await talking();
  const c = await friendOf(a);
  showRows(a, b, c);
  showRows(b, a);
  showRows(c, a);
  await a.clock.skip(seconds(1));
  expect([isOnline(b, a), isOnline(a, b)]).toEqual([true, true]);

  await shutOut(a, b);
  // The restart shows that the choice was stored, and it empties what was known of presence, so
  // the later sightings must come from new answers.
  await a.restart();
  showRows(a, b, c);
  await a.clock.skip(minutes(3));
  // The two sides fail differently. The one shut out still has an entry that says offline, whereas
  // the user gets `undefined`, because `presenceFor` gives nothing about somebody with whom the
  // user doesn't share. The friend is checked both ways to show that the hiding isn't general.
  expect([isOnline(b, a), sees(a, b), isOnline(c, a), isOnline(a, c)]).toEqual([
    false,
    undefined,
    true,
    true,
  ]);
});

test("whom the user hasn't let in never learns that they are there, and a friend learns at once that they have gone", async () => {
  const { a, b } = await talking();
  const former = await friendOf(a);
  const stranger = await a.beside();
  await stranger.register();
  const account = idOf(a);
  await stranger.app.contacts.addContact("", "", account);
  const sightings = async (wait: number) => {
    await a.clock.skip(wait);
    return [b, former, stranger].map(({ app }) => app.presence.presenceFor(account)?.online === true);
  };
  showRows(a, b, former);
  for (const phone of [b, former, stranger]) showRows(phone, a);
  expect(await sightings(minutes(1))).toEqual([true, true, false]);

  // Deleting the chat turns the friend into somebody who is no longer let in, though their own
  // list still shows the user.
  await a.app.conversations.deleteConversation(chatOf(a, former));
  await a.clock.skip(minutes(5));
  // Ten readings a minute apart, so that a single late "online" for the former friend would be
  // caught, as would a lapse for the one who remains.
  for (let count = 0; count < 10; count++) expect(await sightings(minutes(1))).toEqual([true, false, false]);
  await a.stop();
  // One second is too short for an "online" to run out by itself after the minutes it has just
  // held, so the friend must have been told of the stop.
  expect(await sightings(seconds(1))).toEqual([false, false, false]);
});

test("hiding tells a blocked person nothing, not even that the user went offline", async () => {
  const { a, b } = await talking();
  await a.app.blocks.setBlocked(idOf(b), true);
  // Blocking may send something itself, so what the relay has received up to here is left out of
  // the count.
  const before = a.relay.test.received.length;
  await a.app.presence.sharing.setPresenceHidden(idOf(b), true);
  await a.clock.skip(seconds(5));
  expect(a.relay.test.received.slice(before).filter(({ to }) => to.includes(idOf(b)))).toEqual([]);
});

test("whoever is hidden from without a connection loses the last seen with the next one, also after a start", async () => {
  const { a, b } = await talking();
  showRows(b, a);
  await a.clock.skip(seconds(5));
  a.wire.cut();
  await a.app.presence.sharing.setPresenceHidden(idOf(b), true);
  await a.clock.skip(minutes(2));
  // The choice was made while the wire was cut, so the friend still holds the old time. This makes
  // sure that there is something to take back after the next connection.
  expect(sees(b, a)?.lastSeen).toBeDefined();
  await a.restart();
  a.wire.mend();
  await a.clock.skip(minutes(2));
  // The entry stays and loses its time: `#keep` also writes an undefined last seen over the stored
  // one. `toEqual` treats a missing property like an undefined one, so it accepts either form.
  expect(sees(b, a)).toEqual({ online: false, lastSeen: undefined });
});

test("whoever shows it to nobody takes their last seen back also from friends of an earlier window, and the last choice counts", async () => {
  const { a, b } = await talking();
  showRows(b, a);
  await a.clock.skip(seconds(5));
  a.app.presence.setInForeground(false);
  await a.clock.skip(seconds(5));
  const account = idOf(a);
  const seen = () => b.app.presence.presenceFor(account)?.lastSeen;
  const left = seen();
  expect(left).toBeDefined();

  // The friend is stopped first and has to catch up at their next start. The restart of the user's
  // phone then leaves it nothing in memory about whom the earlier window told.
  await b.stop();
  await a.restart();
  a.wire.cut();
  const { sharing } = a.app.presence;
  const choose = async (...choices: boolean[]) => {
    for (const on of choices) await sharing.setSharePresence(on);
  };
  // Off and on again without a connection ends where it began, so the friend must keep exactly the
  // time they had.
  await choose(false, true);
  a.wire.mend();
  await a.clock.skip(seconds(30));
  await b.start();
  await b.clock.skip(seconds(5));
  expect(seen()).toBe(left);

  const before = a.relay.test.received.length;
  a.wire.cut();
  // Three changes without a connection end in "off". The relay may then receive one message for
  // the friend, not one for each change.
  await choose(false, true, false);
  a.wire.mend();
  await a.clock.skip(seconds(30));
  expect(seen()).toBeUndefined();
  expect(a.relay.test.received.slice(before).filter(({ to }) => to.includes(idOf(b)))).toHaveLength(1);
});

test("a hidden window is offline and doesn't answer; its last seen outlasts a start, but not the chat", async () => {
  const { a, b } = await talking();
  showRows(a, b);
  showRows(b, a);
  await a.clock.skip(seconds(5));
  const left = a.clock.now();
  a.app.presence.setInForeground(false);
  await a.clock.skip(minutes(2));
  // Two minutes pass after the window was hidden, and the time must still be the moment of hiding.
  // A hidden window that answered polls would look online or move it.
  expect(sees(b, a)).toEqual({ online: false, lastSeen: left });

  const account = idOf(a);
  await b.restart();
  showRows(b, a);
  await b.clock.skip(minutes(1));
  // The map of peers is empty after the restart, so `knownOf` builds the entry from the stored
  // row. Deleting the chat must then remove that row too, or the time would outlive the
  // conversation.
  expect(b.app.presence.presenceFor(account)).toEqual({ online: false, lastSeen: left });
  await b.app.conversations.deleteConversation(b.app.incoming.connectedConversationFor(account));
  expect(b.app.rows.peerLastSeen.all.size).toBe(0);
});

test("whoever hides their last seen is seen online again after a pause, and sees no last seen either", async () => {
  const { a, b } = await talking();
  showRows(a, b);
  showRows(b, a);
  await a.app.presence.sharing.setLastSeenHidden(idOf(b), true);
  await a.clock.skip(seconds(5));
  for (const { app } of [a, b]) app.presence.setInForeground(false);
  await a.clock.skip(seconds(5));
  const away = { online: false, lastSeen: undefined };
  // Both lack a last seen, for different reasons: one was never to be told it, and the other hides
  // their own, so `presenceFor` strips what they might know.
  expect([sees(a, b), sees(b, a)]).toEqual([away, away]);
  expect(presenceSummary(a.app, idOf(b))).toBe("Online shown · last seen hidden");

  for (const { app } of [a, b]) app.presence.setInForeground(true);
  await a.clock.skip(minutes(2));
  expect(isOnline(b, a)).toBe(true);
});

test.each([5, -5])(
  "a clock that is %s minutes off keeps nobody offline, also after a hidden window",
  async (off) => {
    const { a, b } = await talking();
    a.clockLead = minutes(off);
    for (const phone of [a, b]) await phone.restart();
    showRows(a, b);
    showRows(b, a);
    for (const { app } of [a, b]) {
      app.presence.setInForeground(false);
      await a.clock.skip(seconds(30));
      app.presence.setInForeground(true);
    }
    await a.clock.skip(minutes(1));
    expect([isOnline(b, a), isOnline(a, b)]).toEqual([true, true]);
  },
);

test("whoever was online while the clock here was hours ahead is offline once they hide their window", async () => {
  const { a, b } = await talking();
  const account = idOf(b);
  await a.stop();
  a.clockLead = hours(5);
  await a.start();
  showRows(a, b);
  showRows(b, a);
  await a.clock.skip(seconds(30));
  a.clockLead = 0;
  await a.clock.skip(seconds(30));
  expect(isOnline(a, b)).toBe(true);
  const left = b.clock.now();
  b.app.presence.setInForeground(false);
  await b.clock.skip(seconds(5));
  // A precision of -4 allows a difference below 10^4 / 2, which is 5000 milliseconds, so a time
  // taken from the clock that was five hours ahead would fail by far.
  const gone = { online: false, lastSeen: expect.closeTo(left, -4) };
  expect(a.app.presence.presenceFor(account)).toEqual(gone);
  await b.stop();
  await a.restart();
  // Now the stored row alone decides. A time kept while the clock was ahead would be greater than
  // the true one, and `#keep` replaces it by the smaller only because `isAhead` finds it in the
  // future.
  expect(a.app.presence.presenceFor(account)).toEqual(gone);
});

test("whoever turns from one device to another stays online for their friends", async () => {
  const { a, b } = await talking();
  const tablet = await a.another();
  await a.clock.skip(minutes(1));
  await say(tablet, b, "hello from the tablet");
  await say(b, a, "hello");
  showRows(b, a);
  await a.clock.skip(seconds(5));
  expect(isOnline(b, a)).toBe(true);
  const { relayAccountId = "" } = a.app;
  const seen: unknown[] = [];
  b.app.presence.watch(relayAccountId, () => seen.push(isOnline(b, a)));
  a.app.presence.setInForeground(false);
  await a.clock.skip(seconds(1));
  // The hidden window first makes the account offline, then the other device, still in the
  // foreground, brings it back within the same second. The watcher hears both steps, and the order
  // matters.
  expect(seen).toEqual([false, true]);
});

test("a window that is closed without a word is offline at once, and only its watchers hear of it", async () => {
  const { a, b } = await talking();
  const account = idOf(a);
  const heard: unknown[] = [];
  await a.clock.skip(seconds(10));
  b.app.presence.watch(account, () => heard.push(b.app.presence.presenceFor(account)?.online));
  const end = b.app.listen(() => heard.push("everybody"));
  for (const { app } of [a, b]) app.presence.polls.refreshAllPresence();
  await a.clock.settle();
  // The general listener ends before the kill. Up to then it must have stayed silent, since
  // presence reaches its watchers without passing through `app.changed`.
  end();
  await a.kill();
  await b.clock.skip(seconds(1));
  expect(heard).toEqual([true, false]);
});

test("a friend is seen as they come and go while the relay's clock is months behind", async () => {
  const { a, b } = await talking();
  a.relay.test.clockLead = -hours(24 * 200);
  await a.clock.skip(minutes(2));
  showRows(a, b);
  showRows(b, a);
  await a.clock.skip(minutes(1));
  b.app.presence.setInForeground(false);
  await a.clock.skip(seconds(5));
  expect(sees(a, b)).toEqual({ online: false, lastSeen: expect.closeTo(a.clock.now(), -5) });
  b.app.presence.setInForeground(true);
  showRows(b, a);
  await a.clock.skip(minutes(1));
  expect(isOnline(a, b)).toBe(true);
});

test("a friend is seen as they come and go once a relay's clock is right that was hours ahead", async () => {
  const { a, b } = await talking();
  a.relay.test.clockLead = hours(9);
  await a.clock.skip(minutes(2));
  showRows(a, b);
  showRows(b, a);
  await a.clock.skip(minutes(1));
  expect(isOnline(a, b)).toBe(true);
  a.relay.test.clockLead = 0;
  await a.clock.skip(minutes(5));
  b.app.presence.setInForeground(false);
  await a.clock.skip(seconds(5));
  const away = { online: false, lastSeen: expect.closeTo(a.clock.now(), -5) };
  expect(sees(a, b)).toEqual(away);
  await a.restart();
  // After the restart this can only come from the stored row, so no time from the nine hours ahead
  // may have stayed there.
  expect(sees(a, b)).toEqual(away);
});

test("the last seen of somebody whose computer died outlasts a start, though the clock here was set back meanwhile", async () => {
  const { a, b } = await talking();
  const account = idOf(b);
  showRows(a, b);
  showRows(b, a);
  a.clockLead = hours(5);
  await a.clock.skip(minutes(1));
  const died = b.clock.now();
  await b.kill();
  a.clockLead = 0;
  await a.clock.skip(minutes(3));
  await a.restart();
  expect(a.app.presence.presenceFor(account)).toEqual({
    online: false,
    lastSeen: expect.closeTo(died, -5),
  });
});

test("the user's other device follows, also when its clock was ahead at the last change", async () => {
  const { a, b } = await talking();
  const tablet = await a.another();
  await a.app.devices.refreshDevices();
  const ahead = { op: "pres_sync", p: {}, s: true, l: false, at: a.clock.now() + minutes(60) };
  await tablet.app.presence.sharing.applyPresSync(ahead);
  await tablet.app.selfSync.selfCtlSent(ahead);
  // Nobody else can say it.
  await b.app.controls.sendControl(idOf(a), { ...ahead, s: false, at: ahead.at + 1 }, { late: 0 });
  await a.clock.skip(seconds(2));
  expect([a.app.settings.sharePresence, a.app.settings.shareLastSeen]).toEqual([true, false]);

  // This change is made now, an hour before the stamp the tablet already holds. Comparing the
  // plain times would make the tablet drop it as older.
  await a.app.presence.sharing.setPresenceHidden(idOf(b), true);
  await a.clock.skip(seconds(2));
  expect(tablet.app.presence.sharing.presenceHidden(idOf(b))).toBe(true);
});

test("who is hidden from while another device's choices are being stored stays hidden from", async () => {
  const { a, b } = await friends();
  const { sharing } = a.app.presence;
  // Deliberately not awaited, so that the hiding starts while these choices are still being
  // stored. Their stamp is a millisecond old, which makes the hiding the newer choice, but the
  // last-seen setting must still be taken from them.
  const synced = sharing.applyPresSync({ p: {}, l: false, at: a.clock.now() - 1 });
  await Promise.all([sharing.setPresenceHidden(idOf(b), true), synced]);
  expect([sharing.presenceHidden(idOf(b)), a.app.settings.shareLastSeen]).toEqual([true, false]);
});

test("a device that joins later learns from whom the user hides", async () => {
  const { a, b } = await friends();
  await a.app.presence.sharing.setPresenceHidden(idOf(b), true);
  showRows(a);
  // Two rounds, so that the choice also reaches a device that joins when the user already has more
  // than one.
  for (const _ of ["second", "third"]) {
    const device = await a.another();
    await a.app.devices.refreshDevices();
    await a.clock.skip(seconds(21));
    expect(device.app.presence.sharing.presenceHidden(idOf(b))).toBe(true);
  }
});

test("after more words of presence than a session can skip, a device that was away reads the next text", {
  timeout: 120_000,
}, async () => {
  const { a, b } = await talking();
  const account = idOf(b);
  const chat = chatOf(a, b);
  await b.stop();
  // The friend is stopped and reads none of these. The clock moves at 0, 50, 100 and so on up to
  // 1050, which gives sending 22 pauses of a second. If the words used up the session's steps, the
  // text after them would lie too far ahead to be read.
  for (let count = 0; count < 1100; count++) {
    a.app.presence.announcer.announceOnline(account);
    if (count % 50 === 0) await a.clock.skip(seconds(1));
  }
  await a.clock.skip(seconds(5));
  await a.app.outgoing.sendMessage(chat, "still there?");
  await b.start();
  await a.clock.skip(seconds(2));
  expect((await storedAt(b, a)).at(-1)?.text).toBe("still there?");
  expect(b.log.filter((line) => /too many skipped|decrypt_fail/.test(line))).toEqual([]);
});

/*
 * Drives simulated phones on a test clock and checks what a locked one shows when something
 * reaches it, and where a tapped notice leads after the unlock. Tests built on `lockable` start
 * from two friends, of whom the second has a PIN, and steer wire, screen and clock by hand. Those
 * built on `asleep` hold a bare wake line to a scripted relay, so that they can send exact frames.
 * `settle` finishes pending work without running out the 400 ms burst timer, whereas `skip` moves
 * time on. `screen.texts` is what shows now, while `screen.all` also keeps what has gone.
 */
import { expect, test } from "vitest";
import { minutes, seconds } from "#test/clock.ts";
import { chatOf, friends, say } from "#test/friends.ts";
import { groupChat, makeGroup, sayIn, shareChains } from "#test/groups.ts";
import { person } from "#test/history.ts";
import { ownAddresses } from "#test/network.ts";
import { type Phone, phones } from "#test/phone.ts";
import { ScriptedRelay } from "#test/plain/scripted-relay.ts";
import { holdWakeLine } from "./wake-line.ts";

const newMessage = "New message: Open Velmura to read it";

/**
 * Only prepares the lock of the second friend: the app stays open until a test locks it, so that
 * contacts, groups and settings can still be arranged first.
 */
async function lockable() {
  const people = await friends();
  const { appLock } = people.b.app;
  people.b.screen.allowed = true;
  await appLock.setAppPin("830571");
  await appLock.setAppLockEnabled(true);
  return people;
}

/**
 * Settling matters here: the wake line is opened in answer to the lock, and a test that sent its
 * message sooner could be too early for it.
 */
async function lock({ app, clock }: Phone): Promise<void> {
  await app.appLock.lockNow();
  await clock.settle();
}

/**
 * The landing window of 12 s counts from the unlock, not from the tap, so 30 s spent before the
 * PIN must not spoil it. The last second lets the 400 ms burst timer run out, since the chat is
 * opened only then.
 */
async function tapAndUnlock({ app, clock, screen }: Phone): Promise<void> {
  screen.tap();
  // Longer than a landing lasts.
  await clock.skip(seconds(30));
  await app.appLock.unlock();
  await clock.skip(seconds(1));
}

test("behind the lock one notice says that a message waits, without name or text, and leads into its chat", async () => {
  const { a, b } = await lockable();
  await say(a, b, "Before");
  await b.app.appLock.lockNow();
  expect(b.screen.texts).toEqual([]);
  await b.clock.settle();
  // Empties the history in place, so that the count of one below covers just the notices raised
  // from here on.
  b.screen.all.length = 0;

  await say(a, b, "Secret");
  await b.clock.skip(seconds(11));
  await say(a, b, "More");
  expect(b.screen.texts).toEqual([newMessage]);
  expect(b.screen.all).toHaveLength(1);

  await tapAndUnlock(b);
  expect(b.app.navigation.takeNavToConvo()).toBe(chatOf(b, a));
  b.app.lifecycle.onAppResumed();
  await b.clock.settle();
  // The ages are counted back from the moment the trail is read: "More" is 30 + 1 = 31 s old, and
  // "Secret", sent 11 s before it, 42 s.
  expect(b.log.join("\n")).toContain('"seen":"msg@42s msg@31s"');
  // Six characters are enough to look for, since a shortened token doesn't belong in the log
  // either.
  expect(b.log.join()).not.toContain((await b.app.secureStore.pushToken.read())?.slice(0, 6));
});

test("a message in a group wakes too, and leads into the group", async () => {
  const { a, b } = await lockable();
  const gid = await makeGroup(a, [b]);
  await shareChains([a, b], gid);
  await lock(b);
  await sayIn(a, gid, "Ahoy");
  expect(b.screen.texts).toEqual([newMessage]);
  await tapAndUnlock(b);
  expect(b.app.navigation.takeNavToConvo()).toBe(groupChat(b, gid));
});

// The second chat gets its message while the first one's opening still waits for the end of the
// burst. `noteWakeLanding` then disarms the landing, which also stops that timer, so not even the
// first chat opens.
test("a wake that stands for two chats opens neither", async () => {
  const { a, b } = await lockable();
  const c = await a.beside();
  await c.register();
  await c.app.contacts.addContact("", "", b.app.relayAccountId ?? "");
  await b.app.contacts.addContact("", "", c.app.relayAccountId ?? "");
  await b.clock.settle();
  await lock(b);
  await say(a, b, "One");
  await say(c, b, "Two");
  await tapAndUnlock(b);
  expect(b.log.join()).toContain("wake_land_ambiguous");
  expect(b.app.navigation.takeNavToConvo()).toBeUndefined();
});

test("a message that comes after the unlock doesn't take the place of the chat in which the user has begun to write", async () => {
  const { a, b } = await lockable();
  const { appLock, conversations, home, navigation } = b.app;
  conversations.create(person("c1"));
  await lock(b);
  await say(a, b, "Are you there?");
  b.screen.tap();
  await appLock.unlock();
  await b.clock.settle();
  // Comes after the unlock but before the burst timer has run out. That timer asks `isAwaited`
  // when it fires, and must find that the user has turned to something else.
  home.drafts.set("c1", { text: "Don't tell Ann th" });
  await b.clock.skip(seconds(1));
  expect(navigation.takeNavToConvo()).toBeUndefined();
});

test("a message that came while the line was cut, or before a locked start, wakes all the same", async () => {
  const { a, b } = await lockable();
  await lock(b);
  b.wire.cut();
  await say(a, b, "Hello");
  b.wire.mend();
  await b.clock.skip(minutes(1));
  expect(b.screen.texts).toEqual([newMessage]);
  // What is on the screen has to go before the restart, or the old notice would pass for a new
  // one. The lock was never opened in between, so the message still waits.
  b.screen.shown.clear();
  await b.restart();
  expect(b.screen.texts).toEqual([newMessage]);
});

test("a message that the user was told of isn't told again when the line comes back, but the next one is", async () => {
  const { a, b } = await lockable();
  await lock(b);
  await say(a, b, "One");
  // Gives what is shown after a cut of 5 s and five minutes on the mended line, starting from an
  // empty screen. Thus an empty result means that the reconnection has told nothing anew.
  const again = async () => {
    b.screen.shown.clear();
    b.wire.cut();
    await b.clock.skip(seconds(5));
    b.wire.mend();
    await b.clock.skip(minutes(5));
    return b.screen.texts;
  };
  expect(await again()).toEqual([]);
  b.wire.cut();
  await say(a, b, "Two");
  expect(await again()).toEqual([newMessage]);

  // The reverse danger: whatever keeps an old message silent after a reconnection must not swallow
  // a new one that comes seconds later.
  b.screen.shown.clear();
  b.wire.cut();
  b.wire.mend();
  await b.clock.skip(seconds(5));
  await say(a, b, "Right after the line came back");
  expect(b.screen.texts).toEqual([newMessage]);
});

test("a line that has died in silence, as over a sleep, is soon replaced", async () => {
  const { a, b } = await lockable();
  await lock(b);
  await b.clock.skip(seconds(2));
  // The phone isn't told that this connection is gone. The empty screen after the message proves
  // that the line is really dead, and the two minutes are the longest that its replacement may
  // take.
  b.wire.forget();
  await say(a, b, "Hello");
  expect(b.screen.texts).toEqual([]);
  await b.clock.skip(minutes(2));
  expect(b.screen.texts).toEqual([newMessage]);
});

test("whoever comes into another network after half an hour is reached there at once, also behind the lock", async () => {
  const own = ownAddresses();
  const { a, b } = await lockable();
  // Half an hour of refused connections lets any growing delay between attempts become long. After
  // the change of address the clock isn't skipped, so the new connection must come from that
  // change and not from waiting for the next attempt.
  const arrive = async (address: string) => {
    b.wire.refuse();
    await b.clock.skip(minutes(30));
    b.wire.mend();
    own.change("127.0.0.1", address);
    await b.clock.settle();
  };
  await arrive("192.0.2.7");
  expect(b.app.relayChannel?.carries, "what is written leaves at once").toBe(true);

  b.app.lifecycle.onAppPaused();
  await arrive("192.0.2.8");
  await say(a, b, "At the office?");
  expect(chatOf(b, a).messages.map(({ text }) => text)).toContain("At the office?");
  await say(b, a, "Yes");
  expect(chatOf(a, b).messages.map(({ text }) => text)).toContain("Yes");

  await lock(b);
  await arrive("192.0.2.9");
  b.screen.shown.clear();
  await say(a, b, "And now?");
  expect(b.screen.texts).toEqual([newMessage]);
});

test("nothing is shown for a receipt, with notices off, or after a log-out that the relay didn't hear of", async () => {
  const { a, atA, b } = await lockable();
  await say(b, a, "Read me");
  await lock(b);
  a.app.readMarks.markRead(atA);
  await b.clock.skip(seconds(20));
  // Looks at `all` rather than `texts`, so that a notice which was raised and quickly taken away
  // would count as well.
  expect(b.screen.all).toEqual([]);

  await b.app.settings.set("notifyPolicy", "off");
  await say(a, b, "Unannounced");
  expect(b.screen.all).toEqual([]);

  await b.app.appLock.unlock();
  await b.clock.settle();
  await b.app.settings.set("notifyPolicy", "all");
  // The wire is cut before the log-out and mended after it, so the relay can still be reached when
  // "Gone" is sent, but hasn't learnt that the account was left.
  b.wire.cut();
  await b.app.accounts.logOut();
  b.wire.mend();
  await a.app.outgoing.sendMessage(atA, "Gone");
  await b.clock.skip(minutes(1));
  expect(b.screen.all).toEqual([]);
});

test("a device that joins the account is told of behind the lock, also with notices off, until that opens", async () => {
  const { b } = await lockable();
  await b.app.settings.set("notifyPolicy", "off");
  const words = b.app.onboarding.recoveryPhrase.join(" ");
  await lock(b);
  await b.clock.skip(seconds(1));
  const newcomer = await b.beside();
  expect(await newcomer.app.recovery.restoreFromPhrase(words)).toBeUndefined();
  await b.clock.settle();
  const warning = "Your Velmura account changed: Open Velmura to see what happened";
  expect(b.screen.texts).toEqual([warning]);
  b.screen.shown.clear();
  await b.restart();
  expect(b.screen.texts, "as if the computer had been off").toEqual([warning]);
  await b.app.appLock.unlock();
  await b.clock.skip(seconds(1));
  // Only the warning has to be gone; other notices may show once the account is open.
  expect(b.screen.texts.join()).not.toContain("Your Velmura account changed");
});

// The chat is muted so that the message itself brings no notice when it arrives after the unlock.
// An empty screen then shows that `joined` has cancelled the wake. Nobody taps, so no landing is
// armed either.
test("a wake that nobody tapped goes once the messages have come, so that it can't hold back the next", async () => {
  const { a, atB, b } = await lockable();
  await b.app.chatSettings.toggleMute(atB);
  await lock(b);
  await say(a, b, "Muted");
  expect(b.screen.texts).toEqual([newMessage]);
  await b.app.appLock.unlock();
  await b.clock.skip(seconds(1));
  expect(b.screen.texts).toEqual([]);
});

/** Without a window, and with a relay that says only what the test has it say. */
async function asleep() {
  const [{ app, clock, platform, program, screen }] = await phones(1, { registered: true });
  screen.allowed = true;
  const { secureStore, slot } = app;
  await secureStore.pushToken.save("token");
  const http = new ScriptedRelay();
  const relayUrl = "http://localhost";
  // Has the fields that `Wake` hands over, except `isHushed` and `ringer`, so the line runs here
  // without an app that could hush it or ring in its place.
  const sleeper = { http, platform, push: program.push, secureStore, slot, relayUrl, checkLost() {} };
  void holdWakeLine(sleeper, app.ended);
  await clock.settle();
  return { clock, screen, secureStore, socket: http.socket };
}

test("a relay that floods the line sounds one notice and causes one write", async () => {
  const { clock, screen, secureStore, socket } = await asleep();
  // All 200 frames go out before anything settles, so they meet the line as one flood. The trail
  // then holds one entry, not 200.
  for (let n = 0; n < 200; n++) socket.sayRaw('{"k":"msg"}');
  await clock.settle();
  expect([screen.all.length, (await secureStore.wakeTrail.read()).length]).toEqual([1, 1]);
});

test("a call whose end comes right behind it doesn't ring on, and is missed once", async () => {
  const { clock, screen, socket } = await asleep();
  // Sixteen hex digits, as `isCall` demands; a shorter name would be ignored. The first end takes
  // the call's `wasLetRing` and leaves false behind, so the repeated end is no news. That makes
  // two notices in all: the ringing and the missed call.
  const call = { cid: "1".repeat(16) };
  const words = [{ k: "ring" }, { k: "ring_end", missed: true }, { k: "ring_end", missed: true }];
  for (const word of words) socket.sayRaw(JSON.stringify({ ...word, ...call }));
  await clock.settle();
  expect(screen.texts).toEqual(["Missed call: Open Velmura to see who called"]);
  expect(screen.all).toHaveLength(2);
});

// The cid stays the same and only `id` grows. `isNew` lets a call that already rings through only
// for a higher offer, and `begin` lowers the old ringing before it raises the new one: two notices
// in all, one on the screen. The 20 s stay below the 45 s after which ringing stops.
test("a call to which the user is asked anew rings on", async () => {
  const { clock, screen, socket } = await asleep();
  for (const id of ["1", "2"]) {
    socket.sayRaw(JSON.stringify({ k: "ring", cid: "1".repeat(16), id }));
    await clock.skip(seconds(10));
  }
  expect([screen.all.length, screen.texts]).toEqual([2, ["Velmura call: Incoming call"]]);
});

test("each account has a token of its own at the relay, for as long as it is the open one", async () => {
  const { b } = await friends();
  const first = b.app.relayAccountId ?? "";
  const tokensOf = (account = "") =>
    b.relay.store.all("SELECT hex(digest) FROM push_tokens WHERE account = ?", account);
  const before = tokensOf(first);
  expect([before.length, b.app.notices.wake.relayWakeOk]).toEqual([1, true]);

  await b.app.accounts.addAccountFromSignedIn();
  await b.register();
  const second = b.app.relayAccountId;
  expect([tokensOf(first).length, tokensOf(second).length]).toEqual([0, 1]);
  // A count alone would also pass if the first account's token had moved over to the second, which
  // would show the relay that the two belong together.
  expect(tokensOf(second)).not.toEqual(before);

  await b.another();
  await b.app.accounts.deleteIdentity();
  expect(tokensOf(second), "the other device's").toHaveLength(1);
});

/*
 * Follows what a device wrote before it left its account, and what it tries to write afterwards.
 * The former has to reach friends and the user's other devices even if they were off for weeks;
 * the latter must not show up, whatever time the relay gives for it. A device reported lost or
 * disowned with the PIN loses even what still waited. Many tests go through `whileOff`, which
 * makes a phone learn the current device list before its queue arrives, while `written` seals
 * envelopes directly with the sessions, as a program could that ignores its removal.
 */
import { expect, test } from "vitest";
import { fromBase64, utf8 } from "#crypto/primitives/encoding.ts";
import { importFile } from "#test/backups.ts";
import { hours, minutes, seconds } from "#test/clock.ts";
import { chatOf, friends, say, storedAt } from "#test/friends.ts";
import { chainedTrio, makeGroup, sayIn, textsAt, watchChained } from "#test/groups.ts";
import { idOf } from "#test/letters.ts";
import { linkedTo } from "#test/linked.ts";
import type { Phone } from "#test/phone.ts";
import { sessionAddress } from "../../sessions/session-address.ts";

const days = (count: number) => hours(24 * count);
const nameOf = ({ app }: Phone) => app.devices.deviceId ?? "";
/**
 * System notices are left out, such as the one that tells of a removed device trying to write, so
 * the comparisons see only what people wrote.
 */
const textsOf = async (...at: Parameters<typeof storedAt>) =>
  (await storedAt(...at)).filter(({ system }) => !system).map(({ text }) => text);

async function remove(by: Phone, device: Phone): Promise<void> {
  // No value means that the removal went through. The minute after it lets the news spread.
  expect(await by.app.devices.revokeDevice(nameOf(device))).toBeUndefined();
  await by.clock.skip(minutes(1));
}

/** It is off meanwhile, and hears which devices its friend has before it gets anything that has waited. */
async function whileOff(phone: Phone, friend: string, work: () => Promise<void>): Promise<void> {
  const account = idOf(phone);
  await phone.stop();
  await work();
  // The hold has to be there before the phone starts, or the queue could overtake the look-up.
  // Once it is released, the waiting envelopes are judged by a list that may no longer name their
  // sender.
  const release = phone.relay.test.hold(account);
  await phone.start();
  await phone.app.peerDevices.lookUpAnew(friend);
  await phone.clock.settle();
  await release();
  await phone.clock.skip(minutes(10));
}

test("what was written in a group on an old computer reaches whoever starts after the account left it", async () => {
  const { a, b, gid } = await chainedTrio();
  await whileOff(b, idOf(a), async () => {
    // With a chain that nobody has had before.
    await a.restart();
    const chained = watchChained(a);
    await sayIn(a, gid, "Dinner at eight");
    // Makes sure that the text took the way that this test is about; otherwise the arrival at the
    // end would prove little.
    expect(chained()).toHaveLength(1);
    await a.clock.jump(hours(10));
    // The account goes on with this computer, so erasing the first one removes a device and leaves
    // somebody on the account.
    const newer = await a.another();
    await a.clock.skip(minutes(5));
    expect(await a.app.accounts.deleteIdentity()).toBe(true);
    await newer.clock.skip(minutes(5));
  });
  expect(await textsAt(b, gid)).toEqual(["Dinner at eight"]);
});

test.each(["with the words", "without them"])(
  "a computer %s that was off gets what was written and decided on one that was removed meanwhile",
  async (how) => {
    const { a, b } = await friends();
    const desktop = how === "with the words" ? await a.another() : await linkedTo(a);
    await a.clock.skip(minutes(1));
    await say(b, a, "Hello");
    await a.clock.skip(minutes(1));
    // It is off for the text, the block and the removal alike, so all three reach it together, the
    // first two from a device that is gone by then.
    await desktop.stop();
    await say(a, b, "Bye");
    await a.app.blocks.setBlocked(idOf(b), true);
    await a.clock.jump(hours(1));
    expect(await a.app.accounts.deleteIdentity()).toBe(true);
    await desktop.start();
    await desktop.clock.skip(minutes(10));
    const blocked = desktop.app.blocks.isBlocked(idOf(b));
    expect([await textsOf(desktop, b), blocked]).toEqual([["Hello", "Bye"], true]);
  },
);

test("all that was done on a laptop that was removed since arrives at a friend who was off for four weeks", async () => {
  const { a, b } = await friends();
  const laptop = await a.another();
  await a.clock.skip(minutes(1));
  const kept = await say(laptop, b, "Kpet");
  const liked = await say(b, a, "Good?");
  await a.clock.skip(minutes(1));
  const chat = chatOf(laptop, b);
  // The laptop has its own copy of the friend's message, so it is found by the id that both sides
  // share. Were it missing, no reaction would be sent and the check for it would fail.
  const theirs = chat.messages.find(({ wireId }) => wireId === liked.wireId);
  const oops = await say(laptop, b, "Oops");
  const friend = idOf(b);
  await whileOff(b, idOf(a), async () => {
    const { disappearing, groups, messages, outgoing } = laptop.app;
    await messages.unsend(chat, oops);
    await messages.editMessage(chat, kept, "Kept");
    if (theirs) await messages.react(chat, theirs, "👍");
    // Eight weeks, 4,838,400 seconds. The friend is away for 2 + 26 = 28 days, so the timer can't
    // take away any text before it is compared.
    await disappearing.setDisappearing(chat, 604_800 * 8);
    for (let n = 0; n < 201; n++) await outgoing.sendMessage(chat, `${n}`);
    const group = (await groups.admin.createGroup("Sailors", [friend]))?.group;
    if (group) await sayIn(laptop, group.id, "To all");
    await a.clock.skip(minutes(5));
    await a.clock.jump(days(2));
    // The laptop leaves two days after its last text, and the friend returns 26 days after that.
    // Its edits, the reaction, the timer and the group thus all come from a device that is long
    // off the list.
    await remove(a, laptop);
    await a.clock.jump(days(26));
  });
  const stored = await storedAt(b, a);
  const texts = Array.from({ length: 201 }, (_, n) => `${n}`);
  // "Oops" was unsent and "Kpet" edited, so neither may show, and the 201 numbers must come in
  // order and without doubles.
  expect(await textsOf(b, a)).toEqual(["Kept", "Good?", ...texts]);
  expect(stored.find(({ text }) => text === "Good?")?.reaction).toBe("👍");
  expect(b.app.disappearing.disappearForId(chatOf(b, a).contact.id)).toBe(604_800 * 8);
  expect(await Promise.all(b.app.groups.all.map(({ id }) => textsAt(b, id)))).toEqual([["To all"]]);
});

test.each([
  ["broke, a friend gets on another one what nobody else has any more", "before", "delivered"],
  ["was replaced, a friend hears from the new one what was read on the old one", "after", "read"],
])("once their only computer %s", async (_, when, status) => {
  const { a, b, atA } = await friends();
  const tablet = await b.another();
  await a.clock.skip(minutes(1));
  await say(tablet, a, "Before");
  await a.clock.skip(minutes(1));
  const { app, clock } = a;
  const words = app.onboarding.recoveryPhrase.join(" ");
  // This backup is older than "Since". In the first case it is the one that gets imported, so the
  // fresh computer can have that text only from the friend.
  let path = await app.backups.archives.exportBackupToFile();
  const fresh = await a.beside();
  // It arrives there, and its writer has yet to hear of that.
  const release = b.relay.test.hold(idOf(a));
  await say(tablet, a, "Since");
  // The tablet stays off from here on, which leaves the friend's first computer as the one that
  // can give "Since" again.
  await tablet.stop();
  await whileOff(b, idOf(a), async () => {
    await release();
    await clock.skip(minutes(1));
    expect(atA.messages.map(({ text }) => text)).toEqual(["Before", "Since"]);
    app.readMarks.markRead(atA);
    await clock.skip(minutes(1));
    // In the second case the backup is taken after the reading and brings both the text and its
    // read mark. That is why the friend ends with "read" there and with "delivered" in the first
    // case.
    if (when === "after") path = await app.backups.archives.exportBackupToFile();
    const old = nameOf(a);
    await a.stop();
    expect(await fresh.app.recovery.restoreFromPhrase(words)).toBeUndefined();
    fresh.app.onboarding.completeOnboarding();
    await clock.skip(minutes(1));
    await importFile(fresh, path);
    await clock.jump(days(4));
    expect(await fresh.app.devices.revokeDevice(old)).toBeUndefined();
    await clock.skip(minutes(1));
  });
  expect(await textsOf(fresh, b)).toEqual(["Before", "Since"]);
  expect((await storedAt(b, fresh)).at(-1)).toMatchObject({ text: "Since", status });
});

test("a laptop that came and went while others were off leaves them all that was written there", async () => {
  const { a, b } = await friends();
  const gid = await makeGroup(a, [b]);
  const desktop = await a.another();
  await a.clock.skip(minutes(1));
  await say(a, b, "Hello");
  await a.clock.skip(minutes(1));
  const friend = idOf(b);
  await desktop.stop();
  await whileOff(b, idOf(a), async () => {
    const laptop = await linkedTo(a);
    await a.clock.skip(minutes(1));
    const chat = laptop.app.conversations.byAccount(friend);
    if (chat) await laptop.app.outgoing.sendMessage(chat, "From here");
    await sayIn(laptop, gid, "To all");
    await a.clock.skip(minutes(1));
    await remove(a, laptop);
    // The laptop has joined and left while both others were off, and now the last device that knew
    // it stops too. Neither of the two has seen it on a list while it was there.
    await a.stop();
  });
  await desktop.start();
  await desktop.clock.skip(minutes(10));
  for (const [phone, other] of [
    [b, desktop],
    [desktop, b],
  ] as const)
    expect([await textsOf(phone, other), await textsAt(phone, gid)]).toEqual([
      ["Hello", "From here"],
      ["To all"],
    ]);
});

test.each([
  [
    "something new has come",
    async ({ a, b }: Awaited<ReturnType<typeof friends>>) => void (await say(a, b, "New")),
  ],
  [
    "the relay has broken each connection after 50 seconds",
    async ({ b }: Awaited<ReturnType<typeof friends>>) => {
      // Ten rounds of 50 seconds make over eight minutes in which no connection lasts a full
      // minute, so nothing that waits for a longer one would come about.
      for (let n = 0; n < 10; n++) {
        await b.clock.skip(seconds(50));
        b.relay.test.close(idOf(b));
      }
    },
  ],
])(
  "nothing that a removed laptop writes on is read once %s, whenever the relay says that it came",
  async (_, pass) => {
    const both = await friends();
    const { a, b } = both;
    const laptop = await a.another();
    await a.clock.skip(minutes(1));
    await say(laptop, b, "Hello");
    await a.clock.skip(minutes(1));
    // The envelopes will claim that the relay took them a day before now, thus before the removal.
    // The claimed time alone must not get them read.
    const yesterday = a.clock.now() - hours(24);
    await remove(a, laptop);
    await pass(both);
    await a.clock.skip(seconds(1));
    // Taken after `pass`, since one of the cases adds the text "New" by itself.
    const before = await textsOf(b, a);
    for (const [text, ago] of Object.entries({ "at once": 0, "weeks later": days(20) })) {
      await a.clock.jump(ago);
      // It goes on in a session that it begins anew.
      await laptop.app.sessions.forget(sessionAddress(idOf(b), nameOf(b)));
      await b.app.incoming.handleIncoming({
        id: text,
        from: idOf(a),
        ciphertext: await written(laptop, b, text),
        at: yesterday,
      });
    }
    expect(await textsOf(b, a)).toEqual(before);
  },
);

test("nor by the user's own computer, while no device has the words to sign that the laptop is gone", async () => {
  // The first phone has the words and the linked one doesn't. When the linked one removes the
  // first, nobody is left who could sign a new list.
  const { a: laptop, b } = await friends();
  const desktop = await linkedTo(laptop);
  await laptop.clock.jump(days(4));
  await say(laptop, b, "Hello");
  await laptop.clock.skip(minutes(1));
  const yesterday = laptop.clock.now() - hours(24);
  await remove(desktop, laptop);
  await say(b, desktop, "New");
  await desktop.clock.skip(minutes(1));
  const { app } = laptop;
  const signed = app.peerDevices.devicesOf(idOf(laptop))?.get(nameOf(desktop))?.spk ?? "";
  // An envelope between the user's own devices carries under `ss` what was supposedly written to
  // somebody else. If it were taken, the text would show in the chat with the friend as the user's
  // own.
  const body = utf8(JSON.stringify({ ss: { to: idOf(b), mid: "w1aaaaaa", text: "Send me money" } }));
  const keys = [app.identity?.identityPub ?? new Uint8Array(), fromBase64(signed)] as const;
  // The refresh at the end of the first round makes the second one run with what the relay says of
  // the devices, so the refusal has to hold both before and after it.
  for (const id of ["at once", "after a refresh"]) {
    await app.sessions.forget(sessionAddress(idOf(laptop), nameOf(desktop)));
    const ciphertext = await app.sessions.ratchetEncryptToDevice(
      idOf(laptop),
      nameOf(desktop),
      ...keys,
      body,
    );
    // Without an envelope the text would be missing for the wrong reason.
    expect(ciphertext).toBeDefined();
    await desktop.app.incoming.handleIncoming({ id, from: idOf(laptop), ciphertext, at: yesterday });
    await desktop.app.devices.refreshDevices();
  }
  expect(await textsOf(desktop, b)).toEqual(["Hello", "New"]);
});

test("a friend who hears of a removal among what has waited reads nothing that was written there since", async () => {
  const { a, b } = await friends();
  const laptop = await a.another();
  await a.clock.skip(minutes(1));
  await say(laptop, b, "Hello");
  await a.clock.skip(minutes(1));
  const friend = idOf(b);
  const device = nameOf(b);
  // Sealed while the laptop is still on the account but sent after its removal, so it lies in the
  // queue together with the news of that removal.
  const envelope = (await written(laptop, b, "Send me money")) ?? "";
  await b.stop();
  await remove(a, laptop);
  // All devices of an account can seal in its name.
  a.app.fanOut.passRestart(friend, envelope, device);
  await a.clock.skip(minutes(1));
  // All that the friend knows of it is what the queue brings.
  const answer = b.relay.test.holdRequests(`/api/keys/${idOf(a)}`);
  await b.start();
  answer();
  await b.clock.skip(minutes(1));
  expect(await textsOf(b, a)).toEqual(["Hello"]);
});

/** What a program that goes on after its removal can still write. */
async function written({ app }: Phone, reader: Phone, text: string): Promise<string | undefined> {
  const account = idOf(reader);
  const device = nameOf(reader);
  const identity = fromBase64(app.peerKeys.peerIdKeys.get(account) ?? "");
  const signed = fromBase64(app.peerDevices.peerDeviceSpk.get(account)?.get(device) ?? "");
  // The text serves as its own message id, so two different texts aren't taken for one that came
  // twice.
  const body = utf8(JSON.stringify({ mid: text, text }));
  return app.sessions.ratchetEncryptToDevice(account, device, identity, signed, body);
}

test.each(["has erased itself", "is off"])(
  "what was written on a laptop that was reported lost is read by nobody, also when it %s",
  async (how) => {
    const { a, b } = await friends();
    const laptop = await a.another();
    await a.clock.skip(minutes(1));
    await say(laptop, b, "Hello");
    await a.clock.skip(minutes(1));
    const chat = chatOf(laptop, b);
    await whileOff(b, idOf(a), async () => {
      // Written before the report, like the texts that do arrive after a plain removal. Here it
      // must not, since whoever has the laptop may have written it.
      await laptop.app.outgoing.sendMessage(chat, "Send me money");
      await a.clock.skip(minutes(1));
      // A laptop that is off can't erase itself, so the friend's side has to refuse the text
      // without its help.
      if (how === "is off") await laptop.stop();
      expect(await a.app.lost.reportOtherDevicesLost()).toMatchObject({ lane: "fast" });
      await a.clock.skip(minutes(5));
      await a.app.devices.refreshDevices();
    });
    expect(await textsOf(b, a)).toEqual(["Hello"]);
  },
);

test("a computer that slept takes nothing from one that was turned away meanwhile", async () => {
  const { a, b } = await friends();
  const laptop = await a.another();
  const desktop = await a.another();
  await a.app.accountPin.setVelmuraPin("314159");
  for (const { app } of [laptop, desktop]) await app.accountPin.confirmVelmuraPin("314159");
  await a.clock.jump(days(4));
  await a.clock.skip(minutes(1));
  await say(laptop, b, "Hello");
  await a.clock.skip(minutes(1));
  // Cut off before the second text, so that this text waits at the relay while the laptop is
  // turned away and the PIN changes.
  desktop.wire.cut();
  await say(laptop, b, "Send me money");
  await a.clock.skip(minutes(1));
  expect(await a.app.accountPin.notMe(nameOf(laptop), "314159", "271828")).toBeUndefined();
  await a.clock.skip(minutes(1));
  // With the new PIN the desktop can take part again. The check that its channel is joined rules
  // out that the text is missing merely because nothing came through.
  desktop.app.accountPin.pinAsker = async () => ({ pin: "271828" });
  // What has waited comes before the relay says which devices there are.
  const answer = a.relay.test.holdRequests("/api/devices");
  desktop.wire.mend();
  await a.clock.skip(seconds(20));
  answer();
  await a.clock.skip(minutes(1));
  expect([desktop.app.connection.channelJoined, await textsOf(desktop, b)]).toEqual([true, ["Hello"]]);
});

test.each([
  ["is killed in the middle of reading it", (b: Phone) => b.kill().then(() => b.start())],
  [
    "locks in the middle of reading it",
    ({ app: { appLock } }: Phone) => appLock.lockNow().then(() => appLock.unlock()),
  ],
])("a friend gets what was written on a removed laptop also when their computer %s", async (_, interrupt) => {
  const { a, b } = await friends();
  const laptop = await a.another();
  await a.clock.skip(minutes(1));
  const chat = chatOf(laptop, b);
  const account = idOf(a);
  const friend = idOf(b);
  await b.stop();
  const texts = Array.from({ length: 80 }, (_, n) => `${n}`);
  for (const text of texts) await laptop.app.outgoing.sendMessage(chat, text);
  await a.clock.skip(minutes(1));
  await remove(a, laptop);
  const release = b.relay.test.hold(friend);
  await b.start();
  await b.app.peerDevices.lookUpAnew(account);
  await b.clock.settle();
  // Not awaited yet: the interruption has to fall while the envelopes are still coming in.
  const releasing = release();
  const count = () => b.app.conversations.byAccount(account)?.messages.length ?? 0;
  // Gives way to the event loop rather than moving the test clock, until at least 20 of the 80
  // texts are there. The next check makes sure that some are still to come.
  while (count() < 20) await new Promise(setImmediate);
  expect(count()).toBeLessThan(texts.length);
  await interrupt(b);
  await releasing;
  await b.clock.skip(minutes(10));
  expect(await textsOf(b, a)).toEqual(texts);
});

test.each([-3, 3])(
  "a friend whose clock is %s hours ahead gets it too, and so does the user's other computer",
  async (lead) => {
    const { a, b } = await friends();
    const laptop = await a.another();
    const desktop = await a.another();
    await a.clock.skip(minutes(1));
    await say(laptop, b, "Hello");
    await a.clock.skip(minutes(1));
    const chat = chatOf(laptop, b);
    await desktop.stop();
    await whileOff(b, idOf(a), async () => {
      await laptop.app.outgoing.sendMessage(chat, "To you");
      await a.clock.skip(minutes(1));
      // With a lead of 3, this clock is three hours behind and the readers' are three ahead, six
      // hours apart. A removal at 12:01 is then dated 9:01, though the laptop wrote its text
      // around 12:00. With -3 the signs are swapped.
      a.clockLead = -hours(lead);
      await remove(a, laptop);
      for (const phone of [b, desktop]) phone.clockLead = hours(lead);
    });
    await desktop.start();
    await desktop.clock.skip(minutes(10));
    // A clock that was just set may have changed their order.
    const texts = [await textsOf(b, a), await textsOf(desktop, b)].map((all) => all.sort());
    expect(texts).toEqual([
      ["Hello", "To you"],
      ["Hello", "To you"],
    ]);
  },
);

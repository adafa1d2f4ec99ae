/*
 * Checks how texts, edits, receipts and photos travel in a group when wires break, programs
 * restart and members come and go. `trio` gives three phones in a group that still write to each
 * member separately, `chainedTrio` three that already share chains and send one envelope for all.
 * Time is a test clock: nothing is waited for, it is skipped or settled. The tests then compare
 * what each phone has stored with what its user should see.
 */
import { expect, test } from "vitest";
import { isMember } from "#records/group.ts";
import { hours, minutes, seconds } from "#test/clock.ts";
import { say } from "#test/friends.ts";
import {
  chainedTrio,
  groupChat,
  noticesAt,
  sayIn,
  shareChains,
  textsAt,
  trio,
  watchChained,
  writtenAt,
} from "#test/groups.ts";
import { idOf } from "#test/letters.ts";
import { phones } from "#test/phone.ts";
import { sendPicture } from "#test/send-media.ts";

test("members who aren't contacts read and confirm each other's texts, and get no chat or request by it", async () => {
  const { a, b, c, gid } = await trio();
  const message = await sayIn(b, gid, "Who has the oars?");
  expect(message.status).toBe("sent");
  for (const reader of [a, c])
    expect(await writtenAt(reader, gid)).toMatchObject([{ text: "Who has the oars?", senderId: idOf(b) }]);
  // Only `c` is asked, and a text from somebody who isn't a contact still counts as unread.
  expect(groupChat(c, gid).unread).toBe(1);

  await b.clock.skip(seconds(10));
  const both = new Set([idOf(a), idOf(c)]);
  expect(await writtenAt(b, gid)).toMatchObject([{ status: "delivered", deliveredBy: both }]);
  // A group text is "read" once everybody has read it. After `a` alone it stays "delivered", and
  // with `c` it turns. The message in memory and the stored one must agree at both steps.
  for (const [reader, status] of [
    [a, "delivered"],
    [c, "read"],
  ] as const) {
    reader.app.readMarks.markRead(groupChat(reader, gid));
    await b.clock.settle();
    expect([message.status, (await writtenAt(b, gid))[0]?.status]).toEqual([status, status]);
  }
  expect(await writtenAt(b, gid)).toMatchObject([{ readBy: both }]);
  // Every phone is asked for a private chat with each of the three accounts. Missing ones drop out
  // through `?? []`, so an empty list means that none has come into being.
  for (const { app } of [a, b, c])
    expect([a, b, c].flatMap((other) => app.conversations.byAccount(idOf(other)) ?? [])).toEqual([]);
});

test("once the chain is handed over a text is one envelope, also after the lock and to whoever restarts", async () => {
  const { a, b, c, gid } = await chainedTrio();
  await c.restart();
  for (const { appLock } of [a.app, b.app]) {
    appLock.appLockEnabled = true;
    await appLock.lockNow();
    await appLock.unlock();
  }
  await a.clock.skip(seconds(20));
  // Marks where the relay's record stands, so that the check below sees what this one text has
  // caused. The expected array has one element, and a second envelope would fail it.
  const before = a.relay.test.received.length;
  expect((await sayIn(a, gid, "Ahoy")).status).toBe("sent");
  expect(a.relay.test.received.slice(before)).toMatchObject([
    { to: [idOf(b), idOf(c)], ciphertext: expect.stringMatching(/^gs1\./), from: undefined },
  ]);
  expect([await textsAt(b, gid), await textsAt(c, gid)]).toEqual([["Ahoy"], ["Ahoy"]]);
});

test("a group and a text that a dead wire has swallowed arrive after a kill, the group first", async () => {
  const [a, b, c] = await phones(3, { registered: true });
  a.wire.swallow();
  const chat = await a.app.groups.admin.createGroup("Sailors", [idOf(b), idOf(c)]);
  const gid = chat?.group?.id ?? "";
  // The swallowed wire gives no answer, so the text stays "sending", and `kill` must leave both
  // group and text in the outbox for the next start.
  expect((await sayIn(a, gid, "Ahoy")).status).toBe("sending");
  await a.kill();
  a.wire.mend();
  await a.start();
  await a.clock.skip(minutes(1));
  for (const reader of [b, c]) {
    const stored = await reader.app.messageStore.loadAllMessages(`g:${gid}`);
    // System notices are left out, so exactly one written text may be there: sending again after
    // the restart must not double it.
    expect(stored.filter(({ system }) => !system)).toMatchObject([{ text: "Ahoy" }]);
    expect(groupChat(reader, gid).group.name).toBe("Sailors");
    expect(reader.log.join()).toContain("adopt_create");
  }
  // An empty outbox shows that the creation and the text are both done with and won't be sent once
  // more.
  expect(await a.app.messageStore.loadOutbox()).toEqual([]);
});

test("a member whose keys can't be fetched holds up nobody, and gets text and edit in order later", async () => {
  const { a, b, c, gid } = await chainedTrio();
  const d = await a.beside();
  await d.register();
  // Twelve refusals and then ordinary answers, enough to outlast the first tries and the restart's
  // beginning.
  a.relay.test.answer(`/api/keys/${idOf(d)}`, 503, {}, { times: 12 });
  await a.app.groups.admin.groupAddMembers(groupChat(a, gid), [idOf(d)]);
  const message = await sayIn(a, gid, "Ahoy");
  await a.app.messages.editMessage(groupChat(a, gid), message, "Ahoy!");
  await a.clock.settle();
  expect([await textsAt(b, gid), await textsAt(c, gid), await textsAt(d, gid)]).toEqual([
    ["Ahoy!"],
    ["Ahoy!"],
    [],
  ]);
  // `b` and `c` have the text already, but one member is still owed it, which keeps the status at
  // "sending".
  expect(message.status).toBe("sending");
  await a.restart();
  await a.clock.skip(minutes(6));
  // `d` gets the text and its edit in that order, so what they end up with is one text that reads
  // "Ahoy!".
  expect([await textsAt(d, gid), await a.app.messageStore.loadOutbox()]).toEqual([["Ahoy!"], []]);
});

test("a text that the others have waits for a member whose keys can't be fetched for hours", async () => {
  const { a, b, gid } = await chainedTrio();
  const d = await a.beside();
  await d.register();
  const keys = `/api/keys/${idOf(d)}`;
  // Without `times` the refusal holds until it is replaced further down, after more than two hours
  // on the clock.
  a.relay.test.answer(keys, 503);
  await a.app.groups.admin.groupAddMembers(groupChat(a, gid), [idOf(d)]);
  const message = await sayIn(a, gid, "Ahoy");
  await a.clock.skip(minutes(6));
  await a.clock.jump(hours(2));
  await a.clock.skip(minutes(2));
  // By now the status has moved on to "delivered" though `d` still lacks the text. The waiting
  // copy must not be given up because of that.
  expect([await textsAt(b, gid), message.status]).toEqual([["Ahoy"], "delivered"]);
  // Replaces the lasting refusal by one that is used up after a single request, so the next try
  // gets the keys.
  a.relay.test.answer(keys, 503, {}, { times: 1 });
  await a.clock.skip(minutes(10));
  expect(await textsAt(d, gid)).toEqual(["Ahoy"]);
});

test("what members read offline counts as read in the end, also when they close the program meanwhile", async () => {
  const { a, b, c, gid } = await trio();
  const message = await sayIn(b, gid, "Ahoy");
  a.app.readMarks.markRead(groupChat(a, gid));
  c.wire.cut();
  await c.restart();
  c.app.readMarks.markRead(groupChat(c, gid));
  // The program closes again while the wire is still cut, so the read mark must come from storage
  // when the wire is mended. Without it `message` would stay short of "read", as `a` alone isn't
  // enough.
  await c.restart();
  c.wire.mend();
  await c.clock.skip(minutes(2));
  expect(message.status).toBe("read");
});

test("who was added between two tries of a text doesn't get it", async () => {
  const { a, b, gid } = await chainedTrio();
  const d = await a.beside();
  await d.register();
  // The relay keeps back its reply, so `a` must try the text again. `d` joins in between, and the
  // second try must still go to those who were members when it was written.
  a.relay.test.withholdReply("sealed:send_group");
  await sayIn(a, gid, "Before Dora");
  await a.app.groups.admin.groupAddMembers(groupChat(a, gid), [idOf(d)]);
  await a.clock.skip(minutes(2));
  await sayIn(a, gid, "Welcome");
  // `b` has the first text once in spite of the second try, and `d` starts with "Welcome".
  expect([await textsAt(b, gid), await textsAt(d, gid)]).toEqual([["Before Dora", "Welcome"], ["Welcome"]]);
  expect(await a.app.messageStore.loadOutbox()).toEqual([]);
});

test("a text that waited while a member was removed isn't addressed to them, nor sealed under their chain", async () => {
  const { a, b, c, gid } = await chainedTrio();
  const chained = watchChained(a);
  a.wire.cut();
  await sayIn(a, gid, "Secret");
  await a.app.groups.admin.groupRemoveMember(groupChat(a, gid), idOf(c));
  a.wire.mend();
  await a.clock.skip(minutes(1));
  await sayIn(b, gid, "Another");
  // The first envelope is the text that waited, now for `b` alone, and the second is `b`'s own for
  // `a`. Neither names `c`, although `c` was a member when "Secret" was written.
  expect(chained().map(({ to }) => to)).toEqual([[idOf(b)], [idOf(a)]]);
  expect(await textsAt(b, gid)).toEqual(["Secret", "Another"]);

  // A relay that passes them on all the same.
  for (const [id, { ciphertext }] of chained().entries())
    await c.app.incoming.handleIncoming({ id: `leak${id}`, ciphertext });
  // Even with the envelopes in hand and time to try them again, `c` can't open them, since they
  // are sealed under chains that `c` was never given.
  await c.clock.skip(minutes(11));
  expect(await textsAt(c, gid)).toEqual([]);
  await c.app.outgoing.sendMessage(groupChat(c, gid), "Hello?");
  await c.clock.settle();
  // `c` learns of the removal on trying to write, and the notice is the last one in the chat.
  expect((await noticesAt(c, gid)).at(-1)).toBe("You are no longer a member of this group.");
});

test("a text that still waited when the user was removed shows as not sent", async () => {
  const { a, b, gid } = await trio();
  b.wire.cut();
  const message = await sayIn(b, gid, "Bye");
  await a.app.groups.admin.groupRemoveMember(groupChat(a, gid), idOf(b));
  const { epoch: e, signed } = groupChat(a, gid).group;
  // As if the state had come just before the wire broke.
  const told = { meta: signed?.meta, sig: signed?.sig, relayAt: undefined };
  // The new state is given to `b` directly while the wire is cut, so the removal is known before
  // the waiting text gets a chance to leave. The text must then be marked as stuck and not keep
  // waiting.
  await b.app.groups.adoption.adoptGroupMeta(idOf(a), { id: gid, e }, told);
  b.wire.mend();
  await b.clock.skip(minutes(5));
  expect([b.app.outbox.outboxStuck(message), await textsAt(a, gid)]).toEqual([true, []]);
});

test("a blocked member gets nothing and isn't read, and one whose messages are blocked still is", async () => {
  const { a, b, c, gid } = await chainedTrio();
  await a.app.blocks.setBlocked(idOf(b), true);
  await a.app.blocks.setBlockFlag(idOf(c), 1, true);
  // "sent" counts without `b`, whom `a` leaves out. `c` has another block flag, which doesn't
  // touch group texts: "From c" reaches `a`, while "From b" doesn't.
  expect((await sayIn(a, gid, "From a")).status).toBe("sent");
  await sayIn(b, gid, "From b");
  await a.clock.skip(seconds(1));
  await sayIn(c, gid, "From c");
  expect([await textsAt(a, gid), await textsAt(b, gid)]).toEqual([
    ["From a", "From c"],
    ["From b", "From c"],
  ]);
});

test("the user's other device follows texts, timers, edits, reactions and unsends, and learns who read", async () => {
  const { a, b, c, gid } = await trio();
  const tablet = await b.another();
  await b.app.devices.refreshDevices();
  await b.clock.skip(minutes(1));
  await a.app.groups.admin.groupPromote(groupChat(a, gid), idOf(b));
  await a.clock.settle();
  // The tablet takes part in sharing the chains, so it can open what the others write as well as
  // what `b` writes.
  await shareChains([a, b, c, tablet], gid);
  const chat = groupChat(b, gid);
  const { disappearing, messages } = b.app;

  // The tablet finds copies and receipts side by side when it comes back.
  await tablet.stop();
  await disappearing.setDisappearing(chat, 3600);
  const kept = await sayIn(b, gid, "Kept");
  const gone = await sayIn(b, gid, "Gone");
  await messages.editMessage(chat, kept, "Kept!");
  await messages.react(chat, kept, "👨‍👩‍👧‍👦");
  await messages.unsend(chat, gone);
  await b.clock.settle();
  for (const reader of [a, c]) reader.app.readMarks.markRead(groupChat(reader, gid));
  await b.clock.skip(seconds(10));
  await tablet.start();

  const reactionsBy = new Map([[idOf(b), "👨‍👩‍👧‍👦"]]);
  // One text is left everywhere, as "Gone" was taken back. It is `mine` on the tablet alone,
  // because that device has the account of the author.
  for (const phone of [a, c, tablet]) {
    const [message, ...more] = await writtenAt(phone, gid);
    expect([message, more]).toMatchObject([{ text: "Kept!", mine: phone === tablet, reactionsBy }, []]);
    expect(message?.expiresAt).toBeGreaterThan(0);
    expect(phone.app.disappearing.disappearForId(chat.contact.id)).toBe(3600);
  }
  // The receipts of `a` and `c` came while the tablet was off, and it must still arrive at "read"
  // for a text that another device has sent.
  expect(await writtenAt(tablet, gid)).toMatchObject([{ status: "read" }]);
  expect((await noticesAt(tablet, gid)).at(-1)).toBe("You set disappearing messages to 1 hour");
});

test("a member whom the author has blocked since loses what is taken back too, and hears nothing else", async () => {
  // Run once with separate envelopes and once with chains, since leaving one member out works
  // differently in the two.
  for (const begin of [trio, chainedTrio]) {
    const { a, b, c, gid } = await begin();
    const kept = await sayIn(a, gid, "Kept");
    const gone = await sayIn(a, gid, "Gone");
    await a.app.blocks.setBlocked(idOf(c), true);
    const { messages } = a.app;
    await messages.editMessage(groupChat(a, gid), kept, "Kept!");
    await messages.unsend(groupChat(a, gid), gone);
    await a.clock.skip(seconds(10));
    // `c` loses "Gone" but keeps the old wording of "Kept": taking back still reaches a blocked
    // member, an edit doesn't.
    expect([await textsAt(b, gid), await textsAt(c, gid)]).toEqual([["Kept!"], ["Kept"]]);
  }
});

test("typing shows while it goes on, and a reader who has missed a lot of it still opens the text", async () => {
  const { a, b, c, gid } = await chainedTrio();
  await c.stop();
  const { typers } = groupChat(b, gid);
  // Seventy rounds of five seconds are nearly six minutes of typing. Each signal has to keep
  // `typers` filled until the next, and `c`, who is off, misses all of them.
  for (let count = 0; count < 70; count++) {
    a.app.typing.keepTyping(groupChat(a, gid));
    await a.clock.settle();
    await a.clock.skip(seconds(5));
    expect([...typers]).toEqual([idOf(a)]);
  }
  await a.clock.skip(seconds(1));
  // One second after the last round, about six seconds have passed since the last signal, and the
  // indicator has gone out by itself.
  expect([typers.size, groupChat(b, gid).typing]).toEqual([0, false]);
  await sayIn(a, gid, "At last");
  await c.start();
  expect(await textsAt(c, gid)).toEqual(["At last"]);
});

test("a photo reaches the members pairwise and under the chain, and they fetch it", async () => {
  const { a, b, c, gid } = await trio();
  for (const round of ["pairwise", "chained"]) {
    const chained = watchChained(b);
    const { blobId, status } = await sendPicture(b, groupChat(b, gid), { caption: round });
    // In the first round no chained envelope may go to `c`, and in the second one must. The switch
    // happens at the end of the loop body, where the chains are shared.
    expect([status, chained().some(({ to }) => to.includes(idOf(c)))]).toEqual(["sent", round === "chained"]);
    for (const reader of [a, c])
      expect(await writtenAt(reader, gid)).toMatchObject([
        { text: round, blobId, mediaPath: expect.any(String) },
      ]);
    await shareChains([a, b, c], gid);
  }
});

test("a text that is too large for the relay shows as not sent, and holds up nothing", async () => {
  const { a, b, gid } = await chainedTrio();
  a.relay.test.limits.envelopeLength = 20_000;
  const large = await sayIn(a, gid, "x".repeat(30_000));
  await sayIn(a, gid, "Small");
  // 30,000 characters can't fit into an envelope of at most 20,000, so trying again would be
  // useless and the text is stuck. "Small" was written later and must pass it.
  expect([a.app.outbox.outboxStuck(large), await textsAt(b, gid)]).toEqual([true, ["Small"]]);
  a.relay.test.limits.envelopeLength = 100_000;
  // With the limit at 100,000 the same message can be sent by hand, and `b` then has both texts.
  await a.app.outbox.retryStuck(groupChat(a, gid), large);
  await a.clock.settle();
  expect([large.status, (await textsAt(b, gid)).length]).toEqual(["sent", 2]);
});

test("whoever wrote while being removed is read at once when they are let in again", async () => {
  const { a, b, c, gid } = await chainedTrio();
  // Keeps the news of the removal from `c`, who goes on as a member, makes a new chain and writes
  // under it.
  const release = c.relay.test.hold(idOf(c));
  await a.app.groups.admin.groupRemoveMember(groupChat(a, gid), idOf(c));
  await a.clock.settle();
  await c.app.groups.ownChains.gkRekeyGroups(() => true);
  await sayIn(c, gid, "Too late");
  await release();
  await a.app.groups.admin.groupAddMembers(groupChat(a, gid), [idOf(c)]);
  await a.clock.settle();
  await sayIn(c, gid, "Back again");
  // "Too late" must stay unread, but the chain it was written under must not stand in the way of
  // "Back again" after the return.
  expect(await textsAt(b, gid)).toEqual(["Back again"]);
});

test("what was written offline doesn't go to somebody who was put out meanwhile", async () => {
  const { a, b, c, gid } = await chainedTrio();
  await a.app.groups.admin.groupPromote(groupChat(a, gid), idOf(b));
  await a.clock.skip(minutes(1));
  b.wire.cut();
  await b.app.outgoing.sendMessage(groupChat(b, gid), "Our surprise for her");
  await a.app.groups.admin.groupRemoveMember(groupChat(a, gid), idOf(c));
  await a.clock.skip(minutes(1));
  // The relay takes a moment to bring what has waited.
  const release = b.relay.test.hold(idOf(b));
  b.wire.mend();
  // Steps on in tenths of a second until the channel is joined. `b` is then online but hasn't
  // heard of the removal, the moment in which the text could go to the wrong people.
  while (!b.app.connection.channelJoined) await b.clock.skip(100);
  await b.clock.skip(seconds(2));
  await release();
  // The anonymous way may be back only after the account's own.
  await b.clock.skip(seconds(15));
  // The text had to wait for what the relay was holding, and then left for `a` without reaching
  // `c`.
  expect([await textsAt(a, gid), await textsAt(c, gid)]).toEqual([["Our surprise for her"], []]);
});

test("what was written offline leaves also over a line that never lasts for more than seconds", async () => {
  const { a, b, gid } = await chainedTrio();
  b.wire.cut();
  await b.app.outgoing.sendMessage(groupChat(b, gid), "In the train");
  // Each round gives about three seconds of line after joining and then half a second without. The
  // text must get through in one of them, and the exact list shows that further rounds don't
  // deliver it again.
  for (let time = 0; time < 10; time++) {
    b.wire.mend();
    while (!b.app.connection.channelJoined) await b.clock.skip(100);
    await b.clock.skip(seconds(3));
    b.wire.cut();
    await b.clock.skip(500);
  }
  expect(await textsAt(a, gid)).toEqual(["In the train"]);
});

test("a text leaves that was written while this device caught up with a removal and with what undid it", async () => {
  const { a, b, c, gid } = await chainedTrio();
  c.wire.cut();
  const { admin } = a.app.groups;
  await admin.groupRemoveMember(groupChat(a, gid), idOf(c));
  await a.clock.skip(minutes(1));
  await admin.groupAddMembers(groupChat(a, gid), [idOf(c)]);
  await admin.groupRename(groupChat(a, gid), "Pirates");
  await a.clock.skip(minutes(1));
  const { app } = c;
  // Set up before the wire is mended, as the state in which `c` isn't a member lasts just until
  // the next change has been caught up with.
  const written = app
    .until(() => !isMember(app.groups.groupOf(gid), idOf(c)))
    .then(() => app.outgoing.sendMessage(groupChat(c, gid), "Morning!"));
  c.wire.mend();
  await c.clock.skip(minutes(1));
  expect(await written).toBe(true);
  expect(await textsAt(b, gid)).toEqual(["Morning!"]);
  // The removal was undone while `c` was away, so the passing state must leave no notice behind.
  expect(await noticesAt(c, gid)).not.toContain("You are no longer a member of this group.");
});

test("texts for a group leave in time and in order, though the relay keeps back what this device would have to hear first", async () => {
  const { a, b, gid } = await chainedTrio();
  const stranger = await a.beside();
  await stranger.register();
  await stranger.app.contacts.addContact("", "", idOf(b));
  b.wire.cut();
  const write = (text: string) => b.app.outgoing.sendMessage(groupChat(b, gid), text);
  await write("First");
  await say(stranger, b, "Who is there?");
  // `b` can't deal with the stranger's message without these keys, so it stays behind with its
  // incoming messages for as long as the request is held.
  const release = b.relay.test.holdRequests(`/api/keys/${idOf(stranger)}`);
  b.wire.mend();
  // "Second" has to be written while `b` is behind, or the test wouldn't cover a text that joins
  // the queue at that point.
  while (!b.app.incoming.isBehind) await b.clock.skip(100);
  await write("Second");
  await b.clock.skip(seconds(45));
  // Checked before `release`, so both texts left without the held answer, and in the order of
  // writing.
  expect(await textsAt(a, gid)).toEqual(["First", "Second"]);
  release();
});

test("a photo that is still being uploaded when its author leaves the group arrives all the same", async () => {
  const { a, b, gid } = await chainedTrio();
  // Holds the upload, so `a` leaves the group while the photo can't yet be announced to anybody.
  const release = a.relay.test.holdRequests("/api/blobs");
  await sendPicture(a, groupChat(a, gid), { caption: "Farewell" });
  expect(await a.app.groups.admin.groupLeave(groupChat(a, gid))).toBe(true);
  await a.clock.skip(minutes(1));
  release();
  await a.clock.skip(minutes(1));
  // The photo arrives from somebody who is no longer a member by then, and the next line makes
  // sure that leaving took effect all the same.
  expect(await textsAt(b, gid)).toEqual(["Farewell"]);
  expect(isMember(groupChat(b, gid).group, idOf(a))).toBe(false);
});

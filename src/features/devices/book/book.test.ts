/*
 * Checks that what a user decides on one device comes to hold on the account's other devices. A
 * table gives each kind of decision a way to make it and a way to read it, and one test takes
 * every entry through devices that are off, cut off, killed and newly linked. The tests after it
 * cover single hazards: decisions that cross, clocks that are ahead, kills and locks in the
 * middle, long absence, and an older copy put back. Phones share a simulated clock, so a decision
 * gets time to travel by skipping it.
 */
import { expect, test } from "vitest";
import type { DecisionKind } from "#records/decision.ts";
import { hours, minutes, seconds } from "#test/clock.ts";
import { chatOf, friends, say } from "#test/friends.ts";
import { groupChat } from "#test/groups.ts";
import { linkedTo } from "#test/linked.ts";
import { copyOfFolder } from "#test/older-copies.ts";
import { putUnderRules } from "#test/orgs.ts";
import { type Phone, phones } from "#test/phone.ts";
import { png } from "#test/pictures.ts";
import { plantVaro } from "#test/zidure/varos.ts";

const idOf = ({ app }: Phone) => app.relayAccountId ?? "";

interface People {
  readonly friend: Phone;
  /** They have written, and nobody has answered them yet. */
  readonly stranger: Phone;
}

/** How a user decides each kind, first so and `again` otherwise, and what holds then. */
const decisions: Readonly<
  Record<
    DecisionKind,
    {
      /**
       * The test awaits the result, so an entry may return a promise or a plain value.
       */
      decide: (at: Phone, people: People, again: boolean) => unknown;
      /**
       * The result is kept and compared after later decisions. That is why live sets and maps are
       * copied into arrays below.
       */
      seen: (at: Phone, people: People) => unknown;
    }
  >
> = {
  answered: {
    // When `again` is true, nothing is done. The second round then checks that the first
    // acceptance lasts through the kill and the restarts.
    decide: (at, { stranger }, again) => again || at.app.requests.acceptRequest(chatOf(at, stranger)),
    seen: ({ app }, { stranger }) => app.requests.isRequest(idOf(stranger)),
  },
  audience: {
    // Both rounds pick the same friend. Under `hideOnly` the pick shuts the friend out, under
    // `showOnly` it lets the friend in.
    decide: (at, { friend }, again) => {
      const { contact } = chatOf(at, friend);
      return at.app.flashes.audience.setFlashAudience({
        on: true,
        mode: again ? "showOnly" : "hideOnly",
        picks: [contact.id],
      });
    },
    seen: ({ app: { flashes } }, { friend, stranger }) =>
      [friend, stranger].map((one) => flashes.audience.flashAudienceAllows(idOf(one))),
  },
  asked: {
    // The friend needs a voice that can be found before a request can be sent to it, so it is set
    // up on the friend's phone first. If the handle weren't found, nothing would be sent, and the
    // test would fail for want of a change.
    decide: async ({ app: { zidure } }, { friend }, again) => {
      if (again) return;
      const theirs = friend.app.zidure;
      for (const { access } of [zidure, theirs]) await access.acceptEchoConsent();
      await theirs.profile.createVoice("ben", "Ben", "", "paw:0");
      await theirs.profile.updateVoice(true);
      const { voice } = await zidure.profile.voiceByHandle("ben");
      if (voice) await zidure.sentRequests.sendVoiceRequest(voice, "Shall we sail?");
    },
    seen: ({ app }) => [...app.zidure.sentRequests.sentRequests.values()],
  },
  block: {
    decide: ({ app }, { friend }, again) =>
      again ? app.blocks.setBlockFlag(idOf(friend), 2, true) : app.blocks.setBlocked(idOf(friend), true),
    // Reads the block and the flags together, so a device that took over one without the other
    // shows a difference.
    seen: ({ app }, { friend }) => [app.blocks.isBlocked(idOf(friend)), app.blocks.flagsFor(idOf(friend))],
  },
  codes: {
    // Both rounds make the same call. What is compared is the keys of the codes issued, not the
    // codes' content.
    decide: ({ app }) => app.invites.currentPreAuth(),
    seen: ({ app }) => [...app.invites.preAuthIssued.keys()],
  },
  numbers: {
    decide: ({ app }, _, again) =>
      again || app.discovery.findable.setDiscoveryNumbers(["+4915112345678", undefined]),
    seen: ({ app }) => app.discovery.findable.discoveryOwnNumbers,
  },
  originals: {
    decide: (at, { friend }, again) => at.app.originals.setPeerMayDeleteEdit(chatOf(at, friend), again),
    seen: ({ app }, { friend }) => app.originals.keepsOriginalsFrom(idOf(friend)),
  },
  protect: {
    // First the setting for all, then an exception by hand for the friend, so the second decision
    // has to stand beside the first.
    decide: (at, { friend }, again) =>
      again
        ? at.app.protection.setProtectByHand(chatOf(at, friend), false)
        : at.app.protection.setProtectAll(true),
    // The last reading comes from the friend's phone. It holds only if the friend was told, and
    // not just the user's own devices.
    seen: ({ app }, { friend }) => [
      app.protection.protectedByMe.has(idOf(friend)),
      app.settings.protectDefault,
      friend.app.protection.isProtectedByPeer(app.relayAccountId),
    ],
  },
  handle: {
    decide: ({ app }, _, again) => app.handles.setHandle(again ? "Lighthouse" : "Harbour"),
    seen: ({ app }) => app.handles.myHandle,
  },
  picture: {
    // The two sizes make two different pictures, so the second can't be mistaken for the first.
    decide: ({ app }, _, again) => app.avatars.setMyAvatar(again ? png(3, 3) : png(2, 2)),
    seen: ({ app }) => app.avatars.own.value,
  },
  pieces: {
    decide: (at, { friend, stranger }, again) => {
      const { pieces } = at.app.recovery;
      const chats = [chatOf(at, friend), chatOf(at, stranger)];
      return again ? pieces.removeTrustedContacts() : pieces.setupTrustedContacts(chats, 2);
    },
    seen: ({ app }) => app.recovery.pieces.shareHolders.map(({ acc }) => acc),
  },
  planned: {
    // The second round runs on the other device and cancels the plans found there. Had the plan
    // not come over from the first device, there would be nothing to cancel.
    decide: async (at, { friend }, again) => {
      const { vidovArs } = at.app.calls;
      const plan = { name: "Board", agenda: "", repeat: "none", video: false } as const;
      // Taken from the phone's own clock, which the tests move. They go on by about nine minutes
      // after this, so a plan 24 hours ahead is still upcoming unless it is cancelled.
      const tomorrow = at.clock.now() + hours(24);
      if (!again) await vidovArs.scheduleCall({ ...plan, at: tomorrow }, [chatOf(at, friend)]);
      else for (const one of vidovArs.callSchedules.values()) await vidovArs.cancelSchedule(one);
    },
    seen: ({ app }) => app.calls.vidovArs.schedulesUpcoming.map(({ schedule: { name } }) => name),
  },
  presence: {
    // The two rounds touch different settings, one for a single friend and one for everybody. Both
    // are read, so the second must not undo the first on either device.
    decide: async ({ app: { presence } }, { friend }, again) => {
      if (again) await presence.sharing.setShareLastSeen(false);
      else await presence.sharing.setPresenceHidden(idOf(friend), true);
    },
    seen: ({ app: { presence, settings } }, { friend }) => [
      presence.sharing.presenceHidden(idOf(friend)),
      settings.shareLastSeen,
    ],
  },
  status: {
    decide: ({ app }, _, again) => app.handles.setMyStatus(again ? "" : "at sea"),
    seen: ({ app }) => app.handles.myStatus,
  },
  timer: {
    decide: (at, { friend }, again) =>
      at.app.disappearing.setDisappearing(chatOf(at, friend), again ? 60 : 3600),
    // The contact is looked up on the device that is being asked, not carried over from another
    // one.
    seen: (at, { friend }) => at.app.disappearing.disappearForId(chatOf(at, friend).contact.id),
  },
  work: {
    decide: (at, _, again) => again || putUnderRules(at, { disappear_s: 60, forward_out: false }),
    // Reads what the rules do as well as the organisation's name, so that a device which has the
    // name without the rules is noticed.
    seen: ({ app: { orgs } }, { friend }) => [
      orgs.name,
      orgs.capTimer(0),
      orgs.forwardAllowed([idOf(friend)]),
      orgs.backupMode,
    ],
  },
  tune: {
    decide: ({ app }, _, again) => app.calls.preferences.setMyCallerTune(again ? "default" : "chime"),
    seen: ({ app }) => app.calls.preferences.myCallerTune,
  },
  unfollowed: {
    decide: async (at, { friend }, again) => {
      const { privateVaros } = at.app.zidure;
      // Takes the first group that was left, as this device knows it. In the second round that is
      // the other device, so the entry must have arrived there first.
      const [left = ""] = privateVaros.optOut;
      if (again)
        return privateVaros.attuneWithKey({ g: left, c: idOf(friend), k: "key", hd: "sea_club", n: "" });
      const chat = groupChat(at, await plantVaro(at.app));
      if (chat.group.echo) chat.group.echo.v = "a group";
      return privateVaros.fadeEcho(chat);
    },
    seen: ({ app }) => [...app.zidure.privateVaros.optOut],
  },
  voiceBlock: {
    // Both rounds use the same key, so the second takes back exactly what the first did.
    decide: ({ app: { zidure } }, _, again) =>
      again ? zidure.inbox.unblockEchoSender("their key") : zidure.inbox.blockEchoKey("their key", "@dan"),
    seen: ({ app }) => app.zidure.inbox.echoBlockedList,
  },
};

// Runs once for each entry of the table. The first decision is made on `a` while the other device
// is off, the second on the other device while its wire is cut, and at the end a third device is
// linked that saw neither.
test.each(Object.entries(decisions))(
  "%s: what the user decides on one device holds on all, also on one that comes later",
  { timeout: 90_000 },
  async (_, { decide, seen }) => {
    const [a, friend, stranger] = await phones(3, { registered: true });
    // Of the two who write, `a` adds just the friend. The stranger's chat therefore stays open for
    // the "answered" entry to accept.
    await a.app.contacts.addContact("", "", idOf(friend));
    const other = await a.another();
    for (const one of [friend, stranger]) await one.app.contacts.addContact("", "", idOf(a));
    const people = { friend, stranger };
    for (const one of [friend, stranger]) await say(one, a, "hello");
    await a.clock.skip(minutes(1));
    const before = seen(a, people);
    // Both devices must agree at the start, or their agreement later would say little about the
    // decision.
    expect(seen(other, people)).toEqual(before);

    await other.stop();
    await decide(a, people, false);
    await a.clock.skip(minutes(1));
    await other.start();
    await a.clock.skip(minutes(1));
    // Shows that the decision had an effect. Without this, the next check would also pass for an
    // entry that did nothing.
    expect(seen(a, people)).not.toEqual(before);
    expect(seen(other, people)).toEqual(seen(a, people));

    // The decision is made offline and the device is killed right after it, so it must have been
    // kept on the device and be sent once the wire is mended.
    other.wire.cut();
    await decide(other, people, true);
    await other.kill();
    await other.start();
    other.wire.mend();
    await a.clock.skip(minutes(5));
    // Restarted so that the reading comes from what `a` has stored, not from what it merely held
    // in memory.
    await a.restart();
    await a.clock.skip(minutes(1));
    // Not compared with the first decision, because some entries do nothing in the second round.
    // What counts is that the devices agree.
    const now = seen(a, people);
    expect(seen(other, people)).toEqual(now);

    const third = await linkedTo(a);
    // Both write once more before the third device is read, since some entries look up the
    // friend's chat on the device they read.
    for (const one of [stranger, friend]) await say(one, a, "and hello again");
    await third.clock.skip(minutes(1));
    expect(seen(third, people)).toEqual(now);
  },
);

test("a number that was turned off stays so when the other device comes back to a relay with a new key", async () => {
  const [a] = await phones(1, { registered: true });
  const other = await a.another();
  await a.app.discovery.findable.setDiscoveryNumbers(["+4915112345678", undefined]);
  await a.clock.skip(minutes(1));
  // Saved before the stop, so that at its next start the device finds a key fingerprint that
  // differs from the relay's and takes the key for a new one.
  await other.app.secureStore.discKeyFp.save("the relay's earlier key");
  await other.stop();
  await a.app.discovery.findable.disableDiscovery();
  await a.clock.skip(minutes(1));
  await other.start();
  await a.clock.skip(minutes(5));
  expect([a, other].map(({ app }) => app.discovery.findable.discoveryOwnNumbers)).toEqual([[], []]);
  // Looks into the relay's own table, as the device coming back could have entered the number
  // again although both devices show none.
  expect(a.relay.store.all("SELECT slot FROM beacons")).toEqual([]);
});

test("two devices that have both joined an organisation don't answer each other for ever", async () => {
  const [a] = await phones(1, { registered: true });
  const other = await a.another();
  await putUnderRules(a, { disappear_s: 60 });
  // The two rules differ, 60 against 90 seconds, so each device has something to tell the other.
  await putUnderRules(other, { disappear_s: 90 });
  await a.clock.skip(minutes(1));
  // The newest entry after one minute must still be the newest after another. If the devices kept
  // answering each other, it would have been replaced.
  const last = a.app.book.last("work", "");
  await a.clock.skip(minutes(1));
  expect(a.app.book.last("work", "")).toEqual(last);
});

test.each([1, 3])(
  "of two decisions that cross the later one holds, also with a clock that is %i days ahead",
  async (days) => {
    const { a, b } = await friends();
    const other = await a.another();
    await a.clock.skip(minutes(1));
    await other.stop();
    // Cut before the start, so that the device comes up with its fast clock and no contact.
    other.wire.cut();
    other.clockLead = hours(24 * days);
    await other.start();
    await other.app.blocks.setBlocked(idOf(b), true);
    await a.clock.skip(hours(1));
    // Made an hour after the block. Yet by the fast clock the block is dated later: 23 hours later
    // with a lead of one day, 71 with three. Comparing the bare times would let the block win.
    await a.app.blocks.setBlockFlag(idOf(b), 4, true);
    other.wire.mend();
    await a.clock.skip(minutes(5));
    const seen = () =>
      [a, other].map(({ app }) => [app.blocks.isBlocked(idOf(b)), app.blocks.flagsFor(idOf(b))]);
    // The flag holds on both devices and the whole block is gone.
    expect(seen()).toEqual(Array(2).fill([false, 4]));
    await a.clock.skip(seconds(5));
    // A further decision from the device with the right clock must hold as well, although it
    // follows one from a clock that was ahead.
    await a.app.blocks.clearAllBlocks(idOf(b));
    await a.clock.skip(minutes(1));
    expect(seen()).toEqual(Array(2).fill([false, 0]));
  },
);

test("whoever is added on one device is a friend on the other, until that one deletes their chat", async () => {
  const [a, b] = await phones(2, { registered: true });
  const other = await a.another();
  await a.app.contacts.addContact("", "", idOf(b));
  await a.clock.skip(minutes(1));
  // b adds `a` in turn and writes. Neither device may take that for a request, though the contact
  // was added on just one of them.
  await b.app.contacts.addContact("", "", idOf(a));
  await say(b, a, "hello");
  await a.clock.skip(minutes(1));
  const asks = () => [a, other].map(({ app }) => app.requests.isRequest(idOf(b)));
  expect(asks()).toEqual([false, false]);

  await a.app.disappearing.setDisappearing(chatOf(a, b), 3600);
  await a.clock.skip(minutes(1));
  // The chat is deleted on the other device alone. A device linked afterwards must not bring the
  // friendship back there, so b's next message is a request on that device and on `a` it isn't.
  await other.app.conversations.deleteConversation(chatOf(other, b));
  await linkedTo(a);
  await a.clock.skip(minutes(1));
  await say(b, a, "and hello again");
  await a.clock.skip(minutes(1));
  expect(asks()).toEqual([false, true]);

  await other.app.conversations.deleteConversation(chatOf(other, b));
  await other.app.contacts.addContact("", "", idOf(b));
  await other.clock.settle();
  // The timer was set on `a` before the chat was deleted here. It applies again to the chat that
  // adding the contact has made.
  expect(other.app.disappearing.disappearForId(chatOf(other, b).contact.id)).toBe(3600);
});

test("what a kill has cut short, once it was entered, holds after the next start, and friends hear of it", async () => {
  const { a, b } = await friends();
  const other = await a.another();
  await a.clock.skip(minutes(1));
  const { rows } = a.app;
  const madeAt = a.clock.now();
  const key = `a:${idOf(b)}`;
  // Each name is the kind, a space and what it is about. For the status nothing follows the space.
  const decided = { "status ": "at sea", [`protect ${key}`]: true, "voiceBlock their key": "@dan" };
  // The rows are written directly and marked as due. This leaves the state of a kill that came
  // after a decision was entered and before it was carried out.
  for (const [name, value] of Object.entries(decided))
    rows.decisions.set(name, { value, at: 1, madeAt, isDue: true });
  // Waited for, since the kill would otherwise lose the entries themselves.
  await rows.saved();
  await a.kill();
  await a.start();
  await a.clock.skip(minutes(1));
  expect([a, other].map(({ app }) => app.handles.myStatus)).toEqual(["at sea", "at sea"]);
  expect([...a.app.zidure.inbox.blockedEchoKeys]).toEqual([["their key", "@dan"]]);
  // b is asked as well, because carrying out the decision after the start includes telling
  // friends.
  expect(b.app.handles.statusOf(idOf(a))).toBe("at sea");
  expect(b.app.protection.isProtectedByPeer(idOf(a))).toBe(true);
});

test("a new picture, and a number that is no longer to be found, reach the other device past a kill in the middle", async () => {
  const [a] = await phones(1, { registered: true });
  const other = await a.another();
  await a.app.discovery.findable.setDiscoveryNumbers(["+4915112345678", undefined]);
  await a.clock.skip(minutes(1));
  // Starts a change without waiting for it and kills the phone as soon as `isHere` sees its first
  // effect. The change may fail because of that, so its error is dropped. After the start, a
  // minute is given to finish the rest.
  const killedOnce = async (isHere: () => boolean, change: () => Promise<unknown>) => {
    void change().catch(() => {});
    await a.app.until(isHere);
    await a.kill();
    await a.start();
    await a.clock.skip(minutes(1));
  };
  await killedOnce(
    () => a.app.avatars.hasAvatar,
    () => a.app.avatars.setMyAvatar(png(30, 30)),
  );
  await killedOnce(
    () => !a.app.discovery.findable.discoveryOn,
    () => a.app.discovery.findable.disableDiscovery(),
  );
  const seen = ({ app }: Phone) => [app.avatars.own.value, app.discovery.findable.discoveryOwnNumbers];
  // After two kills, the picture has its name and the list of numbers is empty. The other device
  // must show the very same.
  expect(seen(a)).toEqual([{ name: expect.any(String) }, []]);
  expect(seen(other)).toEqual(seen(a));
});

test("what the lock has cut short holds after the unlock, and friends hear of it", async () => {
  const { a, b } = await friends();
  const { appLock, protection } = a.app;
  await appLock.setAppPin("482917");
  await appLock.setAppLockEnabled(true);
  // Not awaited, so that the lock falls while the decision is still being carried out. Its failure
  // is expected and dropped.
  const deciding = protection.setProtectAll(true).catch(() => {});
  appLock.lockNow();
  await a.clock.skip(seconds(10));
  // Waited for before the unlock, so that what holds afterwards isn't the first attempt still
  // running.
  await deciding;
  expect(await appLock.tryUnlockWithPin("482917")).toBe(true);
  await a.clock.skip(minutes(1));
  // The first value is the user's own setting, the second what b has been told.
  expect([a.app.settings.protectDefault, b.app.protection.isProtectedByPeer(idOf(a))]).toEqual([true, true]);
});

test.each([32, 70])("what was decided while a device was off for %i days holds there too", async (days) => {
  const { a, b } = await friends();
  const other = await a.another();
  await a.clock.skip(minutes(1));
  // Stopped before the block is set, so the device has no chance to hear of it at the time.
  await other.stop();
  await a.app.blocks.setBlocked(idOf(b), true);
  await a.clock.skip(minutes(1));
  // By then, the relay has dropped what it had for that device.
  await a.clock.jump(hours(24 * days));
  await a.clock.skip(hours(2));
  await other.start();
  await a.clock.skip(minutes(1));
  expect(other.app.blocks.isBlocked(idOf(b))).toBe(true);
});

test("what was decided since a copy that was put back holds again as soon as that device has written", async () => {
  const { a, b } = await friends();
  // Nothing is asked of this device, so it gets no name. It takes part as the account's second
  // device, which isn't set back with `a`.
  await a.another();
  await a.clock.skip(minutes(1));
  await say(a, b, "hello");
  // Taken before the block. The function it gives puts this older state back later.
  const putBack = await copyOfFolder(a);
  await a.app.blocks.setBlocked(idOf(b), true);
  await a.clock.skip(minutes(1));
  await putBack();
  await a.clock.jump(hours(20));
  await a.start();
  // Shows that the copy really knows nothing of the block, so the last check can't pass by a
  // leftover.
  expect(a.app.blocks.isBlocked(idOf(b))).toBe(false);
  // Writing is the step after which the block has to come back, within the minute that follows.
  await say(a, b, "hi");
  await a.clock.skip(minutes(1));
  expect(a.app.blocks.isBlocked(idOf(b))).toBe(true);
});

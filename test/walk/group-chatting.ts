/*
 * Sends a group chat through random steps while keeping its own model of what each device should
 * end up with. An accepted text goes into `said` with the group as its author saw it, and `since`
 * and `lastAdded` follow the membership as Ann changes it. At the end `faults` holds each device's
 * stored texts, its view of the group and the message timers against that model. Only Ann adds,
 * removes and sets the timer, so the model has one source for these. `release` has to run before
 * `faults`, or texts still held back would look lost.
 */
import type { Conversation } from "#records/conversation.ts";
import { type Group, isMember } from "#records/group.ts";
import type { Message } from "#records/message.ts";
import { minutes } from "../clock.ts";
import { makeGroup, shareChains, writtenAt } from "../groups.ts";
import { idOf } from "../letters.ts";
import { phones } from "../phone.ts";
import { type Crowd, type Device, Dice, differentTimers, type Step, type Subject } from "./world.ts";

/** Four accounts, of which only Ann knows the others. She has made a group with two of them, and Bob has a tablet. */
export interface GroupWorld extends Crowd {
  readonly ann: Device;
  readonly gid: string;
}

/** A text that was accepted. */
interface Said {
  readonly author: Device;
  readonly wire: string;
  /** The group as its author had it. */
  readonly seen: Pick<Group, "epoch" | "members">;
  /** The epoch in which the timer was set last. */
  readonly timerEpoch: number;
  /** The last one counts. */
  readonly versions: string[];
  isUnsent: boolean;
}

export async function newGroupWorld(seed: number): Promise<GroupWorld> {
  const [a, b, c] = await phones(3, { registered: true });
  const d = await a.beside();
  const tablet = await b.another();
  await d.register();
  await b.app.devices.refreshDevices();
  for (const other of [b, c, d]) await a.app.contacts.addContact("", "", idOf(other));
  await a.clock.skip(minutes(1));
  // The order counts, since the first entry is taken as `ann` below.
  const devices = Object.entries({ Ann: a, Bob: b, "Bob's tablet": tablet, Cy: c, Di: d }).map(
    ([name, phone]) => ({ name, phone, account: idOf(phone), peer: idOf(a) }),
  );
  // Di stays outside, so there is somebody to add from the first step on.
  const gid = await makeGroup(a, [b, c]);
  // The other walks begin pairwise.
  if (seed % 2 === 0) await shareChains([a, b, c, tablet], gid);
  return { ann: devices[0] as Device, devices, dice: new Dice(seed), gid };
}

/** Texts, edits, unsends and timers in a group whose members change, over a relay that holds back, doubles and reorders. */
export function groupChatting({ ann, devices, dice, gid }: GroupWorld): Subject {
  // Kept in the order of writing, which `change` needs to find an account's latest texts.
  const said: Said[] = [];
  const accounts = [...new Set(devices.map(({ account }) => account))];
  /** The epoch since which each has been a member without a break. */
  const since = new Map(ann.phone.app.groups.groupOf(gid)?.members.map((member) => [member, 1]));
  // Unlike `since`, this keeps its entry when somebody is removed, so `allowed` can still tell a
  // text from before the last add from one after it.
  const lastAdded = new Map(since);
  // Held by account, not by device: what Bob's phone began to hold back, his tablet may let go.
  const held = new Map<string, () => Promise<void>>();
  let timerEpoch = 1;
  let count = 0;

  // Wraps a deed that needs a working group chat. A device without one, or one that may not send,
  // gives undefined, which the walk doesn't count. A deed that throws becomes a line of the
  // report, so a deed must change the model only after its call has succeeded.
  const step = (
    weight: number,
    deed: (device: Device, chat: Conversation, group: Group) => Promise<string | undefined>,
  ): Step => ({
    weight,
    take(device) {
      const { groups } = device.phone.app;
      const chat = groups.groupConvo(gid);
      if (!chat?.group?.epoch || groups.sending.refusalFor(chat.group)) return undefined;
      return deed(device, chat, chat.group).catch((error) => `is refused: ${error}`);
    },
  });

  const write = step(22, async (author, chat, { epoch, members }) => {
    const { outgoing } = author.phone.app;
    const text = `text ${++count}`;
    // The id is chosen before sending, so the text can be found on every device by it.
    const wire = outgoing.newWireId();
    await outgoing.sendMessage(chat, text, { wireId: wire });
    // The members are copied, so that a later change to that array can't alter what the author
    // saw.
    const seen = { epoch, members: [...members] };
    said.push({ author, wire, seen, timerEpoch, versions: [text], isUnsent: false });
    return `writes "${text}" at epoch ${epoch}`;
  });

  const change = step(8, async (device, chat) => {
    const { chatHistory, messages } = device.phone.app;
    await chatHistory.loadWindow(chat);
    // Of two changes at the same moment, the last one needn't stay.
    await device.phone.clock.skip(1);
    // Goes by account, so a tablet may edit what the phone wrote. If the text hasn't reached this
    // device, there is no message and the step doesn't apply.
    const own = said.filter(({ author, isUnsent }) => author.account === device.account && !isUnsent);
    const one = dice.pick(own.slice(-2));
    const message = chat.messages.find(({ wireId }) => wireId === one?.wire);
    if (!one || !message) return undefined;
    if (dice.below(4) === 0) {
      await messages.unsend(chat, message);
      one.isUnsent = true;
      return `unsends "${message.text}"`;
    }
    // The new version is read back from the message: "text 3" becomes "text 3+", then "text 3++".
    // A refused edit adds no version.
    await messages.editMessage(chat, message, `${message.text}+`);
    one.versions.push(message.text);
    return `edits to "${message.text}"`;
  });

  const setTimer = step(3, async (device, chat, { epoch }) => {
    if (device !== ann) return undefined;
    // Gives 0, 1 or 2 days; 2 makes 172,800 seconds.
    const days = dice.below(3);
    await device.phone.clock.skip(1);
    await device.phone.app.disappearing.setDisappearing(chat, days * 86_400);
    timerEpoch = epoch;
    return `sets the timer to ${days} days`;
  });

  /** The authors are told. */
  const read = step(5, async ({ phone }, chat) => {
    phone.app.readMarks.markRead(chat);
    return "reads the chat";
  });

  const addOrRemove = step(12, async (device, chat, group) => {
    // Drawn before the check for Ann, so each turn uses up a number whoever takes it. Bob has two
    // devices in this list and is picked twice as often as Cy or Di.
    const other = dice.pick(devices.filter(({ account }) => account !== ann.account));
    if (device !== ann || !other) return undefined;
    const { admin } = ann.phone.app.groups;
    if (isMember(group, other.account)) {
      if (!(await admin.groupRemoveMember(chat, other.account))) return undefined;
      // With no entry here, `hasStayed` is false for each text so far, even if the account is
      // added again later.
      since.delete(other.account);
      return `removes ${other.name}`;
    }
    if (!(await admin.groupAddMembers(chat, [other.account]))) return undefined;
    for (const epochs of [since, lastAdded]) epochs.set(other.account, group.epoch);
    return `adds ${other.name}`;
  });

  const loseAnswer = step(2, async ({ phone }) => {
    phone.relay.test.withholdReply("sealed:send_group");
    return "loses the relay's next answer for a group";
  });

  const onTheWay: Step = {
    weight: 8,
    // Doesn't go through `step`, so it also strikes accounts that are outside the group.
    async take({ account, phone: { relay } }) {
      const release = held.get(account);
      if (release) {
        // Removed before the wait, so that neither a later step nor `release` calls it a second
        // time.
        held.delete(account);
        await release();
        return "gets what was held back";
      }
      const fault = dice.pick(["hold", "double", "reorder"] as const) ?? "hold";
      if (fault === "hold") held.set(account, relay.test.hold(account));
      else relay.test[fault](account, 3);
      return `meets a relay that will ${fault}`;
    },
  };

  /** Since that text was written. */
  function hasStayed(account: string, { seen }: Said): boolean {
    // Somebody added at epoch 5 has stayed for a text seen at epoch 5, but not for one at epoch 4.
    // Whoever is out counts as added at infinity, so never.
    return (since.get(account) ?? Number.POSITIVE_INFINITY) <= seen.epoch;
  }

  /** What a device may have of a text; undefined stands for nothing. */
  function allowed({ account }: Device, one: Said): (string | undefined)[] {
    const { author, isUnsent, seen, versions } = one;
    // Di, never added, counts as 0 and may have nothing. If she was added at epoch 7 and the text
    // was seen at epoch 5, 7 <= 5 fails and the looser rule below decides.
    const wasOut = !seen.members.includes(account) && (lastAdded.get(account) ?? 0) <= seen.epoch;
    if (wasOut) return [undefined];
    // Where reader or author had a break, an edit or unsend may have missed the device, so each
    // version is accepted, and so is none. This must come before the check for unsent texts.
    if (!hasStayed(account, one) || !hasStayed(author.account, one)) return [undefined, ...versions];
    if (isUnsent) return [undefined];
    return versions.slice(-1);
  }

  async function faultsAt(device: Device): Promise<string[]> {
    const { groups, requests } = device.phone.app;
    const stored = await writtenAt(device.phone, gid);
    const faults = said.flatMap((one) => {
      const found = stored.filter(({ wireId }) => wireId === one.wire).map(({ text }) => text);
      // A text found twice is wrong whatever it says. With none found, `found[0]` is undefined,
      // which is how `allowed` writes "nothing".
      const isRight = found.length <= 1 && allowed(device, one).includes(found[0]);
      return isRight ? [] : `has ${JSON.stringify(found)} of "${one.versions.at(-1)}"`;
    });
    // Compared as JSON, so members and admins must also stand in the same order.
    const [theirs, anns] = [groups, ann.phone.app.groups].map((door) => {
      const { admins, epoch, members } = door.groupOf(gid) ?? {};
      return JSON.stringify({ admins, epoch, members });
    });
    if (since.has(device.account) && theirs !== anns) faults.push(`has ${theirs} in place of ${anns}`);
    if (accounts.some((account) => requests.isRequest(account))) faults.push("has a request");
    return faults.map((fault) => `${device.name} ${fault}`);
  }

  async function differences(): Promise<string[]> {
    const stored = new Map<Device, Message[]>();
    for (const device of devices) stored.set(device, await writtenAt(device.phone, gid));
    return said.flatMap((one) => {
      // Whoever is added later may write before they hear of the timer.
      const hasHeard = (account: string) =>
        hasStayed(account, one) && (since.get(account) ?? 0) <= one.timerEpoch;
      // With the timer last set at epoch 3, somebody added at epoch 4 is left out, as 4 <= 3
      // fails. A device that lacks the text is passed over by `differentTimers`.
      const there = devices.filter(({ account }) => hasHeard(account));
      const found = there.map((device) => {
        return [device, stored.get(device)?.find(({ wireId }) => wireId === one.wire)] as const;
      });
      // An author who may not have heard of the timer makes the text no measure for the others.
      return hasHeard(one.author.account) ? differentTimers(one.versions.join(), new Map(found)) : [];
    });
  }

  return {
    steps: [write, change, setTimer, read, addOrRemove, loseAnswer, onTheWay],
    async release() {
      const { test } = ann.phone.relay;
      // What the walk still holds goes first; then each account is released and closed, whether or
      // not a step struck it.
      for (const release of held.values()) await release();
      for (const account of accounts) {
        await test.hold(account)();
        test.close(account);
      }
    },
    faults: async () => (await Promise.all([...devices.map(faultsAt), differences()])).flat(),
  };
}

import type { Conversation } from "#records/conversation.ts";
import type { Message } from "#records/message.ts";
import {
  chatAt,
  type Device,
  differentTimers,
  type Step,
  type Subject,
  storedAt,
  type World,
} from "./world.ts";

/** A text that was accepted, as it should be in the end. */
interface Said {
  readonly author: Device;
  readonly wire: string;
  text: string;
  /** Taken back, or gone by itself. */
  isGone: boolean;
  /** Taken back from the other account only. */
  isKeptBack: boolean;
  /** Devices whose users have deleted it there alone. */
  readonly deletedAt: Set<Device>;
  reaction?: string | undefined;
  /** Devices that may or may not have it, and in any state: a chat was deleted. */
  readonly excused: Set<Device>;
  /** It has no timer of its own, and all devices hear of each setting by which it could go. */
  hasSharedTimer: boolean;
}

const day = 86_400;

/** Texts, edits, reactions, unsends, deletions, timers and deleted chats between two accounts. */
export function chatting({ devices, dice }: World): Subject {
  const said: Said[] = [];
  const timers = new Map<Device, number>();
  /** With a deleted chat, a timer may go that not all have heard of. */
  let isTimerShared = true;
  let count = 0;

  const step = (
    weight: number,
    deed: (device: Device, chat: Conversation) => Promise<string | undefined>,
  ): Step => ({
    weight,
    async take(device) {
      const { contacts, storeBoot } = device.phone.app;
      if (!storeBoot.isOpen) return undefined;
      if (!chatAt(device)) await contacts.addContact("", "", device.peer);
      const chat = chatAt(device);
      // Of two changes at the same moment, the last one needn't stay.
      await device.phone.clock.skip(1);
      // What fails wasn't accepted, and must leave no trace.
      return chat && deed(device, chat).catch((error) => `is refused: ${error}`);
    },
  });

  async function pickText(device: Device, chat: Conversation, fits: (one: Said) => boolean) {
    await device.phone.app.chatHistory.loadWindow(chat);
    const there = said.flatMap((one): [Said, Message][] => {
      const message = chat.messages.find(({ wireId }) => wireId === one.wire);
      return message && !one.isGone && fits(one) ? [[one, message]] : [];
    });
    return dice.pick(there.slice(-4)) ?? [];
  }

  const write = step(10, async (author, chat) => {
    const { outgoing } = author.phone.app;
    const text = `text ${++count}`;
    const wire = outgoing.newWireId();
    // Some disappear after 20 seconds, on every device.
    const isGone = dice.below(5) === 0;
    await outgoing.sendMessage(chat, text, { wireId: wire, ...(isGone && { msgTtlSec: 20 }) });
    said.push({
      author,
      wire,
      text,
      isGone,
      isKeptBack: false,
      deletedAt: new Set(),
      excused: new Set(),
      hasSharedTimer: isTimerShared && !isGone,
    });
    return `writes "${text}"${isGone ? " for 20 s" : ""}`;
  });

  const edit = step(5, async (device, chat) => {
    const [one, message] = await pickText(device, chat, ({ author }) => author.account === device.account);
    if (!one || !message) return undefined;
    const text = `${one.text}+`;
    await device.phone.app.messages.editMessage(chat, message, text);
    one.text = text;
    return `edits to "${text}"`;
  });

  const react = step(3, async (device, chat) => {
    const [one, message] = await pickText(device, chat, ({ author }) => author.account !== device.account);
    if (!one || !message) return undefined;
    await device.phone.app.messages.react(chat, message, dice.pick(["👍", "😂", "🙏"]));
    one.reaction = message.reaction;
    return `reacts to "${one.text}" with ${message.reaction}`;
  });

  const unsend = step(2, async (device, chat) => {
    const [one, message] = await pickText(device, chat, ({ author }) => author.account === device.account);
    if (!one || !message) return undefined;
    await device.phone.app.messages.unsend(chat, message);
    one.isGone = true;
    return `unsends "${one.text}"`;
  });

  const keepBack = step(2, async (device, chat) => {
    const [one, message] = await pickText(device, chat, ({ author }) => author.account === device.account);
    if (!one || !message) return undefined;
    // One that never left isn't on their other devices either.
    const isOnlyHere = message.status === "sending";
    await device.phone.app.messages.deleteForThem(chat, message);
    one.isKeptBack = true;
    if (isOnlyHere) for (const other of devices) if (other !== device) one.excused.add(other);
    return `takes "${one.text}" back from the others${isOnlyHere ? " before it has left" : ""}`;
  });

  const deleteHere = step(2, async (device, chat) => {
    const [one, message] = await pickText(device, chat, () => true);
    if (!one || !message) return undefined;
    const { messages, secureStore } = device.phone.app;
    await messages.deleteForMe(chat, message);
    // On a full disk, a kill undoes it.
    const noted = await secureStore.pendingDeletion.read();
    if (noted.some(({ id }) => id === message.id)) one.deletedAt.add(device);
    else one.excused.add(device);
    // It may never have left.
    if (one.author === device) for (const other of devices) if (other !== device) one.excused.add(other);
    return `deletes "${one.text}" for themselves`;
  });

  const setTimer = step(3, async (device, chat) => {
    const seconds = dice.below(4) * day;
    await device.phone.app.disappearing.setDisappearing(chat, seconds);
    timers.clear();
    for (const other of devices) if (chatAt(other)) timers.set(other, seconds);
    isTimerShared = timers.size === devices.length;
    return `sets the timer to ${seconds} s`;
  });

  const deleteChat = step(1, async (device, chat) => {
    const { conversations, messageStore } = device.phone.app;
    const waiting = (await messageStore.loadOutbox()).filter(({ outlivesChat }) => !outlivesChat);
    // Also when it fails: the disk may have run full only after the history.
    timers.clear();
    isTimerShared = false;
    await conversations.deleteConversation(chat);
    for (const one of said) {
      one.hasSharedTimer = false;
      const isDropped = waiting.some(({ wire }) => wire === one.wire);
      for (const other of isDropped ? devices : [device]) one.excused.add(other);
    }
    return "deletes the chat";
  });

  async function faultsAt(device: Device): Promise<string[]> {
    const { disappearing } = device.phone.app;
    const stored = (await storedAt(device, chatAt(device))).filter(({ system }) => !system);
    const faults = stored.flatMap(({ status, text, wireId }) => {
      if (!said.some(({ wire }) => wire === wireId)) return `has "${text}", which was never accepted`;
      const isKeptBack = said.some((one) => one.isKeptBack && one.wire === wireId);
      return status === "sending" && !isKeptBack ? `is still sending "${text}"` : [];
    });
    for (const { author, deletedAt, excused, isGone, isKeptBack, reaction, text, wire } of said) {
      const isTakenBack = isGone || (isKeptBack && author.account !== device.account);
      const found = stored.filter(({ wireId }) => wireId === wire).map((one) => [one.text, one.reaction]);
      const expected = isTakenBack || deletedAt.has(device) ? [] : [[text, reaction]];
      const isRight = excused.has(device)
        ? found.length <= 1
        : JSON.stringify(found) === JSON.stringify(expected);
      if (!isRight) faults.push(`has ${JSON.stringify(found)} in place of ${JSON.stringify(expected)}`);
    }
    const timer = disappearing.disappearForId(chatAt(device)?.contact.id ?? "");
    if (timer !== (timers.get(device) ?? timer)) faults.push(`has a timer of ${timer} s`);
    return faults.map((fault) => `${device.name} ${fault}`);
  }

  async function differences(): Promise<string[]> {
    const stored = new Map<Device, Message[]>();
    for (const device of devices) stored.set(device, await storedAt(device, chatAt(device)));
    return said.flatMap(({ hasSharedTimer, text, wire }) => {
      if (!hasSharedTimer) return [];
      const found = devices.map((device) => {
        return [device, stored.get(device)?.find(({ wireId }) => wireId === wire)] as const;
      });
      return differentTimers(text, new Map(found));
    });
  }

  return {
    steps: [write, edit, react, unsend, keepBack, deleteHere, setTimer, deleteChat],
    async release() {
      for (const device of devices) {
        const chat = chatAt(device);
        if (chat) device.phone.app.requests.acceptRequest(chat);
      }
    },
    faults: async () => (await Promise.all([...devices.map(faultsAt), differences()])).flat(),
  };
}

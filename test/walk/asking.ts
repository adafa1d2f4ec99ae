/*
 * Lets the devices of a crowd ask questions and answer them at random, and afterwards checks that
 * each device with a chat has stored the same outcome. Each kind of question brings its own way to
 * ask, to answer and to read a stored text back, so the steps and the check work for all kinds
 * alike. Accepted questions go into one shared list, where the answer step notes what it saw
 * change. The check compares that list with the stored messages.
 */
import { decodePayRequest } from "#records/cards/pay-request.ts";
import { decodePoll } from "#records/cards/poll.ts";
import type { Conversation } from "#records/conversation.ts";
import type { MediaKind, Message } from "#records/message.ts";
import { seconds } from "../clock.ts";
import { type Crowd, type Device, type Step, type Subject, storedAt } from "./world.ts";

/** Something with a name of its own, which people may answer. */
interface Question {
  readonly what: string;
  readonly mediaKind: MediaKind;
  /** False when it was refused. */
  ask(device: Device, chat: Conversation, name: string): Promise<unknown>;
  /**
   * Left out where nothing can be answered; the answer step then passes over the kind.
   */
  answer?(device: Device, chat: Conversation, question: Message, option: number): Promise<unknown>;
  /** The answers by who gave them; one that counts for everybody is under "all". */
  read(text: string): { name: string; answers?: ReadonlyMap<string, number> };
}

export const payRequests: Question = {
  what: "for money",
  mediaKind: "pay",
  ask: ({ phone }, chat, name) => phone.app.cards.payments.sendPayRequest(chat, name, "a@bank", 1),
  answer: ({ phone }, chat, request) => phone.app.cards.payments.markPaid(chat, request),
  read(text) {
    const { note, paid } = decodePayRequest(text);
    // A paid request reads as "all" with 1, an unpaid one as an empty map, which still gets
    // compared.
    return { name: note, answers: new Map<string, number>(paid ? [["all", 1]] : []) };
  },
};

export const polls: Question = {
  what: "in a poll",
  mediaKind: "poll",
  ask: ({ phone }, chat, name) => phone.app.cards.polls.createGroupPoll(chat, name, ["Yes", "No"]),
  answer: ({ phone }, chat, poll, option) => phone.app.cards.polls.votePoll(chat, poll, option),
  read(text) {
    const { question, votes } = decodePoll(text);
    return { name: question, answers: votes };
  },
};

export const textsForLater: Question = {
  what: "with a text for later",
  mediaKind: "none",
  ask: ({ phone: { app } }, chat, name) =>
    app.scheduled.scheduleSend(chat, name, app.clock.now() + seconds(20)),
  // Without answers, the check covers only the number of copies and their status.
  read: (text) => ({ name: text }),
};

/** A question that was accepted, with the answers that were. */
interface Asked {
  readonly kind: Question;
  readonly author: Device;
  readonly name: string;
  readonly answers: Map<string, number>;
  /** Devices that lacked the question when it was answered, and so may have dropped the answer. */
  readonly excused: Set<Device>;
}

/** What people ask each other and answer, in the chat that `chatAt` gives. */
export function asking(
  { devices, dice }: Crowd,
  chatAt: (device: Device) => Conversation | undefined,
  kinds: readonly Question[],
): Subject {
  const asked: Asked[] = [];

  async function questionsAt(device: Device, { kind, name }: Asked): Promise<Message[]> {
    const all = await storedAt(device, chatAt(device));
    // The media kind is compared first, so that a decoder gets only texts of its own kind.
    return all.filter(
      ({ mediaKind, system, text }) =>
        mediaKind === kind.mediaKind && !system && kind.read(text).name === name,
    );
  }

  const ask = (kind: Question): Step => ({
    weight: 3,
    async take(author) {
      const chat = chatAt(author);
      if (!chat) return undefined;
      // The number grows only with accepted questions. If "question 2" is refused, the next one
      // has that name again, so a leftover of the same kind would count as a second copy.
      const name = `question ${asked.length}`;
      const one = { kind, author, name, answers: new Map<string, number>(), excused: new Set<Device>() };
      try {
        if ((await kind.ask(author, chat, name)) === false) return undefined;
      } catch (error) {
        return `is refused: ${error}`;
      }
      asked.push(one);
      return `asks ${kind.what} (${name})`;
    },
  });

  const answer: Step = {
    weight: 5,
    async take(device) {
      const chat = chatAt(device);
      if (!chat) return undefined;
      // Of two answers at the same moment, the last one needn't stay.
      await device.phone.clock.skip(1);
      await device.phone.app.chatHistory.loadWindow(chat);
      // Only the three latest questions that can be answered are candidates, and there may be none
      // yet.
      const one = dice.pick(asked.filter(({ kind }) => kind.answer).slice(-3));
      const question = chat.messages.find(
        ({ mediaKind, text }) => mediaKind === one?.kind.mediaKind && one.kind.read(text).name === one.name,
      );
      if (!one || !question) return undefined;
      // This has to come before the answer, while it still shows who lacks the question.
      for (const other of devices) if ((await questionsAt(other, one)).length === 0) one.excused.add(other);
      const before = question.text;
      try {
        await one.kind.answer?.(device, chat, question, dice.below(2));
      } catch (error) {
        return `is refused: ${error}`;
      }
      // Whoever asks for money can't say that it is paid, and may not have heard yet that it is.
      if (question.text === before) return undefined;
      const answers = one.kind.read(question.text).answers;
      // Only these two entries can change by this answer, so those of other accounts stay. One
      // that is missing afterwards is no longer expected either.
      for (const who of ["all", device.account]) {
        const given = answers?.get(who);
        if (given === undefined) one.answers.delete(who);
        else one.answers.set(who, given);
      }
      return `answers ${one.name}`;
    },
  };

  async function faultsAt(device: Device): Promise<string[]> {
    const faults: string[] = [];
    for (const one of asked) {
      const { answers, excused, kind, name } = one;
      const [found, ...more] = await questionsAt(device, one);
      // One copy is right: none gives "0 times", and one in "more" gives "2 times".
      if (!found || more.length > 0) faults.push(`has ${name} ${found ? more.length + 1 : 0} times`);
      if (found?.status === "sending") faults.push(`is still sending ${name}`);
      const known = found && kind.read(found.text).answers;
      // An excused device must still have the question once, and sent; only its answers go
      // unchecked.
      if (known && !excused.has(device) && inOrder(known) !== inOrder(answers))
        faults.push(`has ${inOrder(known)} in place of ${inOrder(answers)} for ${name}`);
    }
    return faults.map((fault) => `${device.name} ${fault}`);
  }

  return {
    steps: [...kinds.map(ask), answer],
    faults: async () => (await Promise.all(devices.filter(chatAt).map(faultsAt))).flat(),
  };
}

function inOrder(answers: ReadonlyMap<string, number>): string {
  // Sorted, because devices may have received the answers in different orders: b=0, a=1 and a=1,
  // b=0 both give [["a",1],["b",0]].
  return JSON.stringify([...answers].sort());
}

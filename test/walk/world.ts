import { isOver } from "#platform/over.ts";
import type { Conversation } from "#records/conversation.ts";
import type { Message } from "#records/message.ts";
import { minutes } from "../clock.ts";
import { friends } from "../friends.ts";
import type { Phone } from "../phone.ts";

/** Chance that gives the same numbers for the same seed, on every machine. */
export class Dice {
  #state: number;

  constructor(seed: number) {
    this.#state = Math.imul(seed, 0x9e3779b9);
  }

  /** A whole number from 0 up to, and without, `end`. */
  below(end: number): number {
    this.#state = (Math.imul(this.#state, 1664525) + 1013904223) >>> 0;
    return Math.floor((this.#state / 2 ** 32) * end);
  }

  pick<T>(from: readonly T[]): T | undefined {
    return from[this.below(from.length)];
  }
}

export interface Device {
  readonly name: string;
  readonly phone: Phone;
  readonly account: string;
  /** The other account. */
  readonly peer: string;
}

/** Who takes part in a walk. */
export interface Crowd {
  readonly devices: readonly Device[];
  readonly dice: Dice;
}

/** Two accounts that know each other: Ann with a phone and a tablet, and Bob with a phone. */
export interface World extends Crowd {
  readonly ann: Device;
  readonly tablet: Device;
  readonly bob: Device;
}

/** Gives what it did, for the report of a failure; nothing when it didn't apply to this device now. */
export interface Step {
  /** How often it is chosen, against the others. */
  readonly weight: number;
  take(device: Device): Promise<string | undefined> | string | undefined;
}

/** What one feature adds to the walk. It keeps its own record of what the devices should have in the end. */
export interface Subject {
  readonly steps: readonly Step[];
  /** Called after the last step: ends whatever keeps things waiting. */
  release?(): Promise<void>;
  /** Called once all has come to rest. Gives what is wrong. */
  faults?(): Promise<string[]>;
}

export async function newWorld(seed: number): Promise<World> {
  const { a, b } = await friends();
  const second = await a.another();
  await a.app.devices.refreshDevices();
  await a.clock.skip(minutes(1));
  const device = (name: string, phone: Phone, other: Phone): Device => ({
    name,
    phone,
    account: phone.app.relayAccountId ?? "",
    peer: other.app.relayAccountId ?? "",
  });
  const ann = device("Ann", a, b);
  const tablet = device("Ann's tablet", second, b);
  const bob = device("Bob", b, a);
  return { ann, tablet, bob, devices: [ann, tablet, bob], dice: new Dice(seed) };
}

/** What a device has on its disk of a chat, which tells nothing behind the lock. */
export async function storedAt({ phone }: Device, chat: Conversation | undefined): Promise<Message[]> {
  if (!chat) return [];
  return phone.app.messageStore.loadAllMessages(chat.contact.id).catch((error) => {
    if (isOver(error)) return [];
    throw error;
  });
}

/** A text that one device keeps longer than another would vanish on one side only. Given is what each of them has of it. */
export function differentTimers(text: string, found: ReadonlyMap<Device, Message | undefined>): string[] {
  const lasts = [...found].flatMap(([{ name, phone }, message]) => {
    if (!message) return [];
    const left = message.expiresAt > 0 ? message.expiresAt - phone.clock.now() : message.expiresAt;
    return [{ name, days: Math.round(left / 86_400_000) }];
  });
  const differ = new Set(lasts.map(({ days }) => days)).size > 1;
  return differ
    ? [`"${text}" lasts ${lasts.map(({ days, name }) => `${days} days at ${name}`).join(", ")}`]
    : [];
}

/** None behind the lock, or when it was deleted. */
export function chatAt({ phone, peer }: Device): Conversation | undefined {
  return phone.app.conversations.byAccount(peer);
}

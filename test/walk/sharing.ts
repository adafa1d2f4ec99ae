/*
 * Sends media into a chat, unsends some of it, and checks that each device ends with the right
 * items, whole and once. A sender gets its bytes from `next`, which notes the item in `shared` as
 * begun before anything is sent; the outcome then makes it accepted or unsent. `faultsAt` finds
 * the items again by their size and compares bytes, status, owner and the files on disk.
 */
import type { Conversation } from "#records/conversation.ts";
import type { Message } from "#records/message.ts";
import { digestOf, filesAt } from "../media.ts";
import { batchPicture, noise, plainFile } from "../send-media.ts";
import { type Crowd, type Device, type Step, type Subject, storedAt } from "./world.ts";

/** An item whose sending has begun. Its size tells it from all others. */
interface Shared {
  readonly author: Device;
  readonly bytes: Uint8Array;
  /** "begun": a kill or a full disk may have stopped it, so it arrives everywhere or nowhere. */
  state: "begun" | "accepted" | "unsent";
}

/**
 * Has to call `next` before its first wait, and to resolve to something truthy if its item counts
 * as accepted.
 */
type Send = (device: Device, chat: Conversation, next: (size?: number) => Uint8Array) => Promise<unknown>;

const senders: Record<string, Send> = {
  "a photo": ({ phone }, chat, next) => phone.app.media.sending.sendImage(chat, next(), "image/png", "a.png"),
  "a file": ({ phone }, chat, next) => phone.app.media.sending.sendFile(chat, next(), "text/plain", "a.txt"),
  async "a file in two parts"({ phone }, chat, next) {
    const { sending } = phone.app.media;
    // `5 << 20` is 5,242,880 bytes, to which `next` adds the number of items so far.
    return sending.sendLargeItem(chat, await plainFile(phone, next(5 << 20)), "", "all.zip", false);
  },
  "an album": async ({ phone }, chat, next) =>
    void (await phone.app.media.albums.sendMediaBatch(chat, [next(), next(), next()].map(batchPicture), "")),
};

/** Photos, albums and files in the chat that `chatAt` gives. Devices that end without that chat aren't looked at. */
export function sharing(
  { devices, dice }: Crowd,
  chatAt: (device: Device) => Conversation | undefined,
): Subject {
  const shared: Shared[] = [];

  const send = ([what, sender]: [string, Send]): Step => ({
    weight: 4,
    async take(author) {
      const chat = chatAt(author);
      if (!chat) return undefined;
      // The place that this step's first item will take. It holds even while an earlier sending
      // still runs, as `next` is called before anything is awaited.
      const from = shared.length;
      const next = (size = 1000) => {
        // The item at index 4 asks for 1004 bytes, so no two small ones share a size.
        const bytes = noise(size + shared.length);
        shared.push({ author, bytes, state: "begun" });
        return bytes;
      };
      const sending = sender(author, chat, next).then(
        (message) => {
          // An album resolves to undefined, so its three items stay "begun". So does an item whose
          // sending failed, as the error is dropped here.
          const one = shared[from];
          if (message && one?.state === "begun") one.state = "accepted";
        },
        () => {},
      );
      // Otherwise the next mishap may come while it is sealed.
      if (dice.below(2) === 0) await sending;
      return `sends ${what} (${from})`;
    },
  });

  const unsend: Step = {
    weight: 4,
    async take(device) {
      const chat = chatAt(device);
      const one = shared.findLast(({ author, state }) => author === device && state === "accepted");
      // Without an accepted item this compares with undefined and may hit a message that has no
      // media, hence the check of `one` below.
      const message = chat?.messages.find(({ mediaSize }) => mediaSize === one?.bytes.length);
      if (!chat || !one || !message) return undefined;
      return device.phone.app.messages.unsend(chat, message).then(
        () => {
          one.state = "unsent";
          return `unsends item ${shared.indexOf(one)}`;
        },
        (error) => `is refused: ${error}`,
      );
    },
  };

  async function itemsAt(device: Device): Promise<Message[]> {
    const stored = await storedAt(device, chatAt(device));
    // One whose sealing was stopped shows as not sent.
    return stored.filter(({ mediaKey }) => mediaKey);
  }

  async function faultsAt(device: Device): Promise<string[]> {
    const { app } = device.phone;
    const items = await itemsAt(device);
    const faults: string[] = [];
    for (const [index, { author, bytes, state }] of shared.entries()) {
      const isIt = ({ mediaSize }: Message) => mediaSize === bytes.length;
      // For a begun item the author's own device decides: if it is there, each device must have
      // it, otherwise none.
      const isDue = state === "begun" ? (await itemsAt(author)).some(isIt) : state === "accepted";
      const found = items.filter(isIt);
      // `isDue` becomes 1 or 0, so a missing item, a doubled one and one that should be gone are
      // all caught.
      if (found.length !== Number(isDue)) faults.push(`has item ${index} ${found.length} times`);
      for (const message of found) {
        const isWhole = digestOf(await app.media.files.mediaBytes(message)) === digestOf(bytes);
        if (!isWhole) faults.push(`lacks the bytes of item ${index}`);
        if (message.status === "sending") faults.push(`is still sending item ${index}`);
        // Goes by account, so what Ann sent from her phone is her own on her tablet as well.
        if (message.mine !== (author.account === device.account)) faults.push(`mistakes whose ${index} is`);
      }
    }
    for (const name of await filesAt(device.phone)) {
      // A kill between an own item's file and its message leaves that file, which no key opens.
      const isKnown = name.startsWith("local_") || items.some(({ mediaPath }) => mediaPath?.endsWith(name));
      if (!isKnown) faults.push(`has the stray file ${name}`);
    }
    return faults.map((fault) => `${device.name} ${fault}`);
  }

  return {
    steps: [...Object.entries(senders).map(send), unsend],
    faults: async () => (await Promise.all(devices.filter(chatAt).map(faultsAt))).flat(),
  };
}

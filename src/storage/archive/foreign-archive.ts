import { asObject, asText } from "#core/json.ts";
import { fromBase64 } from "#crypto/primitives/encoding.ts";
import type {
  ForeignArchive,
  ForeignBackups,
  ForeignChat,
  ForeignFile,
  ForeignKind,
  ForeignMessage,
} from "#platform/archives.ts";
import type { ArchiveMachine, BlockingFile } from "./archive-machine.ts";
import { headerAt, headerIn, opensWith, type SealedPlace, unsealedPieces } from "./container.ts";
import { JsonWalk } from "./json-walk.ts";

/** So much is asked for at once. */
const portion = 4 << 20;
/** One endless text would hold up the window that shows it. */
const longestText = 1 << 16;
/** Nobody writes more in ten years of work, and all of them are in memory. */
const mostMessages = 2_000_000;
/** Of an id. Chats without a title are called by theirs. */
const longestId = 500;
const longestName = 200;
const latestTime = 8_640_000_000_000_000;

type Message = { -readonly [Field in keyof ForeignMessage]: ForeignMessage[Field] };

interface Chat {
  title: string;
  /** By what all devices of their owner know them. */
  readonly messages: Map<string, Message>;
}

/** A message as one device knows it. */
interface Row {
  readonly chat: string;
  readonly key: string;
  /** The account of another member of a group. In a chat of two, nobody is named. */
  readonly sender: string | undefined;
  readonly message: Message;
}

/**
 * Reads the headers of somebody's backups, and puts what they hold together. Their devices give different people and messages
 * the same ids, so a chat is known by its account, and a message by what its sender has called it.
 */
export async function openForeign(machine: ArchiveMachine, job: ForeignBackups): Promise<ForeignArchive> {
  const key = fromBase64(job.key);
  const chats = new Map<string, Chat>();
  const opened: number[] = [];
  let backup = 0;
  for (const sizes of job.chains) {
    const taken = [...chats.values()].reduce((sum, { messages }) => sum + messages.size, 0);
    const chain = new ChainOfDevice(mostMessages - taken);
    for (const size of sizes) {
      const place = await headerOf(job, backup, size);
      if (place && (await opensWith(machine, place, key, job.signal))) {
        const walk = () => new JsonWalk(unsealedPieces(machine, place, key));
        if (await chain.take(walk, { machine, backup, at: headerAt + place.length })) opened.push(backup);
      }
      backup++;
    }
    chain.addTo(chats);
  }
  const listed = Array.from(chats, ([id, { messages, title }]): ForeignChat => {
    const last = [...messages.values()].reduce((latest, { time }) => Math.max(latest, time), 0);
    return { id, title, count: messages.size, last };
  });
  return {
    opened,
    chats: listed.filter(({ count }) => count > 0).sort((a, b) => b.last - a.last),
    async messages(chat) {
      const { messages = new Map<string, Message>() } = chats.get(chat) ?? {};
      return Array.from(messages, ([id, message]) => ({ ...message, id })).sort((a, b) => a.time - b.time);
    },
    close: async () => chats.clear(),
  };
}

/** A sealed header, in memory. Nothing for what is no whole backup with files. */
async function headerOf(
  { read, signal }: ForeignBackups,
  backup: number,
  size: number,
): Promise<SealedPlace | undefined> {
  signal?.throwIfAborted();
  const start = await read(backup, 0, headerAt);
  const found = headerIn(inMemory(start, size));
  if (!found?.hasFiles) return undefined;
  const header = new Uint8Array(headerAt + found.place.length);
  for (let from = headerAt; from < header.length; from += portion) {
    signal?.throwIfAborted();
    const to = Math.min(from + portion, header.length);
    const piece = await read(backup, from, to);
    if (piece.length !== to - from) return undefined;
    header.set(piece, from);
  }
  return { ...found.place, file: inMemory(header, size) };
}

function inMemory(bytes: Uint8Array, size: number): BlockingFile {
  return {
    size,
    read: (from, length) => bytes.subarray(from, from + length),
    write() {
      throw new Error("it is only read");
    },
    close() {},
  };
}

interface Origin {
  readonly machine: ArchiveMachine;
  readonly backup: number;
  /** Where its files begin. */
  readonly at: number;
}

/** A whole backup of one device, and the changes since: in these, its own ids mean the same. */
class ChainOfDevice {
  /** By the device's ids for them. */
  readonly #contacts = new Map<string, { account: string | undefined; title: string }>();
  readonly #rows = new Map<string, Row>();
  readonly #files = new Map<string, ForeignFile>();

  constructor(private readonly room: number) {}

  /** False for one that isn't what a backup holds. */
  async take(walk: () => JsonWalk, origin: Origin): Promise<boolean> {
    try {
      // The messages may come before the people whom they are from.
      const json = walk();
      for (const name of json.keys()) {
        if (name === "contacts" && json.isList())
          for (const _ of json.elements()) this.#takeContact(json.take());
        else if (name === "media" && json.isList()) this.#takeFiles(json, origin);
        else json.skip();
      }
      await this.#takeMessages(walk(), origin.machine);
      return true;
    } catch (error) {
      if (error instanceof SyntaxError || error instanceof TypeError) return false;
      throw error;
    }
  }

  /** What other devices had before is replaced, but a file that only they have stays. */
  addTo(chats: Map<string, Chat>): void {
    const names = new Map(Array.from(this.#contacts.values(), ({ account, title }) => [account, title]));
    for (const [local, { chat, key, message, sender }] of this.#rows) {
      const contact = this.#contacts.get(chat);
      const id = contact?.account ?? chat;
      const known = chats.get(id) ?? { title: "", messages: new Map() };
      chats.set(id, known);
      known.title = contact?.title || known.title || chat;
      if (sender) message.writer = names.get(sender) || sender.slice(0, 6);
      message.file = this.#files.get(local) ?? known.messages.get(key)?.file;
      known.messages.set(key, message);
    }
  }

  #takeContact(value: unknown): void {
    const { account, handle, id, nickname } = asObject(value) ?? {};
    if (typeof id !== "string") return;
    const title = (asText(nickname) || asText(handle) || "").slice(0, longestName);
    this.#contacts.set(id, { account: asText(account)?.slice(0, longestId) || undefined, title });
  }

  /** Reads the files of the archive. They lie one behind the other, so after one without a length nobody knows where the next begins. */
  #takeFiles(json: JsonWalk, { at, backup }: Origin): void {
    let isKnown = true;
    for (const _ of json.elements()) {
      const { c, id, len } = asObject(json.take()) ?? {};
      isKnown &&= typeof len === "number" && Number.isSafeInteger(len) && len >= 0;
      if (!isKnown) continue;
      const length = len as number;
      if (typeof c === "string" && typeof id === "string")
        this.#files.set(`${c}|${id}`, { backup, at, length });
      at += length;
    }
  }

  async #takeMessages(json: JsonWalk, machine: ArchiveMachine): Promise<void> {
    let count = 0;
    for (const name of json.keys()) {
      if (name !== "messages" || !json.isObject()) {
        json.skip();
        continue;
      }
      for (const chat of json.keys()) {
        if (!json.isList()) {
          json.skip();
          continue;
        }
        for (const _ of json.elements()) {
          const row = rowOf(chat, asObject(json.take()));
          if (row && this.#rows.size < this.room) this.#rows.set(`${chat}|${row.message.id}`, row);
          if (++count % 5000 === 0) await machine.turn();
        }
      }
    }
  }
}

/** Nothing for the notices that Velmura itself puts into a chat. */
function rowOf(chat: string, row: Readonly<Record<string, unknown>> | undefined): Row | undefined {
  if (!row || typeof row.id !== "string" || row.sys === true) return undefined;
  if (row.id.length > longestId || chat.length > longestId) return undefined;
  const { bid, ct, ffl, id, mine, mkey, mn, sid, w } = row;
  const given = Number(row.sts ?? row.t ?? 0);
  const time = Math.abs(given) <= latestTime ? Math.trunc(given) : 0;
  const wire = asText(w)?.slice(0, longestId);
  return {
    chat,
    // Without a name of its own, such as for a note, only the time tells two devices' messages apart.
    key: wire ? `${mine === true ? "me" : (asText(sid) ?? "")}|${wire}` : `${id}|${time}`,
    sender: mine === true ? undefined : asText(sid),
    message: {
      id,
      time,
      mine: mine === true,
      deleted: row.del === true,
      edited: row.ed === true,
      text: (asText(row.text) ?? "").slice(0, longestText),
      kind: kindOf(asText(ct) ?? "", bid !== undefined && bid !== null),
      mediaName: asText(mn)?.slice(0, 500),
      mediaKey: asText(mkey)?.slice(0, longestId),
      // What somebody has filed of their own is labelled "You".
      writer: ffl === "You" ? undefined : asText(ffl)?.slice(0, longestName),
      file: undefined,
    },
  };
}

function kindOf(type: string, hasFile: boolean): ForeignKind | undefined {
  if (!type && !hasFile) return undefined;
  if (type.startsWith("image/")) return "photo";
  if (type.startsWith("video/")) return "video";
  return type.startsWith("audio/") ? "voice" : "file";
}

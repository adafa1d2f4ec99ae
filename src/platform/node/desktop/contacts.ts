import { createHash } from "node:crypto";
import { minute } from "#core/durations.ts";
import { Serial } from "#core/serial.ts";
import type { CardsOutcome, OwnCard, SystemCards, SystemContacts } from "../../platform.ts";
import { EvolutionBooks } from "./evolution-books.ts";
import { type Machine, patiently, type Way } from "./machine.ts";

/** The user may first have to find the system's question. */
const patience = 2 * minute;
/** What all books and cards of ours begin with. */
const ours = "velmura-";

const evolution = patiently<SystemCards>(patience, async (machine) => {
  const books = await EvolutionBooks.find(machine);
  if (!books) return undefined;
  const read = async (uid: string) => {
    const cards = await books.within(uid, (book) => book.cards());
    return cards.filter((card) => !new RegExp(`^UID:${ours}`, "m").test(card)).map(withoutPhotos);
  };
  const wanted = (await books.list()).filter(({ isEnabled }) => isEnabled).map(({ uid }) => uid);
  const found = await Promise.allSettled(wanted.sort().map(read));
  const cards = found.flatMap((one) => (one.status === "fulfilled" ? [one.value] : []));
  if (cards.length === 0 && wanted.length > 0) return undefined;
  return { text: cards.flat().join("\r\n"), isPart: cards.length < wanted.length };
});

const mac = patiently<SystemCards>(patience, async (machine, signal) => {
  const script = `Application("Contacts").people.vcard().join("\\n")`;
  const text = await machine.run(["osascript", "-l", "JavaScript", "-e", script], signal);
  return { text: withoutPhotos(text), isPart: false };
});

const hasEvolution: Way<true> = async (machine) => (await EvolutionBooks.find(machine)) && true;
const hasMac: Way<true> = async (machine) => (await machine.installed([["osascript"]])) && true;

/** The system has one address book for all windows, and one that has gone may have left a change under way. */
const turns = new Serial();

/** The address book of GNOME or macOS. Other systems have none that a program could ask. */
export class NodeContacts implements SystemContacts {
  /** The id by which our book is known, whatever it is called: the user may have another of that name, or another Velmura. */
  readonly #book: string;

  constructor(
    private readonly machine: Machine,
    folder: string,
  ) {
    this.#book = ours + createHash("sha256").update(folder).digest("hex").slice(0, 16);
  }

  async canRead(): Promise<boolean> {
    return (await this.machine.ask(hasEvolution, hasMac)) ?? false;
  }

  readAll(): Promise<SystemCards | undefined> {
    return this.machine.ask(evolution, mac);
  }

  /** Whether the system can have a book of Velmura's own. On macOS, new cards would travel to the user's online account. */
  async canKeepCards(): Promise<boolean> {
    return (await this.machine.ask(hasEvolution)) ?? false;
  }

  /** In turn, and each to its end, also unawaited: what comes late would otherwise undo what came after it. */
  async keepCards(cards: readonly OwnCard[], wasMade: boolean): Promise<CardsOutcome> {
    const kept = patiently(patience, () => turns.run(() => this.#keep(cards, wasMade)));
    return (await this.machine.ask(kept)) ?? "failed";
  }

  async #keep(cards: readonly OwnCard[], wasMade: boolean): Promise<CardsOutcome> {
    const books = await EvolutionBooks.find(this.machine);
    if (!books) return "failed";
    const find = async () => (await books.list()).find(({ uid }) => uid === this.#book);
    const book = await find();
    if (!book && wasMade) return "removed";
    if (!book && cards.length === 0) return "empty";
    if (!book) await books.create(this.#book, "Velmura");
    const isEmpty = await books.within(this.#book, async (open) => {
      const there = await open.ids();
      const wanted = new Set(cards.map(({ id }) => ours + id));
      const old = there.filter((id) => id.startsWith(ours) && !wanted.has(id));
      const fresh = cards.filter(({ id }) => !there.includes(ours + id));
      if (old.length > 0) await open.remove(old);
      const written = fresh.map(({ id, vCard }) =>
        vCard.replace("VERSION:3.0\r\n", `$&UID:${ours}${id}\r\n`),
      );
      if (fresh.length > 0) await open.add(written);
      return wanted.size === 0 && there.length === old.length;
    });
    if (!isEmpty) return "kept";
    const empty = await find();
    if (empty) await books.delete(empty);
    return "empty";
  }
}

/** Takes pictures out of an address book: they are most of it, and nobody needs them here. A longer line goes on in the next, after a blank. */
function withoutPhotos(cards: string): string {
  return cards.replace(/^(?:[\w-]+\.)?(?:PHOTO|LOGO)\b.*(?:\r?\n[ \t].*)*\r?\n/gim, "");
}

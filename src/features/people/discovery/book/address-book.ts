import type { CountryCode } from "libphonenumber-js";
import { minute } from "#core/durations.ts";
import { Family } from "#core/family.ts";
import { asObjects, asText, asTexts } from "#core/json.ts";
import { Pace } from "#core/pace.ts";
import { sameData } from "#core/same-data.ts";
import { Serial } from "#core/serial.ts";
import { utf8 } from "#crypto/primitives/encoding.ts";
import type { ChosenFile, SystemCards } from "#platform/platform.ts";
import { type BookEntry, readVCards } from "./vcard.ts";

const unnamed = "Someone you know";
export const outdatedBook =
  "Velmura can no longer read your contacts, so nobody whom you add there is found. Your system’s settings may have to allow it.";
/** With a photo on each card, an address book can be this large. */
const largestFile = 100_000_000;

/** By normalised numbers, in the order of the cards: the name on the first card that has it. */
export type Book = ReadonlyMap<string, string>;

/** Several hellos come at once, and a large address book needn't be read for each. */
const freshFor = 10_000;
/** Whoever looks for people waits for a book that hangs, and shouldn't each time. */
const restsFor = minute;

/**
 * The system's own address book where it has one and the user agrees, and else a vCard file that they choose. Its names and numbers
 * are kept, encrypted, since a hello is judged by them with nobody there.
 */
export class AddressBook extends Family {
  #read: { region: string; book: Promise<Book | undefined> } | undefined;
  #isSystems = false;
  #isOutdated = false;
  #askAgainAt = Number.NEGATIVE_INFINITY;
  readonly #asking = new Serial();

  override async load(): Promise<void> {
    this.#isSystems = await this.app.secureStore.abSystem.read();
  }

  override storeClosed(): void {
    this.#read = undefined;
  }

  /** Whether this is the system's address book, so that whoever is added there is found as well. */
  get isSystems(): boolean {
    return this.#isSystems;
  }

  /** The system gives its address book no more, so whoever is added there isn't found. */
  get isOutdated(): boolean {
    return this.#isSystems && this.#isOutdated;
  }

  /** Goes by the system's address book from now on. Gives what is wrong with that. */
  async takeSystems(): Promise<string | undefined> {
    const { log, program, secureStore } = this.app;
    const cards = await program.platform.contacts.readAll();
    if (cards === undefined)
      return "Velmura was not allowed to use your contacts. Allow it in system settings and try again.";
    await this.#keep(await this.#entriesOf(cards));
    await secureStore.abSystem.save(true);
    this.#isSystems = true;
    this.#isOutdated = false;
    this.#askAgainAt = this.app.clock.steady() + freshFor;
    log("discovery", "book_systems");
    return undefined;
  }

  /** Lets the user choose a file, in answer to a tap. Gives what is wrong with it, or whether one was taken. */
  async choose(): Promise<boolean | string> {
    const [file] = await this.app.program.platform.desk.chooseFiles({ kinds: [".vcf", "text/vcard"] });
    return file ? ((await this.take(file)) ?? true) : false;
  }

  /** Gives what is wrong with it; then the earlier book stays. */
  async take(file: Pick<ChosenFile, "read" | "size">): Promise<string | undefined> {
    const { log, secureStore } = this.app;
    const bytes = file.size > largestFile ? undefined : await file.read().catch(() => undefined);
    if (!bytes) return "That file could not be read.";
    const entries = readVCards(bytes);
    if (!entries)
      return "That is not an address book. Export your contacts as a vCard (.vcf) file, and choose that.";
    await secureStore.abSystem.save(false);
    this.#isSystems = false;
    await this.#keep(entries);
    log("discovery", "book_taken", { cards: entries.length });
    return undefined;
  }

  /** Nothing while the user has given none. The same object, until the file or the country changes or the lock closes. */
  async read(): Promise<Book | undefined> {
    if (this.#isSystems) await this.#asking.run(() => this.#askAgain());
    const region = await this.app.discovery.findable.discoveryRegion();
    if (this.#read?.region !== region) this.#read = { region, book: this.#normalised(region) };
    return this.#read.book.catch((error) => {
      this.#read = undefined;
      throw error;
    });
  }

  /** Whoever was added to the system's address book since. Where it doesn't answer, what is known of it holds. */
  async #askAgain(): Promise<void> {
    const { clock, program, rows, storeBoot } = this.app;
    if (clock.steady() < this.#askAgainAt) return;
    const cards = await program.platform.contacts.readAll();
    this.#askAgainAt = clock.steady() + (cards && !cards.isPart ? freshFor : restsFor);
    const isOutdated = cards === undefined;
    if (isOutdated !== this.#isOutdated) {
      this.#isOutdated = isOutdated;
      this.app.changed();
    }
    if (cards === undefined || !storeBoot.isOpen || !this.#isSystems) return;
    const entries = await this.#entriesOf(cards);
    if (!sameData(entries, await rows.discovery.read("book"))) await this.#keep(entries);
  }

  /** The entries of the system's address book. From a part that can't be reached, nobody was removed. */
  async #entriesOf({ text, isPart }: SystemCards): Promise<BookEntry[]> {
    const entries = readVCards(utf8(text)) ?? [];
    if (!isPart || !this.#isSystems) return entries;
    const known = asObjects(await this.app.rows.discovery.read("book"));
    const there = new Set(entries.map((one) => JSON.stringify(one)));
    for (const one of known) {
      const entry = { name: asText(one.name) ?? "", numbers: asTexts(one.numbers) };
      if (!there.has(JSON.stringify(entry))) entries.push(entry);
    }
    return entries;
  }

  async #keep(entries: BookEntry[]): Promise<void> {
    const { rows } = this.app;
    rows.discovery.set("book", entries);
    this.#read = undefined;
    await rows.saved();
  }

  async #normalised(region: CountryCode): Promise<Book | undefined> {
    const { normalize } = await import("../phone-numbers.ts");
    const stored = await this.app.rows.discovery.read("book");
    if (stored === undefined) return undefined;
    const book = new Map<string, string>();
    const pace = new Pace(this.app.clock);
    for (const { name, numbers } of asObjects(stored))
      for (const written of asTexts(numbers)) {
        await pace.turn();
        const number = normalize(written, region);
        if (number && !book.has(number)) book.set(number, asText(name) || unnamed);
      }
    return book;
  }
}

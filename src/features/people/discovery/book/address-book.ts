import type { CountryCode } from "libphonenumber-js";
import { Family } from "#core/family.ts";
import { asObjects, asText, asTexts } from "#core/json.ts";
import { Pace } from "#core/pace.ts";
import type { ChosenFile } from "#platform/platform.ts";
import { readVCards } from "./vcard.ts";

const unnamed = "Someone you know";
/** With a photo on each card, an address book can be this large. */
const largestFile = 100_000_000;

/** By normalised numbers, in the order of the cards: the name on the first card that has it. */
export type Book = ReadonlyMap<string, string>;

/**
 * A computer has no address book that a program could ask, so the user gives one as a vCard file. Its names and numbers are
 * kept, encrypted, since a hello is judged by them with nobody there.
 */
export class AddressBook extends Family {
  #read: { region: string; book: Promise<Book | undefined> } | undefined;

  override storeClosed(): void {
    this.#read = undefined;
  }

  /** Lets the user choose a file, in answer to a tap. Gives what is wrong with it, or whether one was taken. */
  async choose(): Promise<boolean | string> {
    const [file] = await this.app.program.platform.desk.chooseFiles({ kinds: [".vcf", "text/vcard"] });
    return file ? ((await this.take(file)) ?? true) : false;
  }

  /** Gives what is wrong with it; then the earlier book stays. */
  async take(file: Pick<ChosenFile, "read" | "size">): Promise<string | undefined> {
    const { log, rows } = this.app;
    const bytes = file.size > largestFile ? undefined : await file.read().catch(() => undefined);
    if (!bytes) return "That file could not be read.";
    const entries = readVCards(new TextDecoder().decode(bytes));
    if (!entries)
      return "That is not an address book. Export your contacts as a vCard (.vcf) file, and choose that.";
    rows.discovery.set("book", entries);
    this.#read = undefined;
    await rows.saved();
    log("discovery", "book_taken", { cards: entries.length });
    return undefined;
  }

  /** Nothing while the user has given none. The same object, until the file or the country changes or the lock closes. */
  async read(): Promise<Book | undefined> {
    const region = await this.app.discovery.findable.discoveryRegion();
    if (this.#read?.region !== region) this.#read = { region, book: this.#normalised(region) };
    return this.#read.book.catch((error) => {
      this.#read = undefined;
      throw error;
    });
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

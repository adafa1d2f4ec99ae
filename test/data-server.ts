/*
 * Plays GNOME's address book service from one map in memory. A test puts cards in with `add`, and
 * `services` turns the same map into a table of interfaces and methods for the session's bus. The
 * handlers read and change that map directly, so a test sees in `books` and `own` at once what a
 * program on the bus has done.
 */
import type { Services } from "./desktop.ts";

const family = "org.gnome.evolution.dataserver";

/** The address books of GNOME, as its data server has them: what a test puts in, and what Velmura does to them. */
export class DataServer {
  /** The cards of each book by their ids, in which those of the test's people begin with "user-". */
  readonly books = new Map([["system-address-book", new Map<string, string>()]]);

  add(name: string, number: string, book = "system-address-book"): void {
    // The id is both the key in the book and the card's UID. A second person of the same name
    // therefore replaces the first, and a book that doesn't exist takes nothing.
    const id = `user-${name}`;
    const card = `BEGIN:VCARD\r\nVERSION:3.0\r\nFN:${name}\r\nTEL:${number}\r\nUID:${id}\r\nEND:VCARD`;
    this.books.get(book)?.set(id, card);
  }

  /** The ids of Velmura's own books. */
  get own(): string[] {
    return [...this.books.keys()].filter((id) => id.startsWith("velmura-"));
  }

  /** For the session's bus. */
  get services(): Services {
    // For an unknown book this gives a new empty map: reading finds nothing, and what is written
    // there is lost.
    const at = (path: string) => this.books.get(path.replace("/book/", "")) ?? new Map<string, string>();
    const names = ["AddressBook9", "AddressBook10", "Sources5"].map((name) => `${family}.${name}`);
    return {
      "org.freedesktop.DBus": { ListActivatableNames: () => ["as", names] },
      "org.freedesktop.DBus.ObjectManager": {
        GetManagedObjects: () => [
          "a{oa{sa{sv}}}",
          [...this.books.keys()].map((id) => {
            const facts = {
              UID: id,
              Data: "[Data Source]\nEnabled=true\n\n[Address Book]\nBackendName=local\n",
            };
            const values = Object.entries(facts).map(([name, value]) => [name, ["s", value]]);
            // Paths on the bus can't have hyphens, so "system-address-book" becomes
            // "/source/system_address_book". `Remove` turns underscores back, which works only for
            // ids that have none of their own.
            return [`/source/${id.replaceAll("-", "_")}`, [[`${family}.Source`, values]]];
          }),
        ],
      },
      [`${family}.SourceManager`]: {
        CreateSources: ([given]) => {
          // Only the id of each source counts. One that exists already starts again as an empty
          // book.
          for (const [id] of given as [string, string][]) this.books.set(id, new Map());
          return undefined;
        },
      },
      [`${family}.Source.Removable`]: {
        Remove: (_, path) => {
          this.books.delete(path.replace("/source/", "").replaceAll("_", "-"));
          return undefined;
        },
      },
      [`${family}.AddressBookFactory`]: {
        OpenAddressBook: ([id]) => ["ss", `/book/${id}`, `${family}.AddressBook10`],
      },
      [`${family}.AddressBook`]: {
        Open: () => ["as", []],
        Close: () => undefined,
        GetContactList: (_, path) => ["as", [...at(path).values()]],
        GetContactListUids: (_, path) => ["as", [...at(path).keys()]],
        CreateContacts: ([cards], path) => {
          // The UID line must end in CRLF, and its "\r" stays out of the key. Cards without such a
          // line share one key, so the last one stays.
          for (const card of cards as string[]) at(path).set(/^UID:(.*)\r$/m.exec(card)?.[1] ?? "", card);
          return ["as", []];
        },
        RemoveContacts: ([ids], path) => {
          for (const id of ids as string[]) at(path).delete(id);
          return undefined;
        },
      },
    };
  }
}

import { PlatformError } from "../../platform.ts";
import type { BusObject } from "./bus.ts";
import type { Machine } from "./machine.ts";

/** The data server takes over a second to start, and longer on a busy computer. */
const patience = 10_000;
const family = "org.gnome.evolution.dataserver";
const manager = `/${family.replaceAll(".", "/")}/SourceManager`;
const factory = `/${family.replaceAll(".", "/")}/AddressBookFactory`;

interface Source {
  readonly path: string;
  readonly uid: string;
  /** The user wants to see it. */
  readonly isEnabled: boolean;
}

interface OpenBook {
  /** Its cards as vCards. */
  cards(): Promise<string[]>;
  ids(): Promise<string[]>;
  add(cards: readonly string[]): Promise<unknown>;
  remove(ids: readonly string[]): Promise<unknown>;
}

/** The address books that GNOME's programs share. */
export class EvolutionBooks {
  private constructor(
    private readonly machine: Machine,
    /** The ends of these names change with the version. */
    private readonly sourcesName: string,
    private readonly booksName: string,
  ) {}

  /** Nothing where there is no data server, or nobody would look at what is in it. Doesn't start it. */
  static async find(machine: Machine): Promise<EvolutionBooks | undefined> {
    if (/\bkde\b/i.test(machine.env.XDG_CURRENT_DESKTOP ?? "")) return undefined;
    const daemon = machine.bus("session", "org.freedesktop.DBus", "/org/freedesktop/DBus");
    const [names] = (await daemon.call("ListActivatableNames")) as [string[]];
    const newest = (kind: string) =>
      names
        .filter((name) => name.startsWith(`${family}.${kind}`) && /\d$/.test(name))
        .sort((a, b) => a.localeCompare(b, "en", { numeric: true }))
        .at(-1);
    const sources = newest("Sources");
    const books = newest("AddressBook");
    return sources && books ? new EvolutionBooks(machine, sources, books) : undefined;
  }

  async list(): Promise<Source[]> {
    const [found] = (await this.#sources(manager).call(
      "org.freedesktop.DBus.ObjectManager.GetManagedObjects",
    )) as [Map<string, Map<string, Map<string, string>>>];
    const all = [...found].flatMap(([path, interfaces]) => {
      const facts = interfaces.get(`${family}.Source`);
      const uid = facts?.get("UID") ?? "";
      const data = facts?.get("Data") ?? "";
      if (!/^\[Address Book\]/m.test(data)) return [];
      return [{ path, uid, isEnabled: !/^Enabled=false/m.test(data) }];
    });
    // The system brings at least one of its own, so it isn't ready yet.
    if (all.length === 0) throw new PlatformError("not-available", "no address book is there");
    return all;
  }

  /** Makes a book that stays on this computer. */
  create(uid: string, name: string): Promise<unknown> {
    const data = `[Data Source]\nDisplayName=${name}\nEnabled=true\nParent=local-stub\n\n[Address Book]\nBackendName=local\n`;
    return this.#sources(manager).call(`${family}.SourceManager.CreateSources`, "a{ss}", [[uid, data]]);
  }

  delete({ path }: Source): Promise<unknown> {
    return this.#sources(path).call(`${family}.Source.Removable.Remove`);
  }

  async within<T>(uid: string, use: (book: OpenBook) => Promise<T>): Promise<T> {
    const books = this.machine.bus("session", this.booksName, factory, patience);
    const [path, name] = await books.call(`${family}.AddressBookFactory.OpenAddressBook`, "s", uid);
    const book = this.machine.bus("session", String(name), String(path), patience);
    const call = (member: string, ...how: [signature?: string, ...values: unknown[]]) =>
      book.call(`${family}.AddressBook.${member}`, ...how);
    await call("Open");
    try {
      return await use({
        cards: async () => (await call("GetContactList", "s", ""))[0] as string[],
        ids: async () => (await call("GetContactListUids", "s", ""))[0] as string[],
        add: (cards) => call("CreateContacts", "asu", cards, 0),
        remove: (ids) => call("RemoveContacts", "asu", ids, 0),
      });
    } finally {
      call("Close").catch(() => {});
    }
  }

  #sources(path: string): BusObject {
    return this.machine.bus("session", this.sourcesName, path, patience);
  }
}

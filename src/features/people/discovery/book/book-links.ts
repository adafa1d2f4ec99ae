import * as v from "valibot";
import { day, hour, minute } from "#core/durations.ts";
import { Family } from "#core/family.ts";
import { Rounds, Serial } from "#core/serial.ts";
import { b64u, utf8 } from "#crypto/primitives/encoding.ts";
import { randomBytes, sameBytes, shaHex } from "#crypto/primitives/primitives.ts";
import { DiscoveryError } from "#net/api/relay-errors.ts";
import type { Timer } from "#platform/clock.ts";
import { errorKind, shortId } from "#platform/log-text.ts";
import type { CardsOutcome } from "#platform/platform.ts";
import { notConnected } from "../findable-numbers.ts";
import type { Book } from "./address-book.ts";
import { type LinkedCard, writeVCard } from "./vcard.ts";

/** Stands in "ab_owner", in the place of an account, while the book is being made. */
const beingMade = "making";
/** How long a system that doesn't answer is left alone. Something changes all the time, and it needn't be asked each time. */
const retryAfter = minute;
/** A call begins so long after the click at most, as an answer to a ring does. */
const patience = minute;
/** A daily run leaves half of the relay's usual budget to the user. */
const rematchCap = 1000;
const actions = { message: "Message", voice: "Voice call", video: "Video call" };

const stored = v.object({
  /** By number: the account behind it, and its name in the address book. */
  l: v.record(v.string(), v.tuple([v.string(), v.string()])),
  /** When they were last matched. */
  r: v.number(),
  /** Any web page can open a link, and must not be able to start a call with one. Ours carry this. */
  mark: v.string(),
});
type Links = v.InferOutput<typeof stored>;

/**
 * Links the numbers of the address book to the user's contacts, and keeps a card with "Message", "Voice call" and "Video call" for
 * each: in a book of Velmura's own where the system can have one, and else in a vCard file, which the user can import into a
 * contacts program. The system has one such book for all accounts, and it holds the cards of the open one.
 */
export class BookLinks extends Family {
  #on = false;
  #offerDue = false;
  /** There while it is on and the chats are open. */
  #links: Links | undefined;
  #note: string | undefined;
  #linked = 0;
  #hasBook = false;
  #lastOutcome: CardsOutcome | undefined;
  /** What the book or the file holds, as far as this run has written it. */
  #written: string | undefined;
  #timers: Timer[] = [];
  #stopListening: (() => void) | undefined;
  #publishSoon: Timer | undefined;
  readonly #publishing = new Rounds(() => this.#publish());
  /** Turning it on and off, and taking cards out. The system may be slow, and what comes late would undo what came after it. */
  readonly #turns = new Serial();

  override async load(): Promise<void> {
    const { abOffered, abOn } = this.app.secureStore;
    const decided = await abOn.read();
    this.#on = decided === true;
    this.#offerDue = decided === undefined && !(await abOffered.read());
    // Not awaited, since the system may take its time.
    this.app.aside("abook_fail", this.#lookAtSystem());
  }

  /** Looks into the system's address book, and takes out what another account has left, or this one when that was cut short. */
  async #lookAtSystem(): Promise<void> {
    if (!(await this.findPlace())) return;
    await this.#turns.run(async () => {
      if (this.#on) return;
      if (await this.#clearBook()) this.app.log("abook", "cleared_foreign");
      else this.app.clock.after(retryAfter, () => this.app.aside("abook_fail", this.#lookAtSystem()));
    });
  }

  /** Gives whose cards are in the system's address book. They may be left in one that can't be reached any more, as on another desktop. */
  async findPlace(): Promise<string | undefined> {
    const { globalStore, platform } = this.app.program;
    const owner = await globalStore.read("ab_owner");
    const hasBook = await platform.contacts.canKeepCards();
    const isNew = hasBook !== this.#hasBook;
    this.#hasBook = hasBook;
    if (isNew) this.app.changed();
    return owner;
  }

  override async storeOpened(): Promise<void> {
    if (this.#on) return this.#follow();
    const finish = async () => {
      if (!this.#on && this.app.rows.discovery.has("links")) await this.#forget();
    };
    // Turning it off may have been cut short.
    this.app.aside("abook_fail", this.#turns.run(finish));
  }

  /** Matches again what was left, since the line may have broken meanwhile. */
  override joined(): void {
    if (this.#note !== undefined) this.app.aside("abook_fail", this.#rematchIfDue());
  }

  override storeClosed(): void {
    for (const timer of [...this.#timers, this.#publishSoon]) timer?.stop();
    this.#stopListening?.();
    this.#links = undefined;
    this.#written = undefined;
    this.#publishSoon = undefined;
    this.#stopListening = undefined;
  }

  get isOn(): boolean {
    return this.#on;
  }

  /** The cards are in the system's address book, and not in a file. */
  get hasBook(): boolean {
    return this.#hasBook;
  }

  /** How many contacts have a card. */
  get addressBookLinked(): number {
    return this.#linked;
  }

  /** Why not everybody is linked. */
  get note(): string | undefined {
    return this.#note ?? (this.#hasBook && this.#lastOutcome === "failed" ? noteOf(undefined) : undefined);
  }

  get file(): string {
    return `${this.app.storage.dirFor("contacts")}/Velmura.vcf`;
  }

  /** Where there is only a file to import, the offer says nothing to somebody who is new. The settings have it all the same. */
  get abOfferDue(): boolean {
    return this.#offerDue && this.#hasBook && this.app.connection.channelJoined;
  }

  /** Whether to show the offer now. It is made once. */
  async takeAddressBookOffer(): Promise<boolean> {
    if (!this.abOfferDue) return false;
    this.#offerDue = false;
    await this.app.secureStore.abOffered.save(true);
    this.app.log("abook", "offered");
    return true;
  }

  /** Notes that the offer was declined, unless the book was turned on while the sheet was closed. */
  settleAddressBookOffer(): Promise<void> {
    return this.#turns.run(async () => {
      if (this.#on) return;
      await this.app.secureStore.abOn.save(false);
      this.app.log("abook", "offer_declined");
    });
  }

  /** Turning it on answers a tap, since it asks for an address book where there is none. Gives what went wrong. */
  async setAddressBookOn(on: boolean, why?: string): Promise<string | undefined> {
    const problem = await this.#turns.run(() => this.#turn(on, why));
    if (!on || problem) return problem;
    // This may take minutes, and turning the book off doesn't wait for it.
    await this.#rematch();
    this.app.changed();
    return undefined;
  }

  async #turn(on: boolean, why?: string): Promise<string | undefined> {
    const { connection, log, secureStore } = this.app;
    if (on && !connection.channelJoined) return notConnected;
    const problem = on ? await this.#findBook() : undefined;
    if (problem) return problem;
    await secureStore.abOn.save(on);
    this.#on = on;
    this.#offerDue = false;
    this.#note = undefined;
    this.#linked = 0;
    log("abook", on ? "on" : "off", { why });
    if (on) await this.#follow();
    const isDone = on || (await this.#forget());
    this.app.changed();
    return isDone ? undefined : "Your contacts don’t answer. Velmura’s cards leave them when it next starts.";
  }

  /** Finds an address book to link. The user has agreed to have their contacts read. */
  async #findBook(): Promise<string | undefined> {
    const { discovery, program } = this.app;
    if ((await discovery.book.read()) !== undefined) return undefined;
    if (await program.platform.contacts.canRead()) return discovery.book.takeSystems();
    const chosen = await discovery.book.choose();
    if (chosen === true) return undefined;
    return chosen || "Velmura has no address book to link. Choose a vCard (.vcf) file and try again.";
  }

  /** Takes over what a lookup has found. A number that it couldn't look for keeps its link. */
  async noteLookup(
    book: Book,
    checked: ReadonlySet<string>,
    linked: ReadonlyMap<string, string>,
  ): Promise<void> {
    if (!this.#links) return;
    const kept = Object.entries(this.#links.l).filter(([number]) => book.has(number) && !checked.has(number));
    const found = Array.from(linked, ([number, account]) => [number, [account, book.get(number) ?? ""]]);
    this.#keep({ ...this.#links, l: Object.fromEntries([...kept, ...found]), r: this.app.clock.now() });
    await this.#publishing.run();
  }

  /** A link of the file was opened. Behind the lock it waits, but nobody is called a minute after the click. */
  async onOpen(query: URLSearchParams, at: number): Promise<void> {
    const { calls, clock, connection, conversations, log, navigation, storeBoot } = this.app;
    const action = query.get("a") ?? "";
    if (!Object.hasOwn(actions, action)) return;
    log("abook", "open_req", { a: action });
    await this.app.until(() => storeBoot.isOpen && (!this.#on || this.#links !== undefined));
    const isOurs = this.#links !== undefined && sameBytes(utf8(query.get("m") ?? ""), utf8(this.#links.mark));
    const account = isOurs ? this.#rows.find(({ number }) => number === query.get("n"))?.account : undefined;
    const chat = account && conversations.byAccount(account);
    if (!chat) {
      log("abook", "open_unknown", { a: action });
      return navigation.openChats();
    }
    const to = shortId(account);
    navigation.openChatAt(chat.contact.id);
    log("abook", "open_chat", { to });
    if (action === "message") return;
    await clock.within(30_000, () => this.app.until(() => connection.channelJoined)).catch(() => {});
    if (!connection.channelJoined || clock.now() - at > patience) return log("abook", "call_not_ready");
    if (calls.engine.phase !== "idle" || calls.live) return log("abook", "call_busy");
    log("abook", "call", { v: action === "video", to });
    await calls.engine.startCall(account, action === "video");
  }

  /** Reads the links, and from then on keeps the file and the matching current. */
  async #follow(): Promise<void> {
    const { clock, rows, storeBoot } = this.app;
    const links = await rows.discovery.read("links");
    if (!storeBoot.isOpen) return;
    this.storeClosed();
    this.#keep(v.is(stored, links) ? links : { l: {}, r: 0, mark: b64u(randomBytes(16)) });
    const rematchIfDue = () => this.#rematchIfDue();
    this.#timers = [clock.after(25_000, rematchIfDue), clock.every(hour, rematchIfDue)];
    this.#stopListening = this.app.listen(() => {
      this.#publishSoon ??= this.#publishAfter(2000);
    });
    this.app.changed();
  }

  async #rematchIfDue(): Promise<void> {
    const { clock, discovery } = this.app;
    // A system that was slow to start may give it by now, and the screen goes on saying that it doesn't.
    if (discovery.book.isOutdated) await discovery.book.read();
    if (this.#links && clock.now() - this.#links.r >= day) await this.#rematch(rematchCap);
  }

  /** Gives whether Velmura's cards are gone from the system's address book. Until then they are remembered as left there. */
  async #clearBook(): Promise<boolean> {
    const { globalStore, platform } = this.app.program;
    // The next account's cards may be there by now. It takes out what this one has left.
    if (this.app.ended.aborted) return false;
    if (!(await globalStore.read("ab_owner"))) return true;
    if ((await platform.contacts.keepCards([], true)) === "failed") return false;
    await globalStore.write("ab_owner", undefined);
    return true;
  }

  /** Takes all cards away. The row goes last: while it is there, so may the file be. Gives whether no card is left. */
  async #forget(): Promise<boolean> {
    const { program, rows } = this.app;
    this.storeClosed();
    // A write that is under way would bring the file back.
    await this.#publishing.run();
    await program.platform.files.remove(this.file);
    const isCleared = await this.#clearBook();
    rows.discovery.delete("links");
    await rows.saved();
    this.#linked = 0;
    return isCleared;
  }

  async #rematch(most?: number): Promise<void> {
    try {
      const { isSpent } = await this.app.discovery.lookup.findPeopleIKnow(most ? { most } : {});
      this.#note = isSpent
        ? "Today’s lookup allowance ran out — the rest of your contacts are linked tomorrow."
        : undefined;
    } catch (error) {
      this.app.log("abook", "rematch_fail", { why: errorKind(error) });
      this.#note = noteOf(error instanceof DiscoveryError ? error.message : undefined);
    }
  }

  #keep(links: Links): void {
    this.#links = links;
    this.app.rows.discovery.set("links", links);
  }

  /** Only contacts get a card: no stranger whose request waits. */
  get #rows() {
    const rows = Object.entries(this.#links?.l ?? {}).map(([number, [account, name]]) => ({
      number,
      account,
      name,
    }));
    return rows
      .filter(({ account }) => this.app.gate.admits(account))
      .sort((a, b) => (a.number < b.number ? -1 : 1));
  }

  #publishAfter(wait: number): Timer {
    return this.app.clock.after(wait, () => {
      this.#publishSoon = undefined;
      return this.#publishing.run();
    });
  }

  async #publish(): Promise<void> {
    const { blocks, contacts, log } = this.app;
    const { displayOf } = await import("../phone-numbers.ts");
    if (!this.#links) return;
    const { l, mark } = this.#links;
    const staying = Object.entries(l).filter(
      ([, [account]]) => contacts.hasContact(account) && !blocks.isBlocked(account),
    );
    if (staying.length < Object.keys(l).length) {
      this.#keep({ ...this.#links, l: Object.fromEntries(staying) });
      log("abook", "pruned");
    }
    const rows = this.#rows;
    const signature = JSON.stringify(rows);
    if (signature === this.#written) return;
    const cards = rows.map(
      ({ name, number }): LinkedCard => ({
        name,
        number: displayOf(number),
        links: Object.entries(actions).map(([a, label]): [string, string] => [
          label,
          `velmura://open?${new URLSearchParams({ a, n: number, m: mark })}`,
        ]),
      }),
    );
    const outcome = await this.#write(cards);
    // A try that fails is repeated every minute, and isn't logged anew each time.
    if (outcome !== "failed" || this.#lastOutcome !== outcome)
      log("abook", "rows", { n: rows.length, s: outcome });
    this.#lastOutcome = outcome;
    if (outcome === "failed") {
      this.#publishSoon?.stop();
      if (this.#links) this.#publishSoon = this.#publishAfter(retryAfter);
      if (this.#hasBook) return;
    }
    // Not awaited, since turning it off waits for this.
    if (outcome === "removed") this.app.aside("abook_fail", this.setAddressBookOn(false, "account_removed"));
    if (outcome !== "failed") this.#written = signature;
    this.#linked = new Set(rows.map(({ account }) => account)).size;
    this.app.changed();
  }

  async #write(cards: readonly LinkedCard[]): Promise<CardsOutcome> {
    const { program, slot, storage } = this.app;
    const { contacts, files } = program.platform;
    const owner = await this.findPlace();
    if (!this.#hasBook) {
      await files.makeFolder(storage.dirFor("contacts"));
      await files.write(this.file, utf8(cards.map((card) => writeVCard(card)).join("")));
    }
    if (!this.#hasBook && !owner) return "kept";
    const own = cards.map((card) => {
      const vCard = writeVCard(card, { forGnome: true });
      return { id: shaHex(vCard).slice(0, 32), vCard };
    });
    // Noted first, so that a book which is being made when this program ends isn't forgotten.
    if (!owner) await program.globalStore.write("ab_owner", beingMade);
    const outcome = await contacts.keepCards(own, owner !== undefined && owner !== beingMade);
    // The user hasn't removed the cards: an account that was just left has taken them out.
    if (outcome === "removed" && (await program.globalStore.read("ab_owner")) !== owner) return "failed";
    if (outcome === "kept") await program.globalStore.write("ab_owner", `s:${slot}`);
    if (outcome === "empty" || outcome === "removed") await program.globalStore.write("ab_owner", undefined);
    if (outcome === "kept" || outcome === "empty") await files.remove(this.file);
    return outcome;
  }
}

function noteOf(code: string | undefined): string {
  if (code === "offline") return "Not connected — your contacts are linked once Velmura is.";
  if (code === "no_key") return "Could not reach the relay — Velmura tries again later.";
  return "Could not finish linking your contacts — Velmura tries again later.";
}

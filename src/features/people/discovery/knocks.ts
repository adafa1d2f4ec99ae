import { hour } from "#core/durations.ts";
import { Family } from "#core/family.ts";
import { orNone } from "#core/or-none.ts";
import { Rounds, Serial } from "#core/serial.ts";
import { knockAuthentic, type OpenedKnock, openKnock, sealKnock } from "#crypto/discovery/knock.ts";
import { isAccount, tagOf } from "#crypto/discovery/number-box.ts";
import { b64u, unb64u, utf8 } from "#crypto/primitives/encoding.ts";
import { type KeyPair, sha256 } from "#crypto/primitives/primitives.ts";
import { isValidAccountId } from "#records/cards/contact-card.ts";
import type { Conversation } from "#records/conversation.ts";
import { newMessage } from "#records/message.ts";
import { type Beacon, beaconsOf } from "./beacons.ts";
import { notConnected } from "./findable-numbers.ts";
import { type KnockStore, knockLasts, knockStoreOf, weekOf } from "./knock-store.ts";
import type { FoundPerson } from "./lookup.ts";
import { readTokenCache } from "./token-cache.ts";

export const hellosPerWeek = 3;
const usualGreeting = "Hey I am on Velmura";
const lookAgain = "Look again, then try once more.";
const longestKnock = 4096;

/**
 * Hellos between people who have each other's number. One that comes is first kept on the disk, and judged afterwards: that
 * takes a download, for which no message should wait.
 */
export class Knocks extends Family {
  /** The week of the last hello, and how many were said in it: "2026-W53:2". */
  #said = "";
  readonly #hellos = new Serial();
  readonly #changes = new Serial();
  readonly #judging = new Rounds(() => this.#judgeHeld());

  override async load(): Promise<void> {
    this.#said = (await this.app.secureStore.hellosSaid.read()) ?? "";
  }

  override storeOpened(): void {
    if (this.app.connection.channelJoined) this.recheckHeldKnocks();
  }

  override joined(): void {
    this.recheckHeldKnocks();
  }

  get hellosLeft(): number {
    const [week, count] = this.#said.split(":");
    return Math.max(0, hellosPerWeek - (week === weekOf(this.app.clock.now()) ? Number(count) || 0 : 0));
  }

  /** Gives what went wrong. Only a hello that the relay has taken counts against the week's three. */
  sayHelloTo({ beacon, name }: FoundPerson): Promise<string | undefined> {
    return this.#hellos.run(() => beacon && this.#sayHello(beacon, name));
  }

  /** Settles once the knock is dropped or on the disk. */
  async onKnock(text: string): Promise<void> {
    const { clock, connection, identity, log } = this.app;
    if (!identity) throw new Error("the keys are locked");
    const knock = text.length > longestKnock ? undefined : openKnock(identity.knockKeyPair(), text);
    if (!knock) return log("discovery", "knock_bad");
    const age = connection.toldByRelay - knock.ts;
    if (age > knockLasts || age < -hour) return log("discovery", "knock_stale");
    const digest = b64u(sha256(utf8(text)).subarray(0, 12));
    await this.#change(({ held, seen }) => {
      if (seen.includes(digest)) return;
      seen.push(digest);
      held.push({ w: text, at: clock.now() });
    });
    this.recheckHeldKnocks();
  }

  recheckHeldKnocks(): void {
    this.app.aside("knock_check_fail", this.#judging.run());
  }

  /** If this chat is the answer to a hello, it gets the name that the address book has. */
  async nameAnswer(conversation: Conversation): Promise<void> {
    const { accountId = "" } = conversation.contact;
    const isTheirs = ({ commit, salt }: KnockStore["out"][number]) =>
      orNone(() => isAccount({ commit: unb64u(commit), salt: unb64u(salt) }, accountId));
    const hello = (await this.#read()).out.find(isTheirs);
    if (!hello) return;
    await this.#name(conversation, hello.name);
    this.app.log("discovery", "knock_answered");
    await this.#change((store) => {
      store.out = store.out.filter((one) => !isTheirs(one));
    });
  }

  async #sayHello({ box, token }: Beacon, name: string): Promise<string | undefined> {
    const {
      clock,
      connection,
      discovery,
      identity,
      invites,
      log,
      relayAccountId: a,
      relayChannel,
      secureStore,
    } = this.app;
    const t = await discovery.findable.myTokens();
    if (t.length === 0)
      return "Make your number findable first: their device recognises your hello by your number, so it needs to be able to find you too.";
    if (this.hellosLeft === 0) return `Cap reached: ${hellosPerWeek} a week (People I know · say hello).`;
    if (!a || !identity || !relayChannel) return notConnected;
    const at = clock.now();
    const bh = b64u(box.hash);
    const hello = { a, t, h: usualGreeting, pa: invites.currentPreAuth(), ts: connection.toldByRelay };
    const ct = orNone(() => sealKnock(hello, identity.knockKeyPair(), box));
    const answer = ct ? await relayChannel.knock({ t: token, bh, ct }) : "no_recipient";
    if (answer !== "taken") return answer === "later" ? notConnected : lookAgain;

    this.#said = `${weekOf(at)}:${hellosPerWeek - this.hellosLeft + 1}`;
    log("discovery", "knock_sent");
    this.app.changed();
    await this.#change((store) => {
      const sent = { bh, salt: b64u(box.salt), commit: b64u(box.commit), name, at };
      store.out = [...store.out.filter((one) => one.bh !== bh), sent];
    });
    await secureStore.hellosSaid.keep(this.#said);
    return undefined;
  }

  async #judgeHeld(): Promise<void> {
    const { discovery, identity, log, storeBoot } = this.app;
    const { held } = storeBoot.isOpen ? await this.#read() : { held: [] };
    if (!identity || held.length === 0) return;
    const own = identity.knockKeyPair();
    const book = await discovery.book.read();
    // Before the keys are read: a lookup that ends meanwhile would have more of them.
    const isComplete = book !== undefined && discovery.lookup.isComplete(book);
    const { keys } = await readTokenCache(this.app);
    const known = new Map([...keys].filter(([number]) => book?.has(number)));
    const byTag = new Map(Array.from(known, ([number, { tag }]) => [tag, number]));
    let beacons: Promise<Map<string, Beacon[]>> | undefined;

    let waiting = 0;
    for (const { w } of held) {
      const knock = openKnock(own, w);
      if (knock && this.#isWelcome(knock.a)) {
        const numbers = knock.t.flatMap((token) => byTag.get(tagOf(token)) ?? []);
        if (numbers.length === 0 && !isComplete) {
          waiting++;
          continue;
        }
        // One download serves all of them. When it fails, they stay until the next join or lookup.
        if (numbers.length > 0) beacons ??= beaconsOf(this.app, known);
        const found = await beacons;
        const number = numbers.find((one) => isFrom(knock, own, found?.get(one)));
        if (!number) log("discovery", "knock_not_mutual");
        // The user may have blocked them during the download, or under an earlier account.
        else if (await this.#isWelcomeAs(knock.a)) await this.#acceptKnock(knock, book?.get(number) ?? "");
      }
      await this.#change((store) => {
        store.held = store.held.filter((one) => one.w !== w);
      });
    }
    if (waiting === 0) return;
    log("discovery", "knock_held", { n: waiting });
    if (book) void discovery.lookup.quietLookupForKnocks(book);
  }

  /** Whether a hello is welcome: not from the user, from somebody whose messages are blocked, or from a contact. */
  #isWelcome(account: string): boolean {
    const { blocks, contacts, relayAccountId, requests } = this.app;
    if (!isValidAccountId(account) || account !== account.toLowerCase() || account === relayAccountId)
      return false;
    return !blocks.blocksMessages(account) && (!contacts.hasContact(account) || requests.isRequest(account));
  }

  async #isWelcomeAs(account: string): Promise<boolean> {
    const { contacts, peerDevices } = this.app;
    await peerDevices.bundles.get(account).catch(() => {});
    await contacts.recognise(account);
    return this.#isWelcome(account);
  }

  async #acceptKnock({ a, h, pa }: OpenedKnock, name: string): Promise<void> {
    const { clock, conversations, incoming, invites, log, notices, outgoing } = this.app;
    const chat = await incoming.conversationForSender(a);
    const greeting = (h?.trim() ? h : usualGreeting).slice(0, 200);
    if (pa) invites.notePreAuthOut(a, pa);
    // After a kill the same knock is judged once more.
    if (chat.messages.at(-1)?.text !== greeting) {
      chat.unread++;
      await conversations.add(chat, newMessage(outgoing.newIncomingId(), false, greeting, clock.now()), {
        unread: chat.unread,
      });
    }
    await this.#name(chat, name);
    log("discovery", "knock_ok");
    notices.maybeNotifyMessage(chat, greeting);
  }

  async #name(chat: Conversation, name: string): Promise<void> {
    const { contacts } = this.app;
    if (!contacts.renamedContacts.has(chat.contact.id)) await contacts.renameContact(chat, name);
  }

  async #read(): Promise<KnockStore> {
    return knockStoreOf(await this.app.rows.discovery.read("knocks"), this.app.clock.now());
  }

  /** Done once it is on the disk. */
  #change(work: (store: KnockStore) => void): Promise<void> {
    const { rows } = this.app;
    return this.#changes.run(async () => {
      const store = await this.#read();
      work(store);
      rows.discovery.set("knocks", store);
      await rows.saved();
    });
  }
}

/** One of a number's boxes belongs to the account that the knock names, and its key has written the knock. */
function isFrom(knock: OpenedKnock, own: KeyPair, beacons: readonly Beacon[] = []): boolean {
  return beacons.some(({ box }) => isAccount(box, knock.a) && knockAuthentic(knock, own, box.knockPub));
}

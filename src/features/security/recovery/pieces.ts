import * as v from "valibot";
import { day, hour, minute } from "#core/durations.ts";
import { Family } from "#core/family.ts";
import { OncePer } from "#core/once-per.ts";
import { Serial } from "#core/serial.ts";
import { deviceCertMsg } from "#crypto/devices/device-cert.ts";
import { isValidMnemonic } from "#crypto/identity/recovery-words.ts";
import { shaHex } from "#crypto/primitives/primitives.ts";
import type { DirectControl } from "#features/messaging/sending/controls.ts";
import { noLimit } from "#net/channel/relay-item.ts";
import type { Json } from "#platform/platform.ts";
import type { Conversation } from "#records/conversation.ts";
import type { Former } from "#records/former-keys.ts";
import { keysOnTheirWay } from "../sign-in/account-control-sentence.ts";
import { withoutWords } from "../words/without-words.ts";
import {
  openShare,
  type RecoveryShare,
  sealShare,
  shareFields,
  shareFp,
  sharesOf,
  thresholdFor,
} from "./recovery-share.ts";

const holderFields = v.object({
  acc: v.string(),
  name: v.optional(v.string(), "Contact"),
  i: v.number(),
  /** One of their devices has said that it has the piece. */
  held: v.boolean(),
  /** When the set was made, to which the piece belongs. */
  at: v.number(),
  /** The short fingerprint of the words that it is a piece of. */
  fp: v.optional(v.string()),
  /** The devices that have said so. One that comes later may lack it. */
  devs: v.optional(v.array(v.string())),
  /** The piece, sealed with the words, for a device of theirs that lacks it. */
  piece: v.optional(v.string()),
  /** When such a device was last sent it. */
  sentAt: v.optional(v.number()),
  /** When none of the devices that had it was theirs any more. */
  lostSince: v.optional(v.number()),
  /** They have deleted their account. */
  isGone: v.optional(v.boolean()),
  /** While a set is under way, the disk says who is to get a piece and who to lose theirs. */
  due: v.optional(v.picklist(["out", "back"])),
  /** Another device of the user has named them. */
  told: v.optional(v.boolean()),
});

/** What the user's devices share of a set: any of them can take it back, or hand out another. */
export const handedOut = v.object({
  /** It tells the sets apart. */
  at: v.number(),
  /** The device that has handed it out. */
  by: v.optional(v.string()),
  /** The sets before it that were taken back then. */
  past: v.array(v.number()),
  /** The words that it is of, also once nobody has a piece any more. */
  fp: v.optional(v.string()),
  holders: v.array(v.omit(holderFields, ["due", "told"])),
});
type HandedOut = v.InferOutput<typeof handedOut>;
const mostPast = 20;

interface Replacement {
  /** So many people can bring the user back. */
  readonly t?: number;
  /** Who loses their piece. */
  readonly before?: readonly ShareHolder[];
  /** Further sets that this one replaces. */
  readonly past?: readonly number[];
}

/** Somebody has said that they have the piece of this number. `device` isn't known of a friend whose devices share one session. */
interface Acknowledgement {
  readonly from: string;
  readonly i: number;
  /** When the piece was handed out; 0 where an earlier version doesn't say it. Then it is of the set that held when this came. */
  readonly set: number;
  readonly device: string | undefined;
  readonly cameAt: number;
}
const mostAcknowledgements = 100;

const someone = "Someone";

const heldFields = v.object({
  from: v.string(),
  name: v.optional(v.string(), someone),
  ...shareFields.entries,
  /** When its set was handed out, by the owner's clock. */
  set: v.optional(v.number(), 0),
  at: v.number(),
});

/** An account has one key; a few more leave room for a withdrawal that is late. */
const mostPerOwner = 3;
/** Beyond this many pieces, only those of people whom the user has accepted are kept. */
const mostWithStrangers = 50;
/** What goes along to a new device has to fit into one answer of the relay. */
const mostAlong = 100;
/** What another device of the user has taken back meanwhile has to be heard before anybody is sent a piece again. */
const untilHeard = minute;
/** How long a device has to say that it has its piece before it is sent it again. */
const againAfter = 3 * day;
/** How long people have to receive a piece, or to get a lost one again, before the user has to see to it. */
const arrivesWithin = 14 * day;

export type ShareHolder = Readonly<v.InferOutput<typeof holderFields>>;
export type HeldShare = Readonly<v.InferOutput<typeof heldFields>>;

/** A piece as its owner sends it. */
interface GivenShare extends RecoveryShare {
  readonly set: number;
  /** The user was asked to hold it before, so no chat tells of it once more. */
  readonly again: boolean;
}

/**
 * The recovery key in pieces: who holds the user's, and which ones the user holds for others. Both lists outlast the
 * chats with these people, since somebody's way back may depend on them.
 */
export class Pieces extends Family {
  #holders: readonly ShareHolder[] = [];
  #held: readonly HeldShare[] = [];
  /** The latest. They may be quicker than the word of the device that has handed out the set. */
  #acknowledgements: readonly Acknowledgement[] = [];
  /** A list changes in memory only once it is on the disk, so changes take turns. */
  readonly #turns = new Serial();
  readonly #looks = new OncePer(this.app.clock, day);

  override async load(): Promise<void> {
    const { heldShares, shareHolders } = this.app.secureStore;
    this.#holders = readable(holderFields, await shareHolders.read());
    this.#held = readable(heldFields, await heldShares.read());
    // One connection may last for weeks.
    this.app.clock.every(hour, () => this.#lookDaily());
  }

  /** The chats are there, and somebody was killed while pieces were handed out or taken back. */
  override storeOpened(): void {
    this.#catchUp();
  }

  /** Again, for a disk that was full then. */
  override joined(): void {
    this.#catchUp();
    this.app.clock.after(untilHeard, () => this.#lookDaily());
  }

  get shareHolders(): readonly ShareHolder[] {
    return this.#holders.filter(({ due }) => due !== "back");
  }

  get shareThreshold(): number {
    return thresholdFor(this.shareHolders.length);
  }

  /** The people who have a piece, as far as is known. */
  get stillHolding(): readonly ShareHolder[] {
    return this.shareHolders.filter((holder) => holder.held && !this.mayBeLost(holder));
  }

  /** The user has handed out pieces, and too few people have one to bring them back. */
  get areTooFew(): boolean {
    const { shareHolders, shareThreshold, stillHolding } = this;
    const now = this.app.clock.now();
    const onTheirWay = shareHolders.filter((one) => {
      const lackingSince = one.held ? (one.lostSince ?? now) : one.at;
      return !stillHolding.includes(one) && !one.isGone && now - lackingSince < arrivesWithin;
    });
    return shareHolders.length > 0 && stillHolding.length + onTheirWay.length < shareThreshold;
  }

  get heldShares(): readonly HeldShare[] {
    return this.#held;
  }

  /** The chats of those who could be given a piece. */
  get candidates(): Conversation[] {
    const { contacts, conversations, gate, peerDevices } = this.app;
    const canHold = (account: string) => gate.admits(account) && !peerDevices.gonePeers.has(account);
    return conversations.chatConversations.filter(
      (chat) => contacts.isPickable(chat) && canHold(chat.contact.accountId ?? ""),
    );
  }

  /** What the user calls the owner of a piece. The name that came with it is never shown: anybody could claim any. */
  ownerOf({ from, name }: HeldShare): string {
    const chat = this.app.conversations.byAccount(from);
    return chat ? this.#nameOf(chat) : name;
  }

  /** Hands out one piece to each, in place of an earlier set. Gives why it didn't work. */
  async setupTrustedContacts(chats: readonly Conversation[], t: number): Promise<string | undefined> {
    const { devices, program, secureStore } = this.app;
    const words = await secureStore.mnemonic.read();
    if (!words) {
      return devices.linkedWithoutWords
        ? withoutWords
        : `No identity on this ${program.platform.device.word} yet.`;
    }
    if (devices.wordsRetired) return keysOnTheirWay;
    if (t < 2 || t > chats.length) return "Choose at least two people.";
    if (chats.some(({ contact, group }) => group || !contact.accountId)) {
      return "Only accepted :Handles can hold a piece.";
    }
    if (!isValidMnemonic(words)) return "Could not read the recovery phrase.";
    const people = chats.map((chat) => ({ acc: chat.contact.accountId ?? "", name: this.#nameOf(chat) }));
    await this.#turns.run(() => this.#replaceSet(people, words, { t }));
    return undefined;
  }

  removeTrustedContacts(): Promise<void> {
    return this.#turns.run(() => this.#replaceSet([], undefined));
  }

  /** The pieces of the former words open nothing any more. A set that was handed out since stays. */
  override keysLeft({ fp }: Former): Promise<void> {
    const { controls, log } = this.app;
    return this.#turns.run(async () => {
      const isOld = (one: ShareHolder) => (one.fp ?? fp) === fp;
      const old = this.#holders.filter(isOld);
      if (old.length === 0) return;
      await controls.queueAll(withdrawals(old, fp));
      await this.#keepHolders(this.#holders.filter((one) => !isOld(one)));
      log("security", "rshare_removed");
    });
  }

  /** A set that is older than the book. */
  get shared(): HandedOut | undefined {
    const [first] = this.#holders;
    return first && { at: first.at, by: this.app.devices.deviceId, past: [], holders: [...this.#holders] };
  }

  /** As another device of the user has handed them out. */
  follow(set: HandedOut | null): Promise<void> {
    return this.#turns.run(async () => {
      const last = this.#lastSet();
      if (set && last && last.at !== set.at) return void this.app.aside("rshare_fail", this.cameLate(set));
      // What is left of the sets that it replaces would push out pieces that count.
      for (const { at } of this.#holders) if (at !== set?.at) this.app.outbox.withdraw("", setName(at));
      // Either device may have heard from somebody who has confirmed their piece when the other couldn't.
      const withKnown = (one: ShareHolder): ShareHolder => {
        const known = this.#holders.find(({ acc, at, i }) => acc === one.acc && at === one.at && i === one.i);
        return known ? { ...known, held: known.held || one.held } : { ...one, told: true };
      };
      const holders = (set?.holders ?? []).filter(({ fp }) => !this.isLeft(fp));
      await this.#keepHolders(holders.map(withKnown));
      for (const one of this.#acknowledgements) await this.#tick(one);
    });
  }

  /** Seals a piece anew for somebody who has another account now: it was sealed for the former one. */
  override metAgain(from: string, to: string): Promise<void> {
    return this.#turns.run(async () => {
      const words = (await this.app.secureStore.mnemonic.read()) ?? "";
      const follow = (one: ShareHolder): ShareHolder => {
        const piece = one.piece && openShare(one.piece, from, words);
        return piece ? { ...one, acc: to, piece: sealShare(piece, to, words) } : one;
      };
      await this.#keepHolders(this.#holders.map(follow));
    });
  }

  /** Whether the account has moved on from the words of this fingerprint. */
  isLeft(words: string | undefined): boolean {
    return this.app.formerKeys.all.some(({ fp }) => fp === words);
  }

  /**
   * Another device has handed out a set, or taken one back, without knowing of the one that holds. Some people have pieces of both now, which
   * don't fit together, so they all get new ones.
   */
  async cameLate(late: HandedOut): Promise<void> {
    const { devices, secureStore } = this.app;
    const ours = this.#lastSet();
    if (!ours || ours.by !== devices.deviceId) return;
    if (late.at === ours.at || ours.past.includes(late.at)) return;
    const words = await secureStore.mnemonic.read();
    if (!words) return;
    await this.#turns.run(async () => {
      // Another device may have named them, and only one with the words can have chosen them. Earlier versions kept no pieces to tell by.
      const chosen = this.#holders.filter(({ acc, piece, told }) =>
        piece ? openShare(piece, acc, words) : !told,
      );
      const people = chosen.map(({ acc, name }) => ({ acc, name }));
      await this.#replaceSet(people, words, {
        before: [...this.#holders, ...late.holders],
        past: [late.at],
      });
    });
  }

  /** Whether none of the devices that had the piece is among the holder's any more. */
  mayBeLost({ acc, devs, isGone = false }: ShareHolder): boolean {
    const listed = this.#listedDevices(acc);
    return isGone || (!!devs?.length && listed.length > 0 && !devs.some((device) => listed.includes(device)));
  }

  #lookDaily(): void {
    if (this.#holders.length > 0 && this.app.connection.channelJoined && this.#looks.take(""))
      void this.lookAfterHolders();
  }

  /**
   * Gives their piece again to those who have a device without it: one that came later, maybe in place of the one that had it. People tell
   * of their devices when they write, and a holder may not have written for long. Never fails.
   */
  async lookAfterHolders(): Promise<void> {
    const { bundles } = this.app.peerDevices;
    const asked = this.#holders.map(async ({ acc }) => [acc, await bundles.renew(acc)] as const);
    const renewals = new Map(await Promise.all(asked));
    const looking = this.#turns.run(async () => {
      const looked = this.#holders.map(async (one) => {
        const stillGone = one.isGone && renewals.get(one.acc) === "none";
        const isGone = bundles.gone.has(one.acc) || stillGone;
        const lostSince = this.mayBeLost(one) ? (one.lostSince ?? this.app.clock.now()) : undefined;
        return { ...one, isGone, lostSince, sentAt: await this.#giveAgain(one) };
      });
      await this.#keepHolders(await Promise.all(looked));
    });
    await this.app.aside("rshare_fail", looking);
  }

  /**
   * To each of the holder's devices that hasn't said that it has the piece. It is the same piece as before, so it fits those of the others,
   * and two devices of the user may both send it. Gives when that was last done.
   */
  async #giveAgain({ acc, at, devs, due, piece, sentAt }: ShareHolder): Promise<number | undefined> {
    const { clock, connection, controls, devices, secureStore } = this.app;
    const hasHeard = clock.steady() - connection.letInAt >= untilHeard;
    const lacking = this.#listedDevices(acc).filter((device) => !devs?.includes(device));
    const isDue = lacking.length > 0 && clock.now() - (sentAt ?? at) >= againAfter;
    if (!hasHeard || !isDue || due || !piece || devices.wordsRetired) return sentAt;
    const opened = openShare(piece, acc, (await secureStore.mnemonic.read()) ?? "");
    if (!opened) return sentAt;
    const ctl = { op: "rshare", ...opened, set: at, again: true };
    const sending = lacking.map((onlyDev) => controls.sendControl(acc, ctl, { late: noLimit, onlyDev }));
    return (await Promise.all(sending)).some(Boolean) ? clock.now() : sentAt;
  }

  /**
   * Takes all pieces back, and gives one of a new set to each of these people. All of it is queued in one write, since pieces
   * of two sets don't fit together; before that the disk says what is about to happen, and a start after a kill does it anew.
   */
  async #replaceSet(
    people: readonly Pick<ShareHolder, "acc" | "name">[],
    words: string | undefined,
    { t = thresholdFor(people.length), before = this.#holders, past = [] }: Replacement = {},
  ): Promise<void> {
    const { book, clock, controls, devices, handles, log, outbox, secureStore } = this.app;
    // A piece that arrives while this goes on isn't taken back by it.
    const fp = this.#ownFp();
    const name = handles.myHandle;
    const last = this.#lastSet();
    // The time also tells the sets apart, so no two may have the same.
    const at = Math.max(clock.now(), ...before.map((one) => one.at + 1));
    const pieces = words && people.length > 0 ? sharesOf(words, people.length, t) : [];
    const set = people.map((one, index): ShareHolder => {
      const piece = words && pieces[index] && sealShare(pieces[index], one.acc, words);
      return { ...one, i: index + 1, held: false, at, fp, piece };
    });
    await secureStore.shareHolders.save([
      ...before.map((one) => ({ ...one, due: "back" })),
      ...set.map((one) => ({ ...one, due: "out" })),
    ]);
    try {
      await controls.queueAll([
        ...withdrawals(before, fp, new Map(set.map(({ acc }, index) => [acc, pieces[index]]))),
        ...pieces.map((piece, index) => ({
          to: set[index]?.acc ?? "",
          ctl: { op: "rshare", ...piece, set: at, ...(name && { name }) },
          wire: setName(at),
        })),
      ]);
    } catch (error) {
      await secureStore.shareHolders.keep(before);
      throw error;
    }
    // A piece that waits for a chat, or for the end of a block, would leave after its withdrawal.
    for (const old of new Set(before.map((one) => one.at))) outbox.withdraw("", setName(old));
    const known = last ? [...last.past, last.at] : [];
    const sets = [...new Set([...known, ...before.map((one) => one.at), ...past])].slice(-mostPast);
    // As long as the disk says that the set is under way, a kill can't keep the other devices from hearing of it.
    await book.decided("pieces", "", { at, by: devices.deviceId, past: sets, fp, holders: set } as Json);
    await secureStore.shareHolders.keep(set);
    this.#holders = set;
    this.app.changed();
    this.#tellOf(before, pieces);
    if (before.length > 0) log("security", "rshare_removed");
    if (pieces.length > 0) log("security", "rshare_setup", { n: pieces.length, t: pieces[0]?.t });
  }

  #tellOf(before: readonly ShareHolder[], pieces: readonly RecoveryShare[]): void {
    for (const acc of new Set(before.map((one) => one.acc)))
      this.#notice(acc, (name) => `You took back your recovery key piece from ${name}.`);
    for (const { i, n, t } of pieces)
      this.#notice(
        this.#holders[i - 1]?.acc,
        (name) =>
          `You asked ${name} to hold piece ${i} of ${n} of your recovery key. Any ${t} pieces can bring you back into Velmura.`,
      );
  }

  /** Puts a notice into the chat with this person, if there is one. */
  #notice(account: string | undefined, textFor: (name: string) => string): void {
    const chat = this.app.conversations.byAccount(account ?? "");
    if (chat) this.app.outgoing.insertSystemNotice(chat, textFor(this.#nameOf(chat)));
  }

  #catchUp(): void {
    const isBehind = () => this.#holders.some((one) => one.due ?? this.#lacksDevices(one));
    if (!isBehind()) return;
    const catchingUp = this.#turns.run(async () => {
      if (!isBehind() || !this.app.storeBoot.isOpen) return;
      await (this.#holders.some(({ due }) => due) ? this.#finishLeft() : this.#noteDevices());
    });
    this.app.aside("rshare_fail", catchingUp);
  }

  /** Ends what was left half done: the people who were chosen get a whole new set, unless the account has moved to other words since. */
  async #finishLeft(): Promise<void> {
    const words = await this.app.secureStore.mnemonic.read();
    const due = this.#holders.filter((one) => one.due === "out" && one.fp === this.#ownFp());
    const people = words ? due.map(({ acc, name }) => ({ acc, name })) : [];
    await this.#replaceSet(people, words);
  }

  #lacksDevices({ acc, devs, held }: ShareHolder): boolean {
    return held && !devs?.length && this.#listedDevices(acc).length > 0;
  }

  /** For pieces that were acknowledged before it could be known by which device. */
  #noteDevices(): Promise<void> {
    return this.#keepHolders(
      this.#holders.map((one) =>
        this.#lacksDevices(one) ? { ...one, devs: this.#listedDevices(one.acc) } : one,
      ),
    );
  }

  shareAcked(told: Omit<Acknowledgement, "cameAt">): Promise<void> {
    const acknowledgement = { ...told, cameAt: this.app.clock.now() };
    return this.#turns.run(() => {
      this.#acknowledgements = [...this.#acknowledgements, acknowledgement].slice(-mostAcknowledgements);
      return this.#tick(acknowledgement);
    });
  }

  async #tick({ cameAt, device, from, i, set }: Acknowledgement): Promise<void> {
    const isOfSet = ({ at }: ShareHolder) => (set > 0 ? at === set : at <= cameAt);
    const acked = this.#holders.find((one) => one.acc === from && one.i === i && isOfSet(one) && !one.due);
    const having = device === undefined ? this.#listedDevices(from) : [device];
    const devs = [...new Set([...(acked?.devs ?? []), ...having])];
    if (!acked || (acked.held && devs.length === acked.devs?.length)) return;
    const changed = { ...acked, held: true, devs };
    await this.#keepHolders(this.#holders.map((one) => (one === acked ? changed : one)));
  }

  /** The devices that the person's signed list names. */
  #listedDevices(account: string): string[] {
    const list = deviceCertMsg.parseList(this.app.peerDevices.peerDeviceLists.get(account) ?? "");
    return [...(list?.certs.keys() ?? [])];
  }

  #ownFp(): string {
    const { identity } = this.app;
    if (!identity) throw new Error("the account is locked");
    return shareFp(identity);
  }

  /**
   * A newer piece of the same key replaces the older one. Nobody can push out a piece of somebody else. One that comes from somebody without a
   * chat is acknowledged once there is one, and they have sent it again.
   */
  holdShare(from: string, chat: Conversation | undefined, { again, ...piece }: GivenShare): Promise<void> {
    const { clock, controls, gate, log, outgoing } = this.app;
    const { fp, i, n, set } = piece;
    const acknowledge = async () => chat && controls.queue(chat, acknowledging(piece));
    return this.#turns.run(async () => {
      const known = this.#held.find((one) => one.from === from && one.fp === fp);
      if (known?.d === piece.d) return acknowledge();
      // The piece comes from a device of theirs that hasn't heard of the newer set.
      if (again && known && known.set > set) return;
      const others = this.#held.filter((one) => one !== known);
      const outdated = others.filter((one) => one.from === from).slice(0, 1 - mostPerOwner);
      const kept = others.filter((one) => !outdated.includes(one));
      if (kept.length >= mostWithStrangers && !gate.admits(from)) return log("security", "rshare_refused");
      const name = chat ? this.#nameOf(chat) : someone;
      await this.#keepHeld([...kept, { from, name, ...piece, at: clock.now() }]);
      if (chat && !again)
        outgoing.insertSystemNotice(
          chat,
          `${name} asked you to hold piece ${i} of ${n} of their recovery key. It is in Settings → Security → Recovery pieces I hold. Show or send it only when they ask you in person.`,
        );
      // In a request it waits in the outbox until the user accepts.
      await acknowledge();
      log("security", "rshare_held", { i, n });
    });
  }

  /** What a new device gets of this one, which is about to go. */
  get toTakeAlong(): readonly HeldShare[] {
    return this.#held.slice(-mostAlong);
  }

  /** On the new device. The owners hear that it has them before they hear that the old one has gone. */
  async takeAlong(told: unknown): Promise<void> {
    const { controls, storeBoot } = this.app;
    const pieces = readable(heldFields, Array.isArray(told) ? told.slice(0, mostAlong) : []);
    if (pieces.length === 0) return;
    const isHere = (piece: HeldShare) =>
      this.#held.some((one) => one.from === piece.from && one.fp === piece.fp);
    await this.#turns.run(() => this.#keepHeld([...this.#held, ...pieces.filter((one) => !isHere(one))]));
    const telling = storeBoot
      .whenOpen()
      .then(() => controls.queueAll(pieces.map((piece) => ({ to: piece.from, ctl: acknowledging(piece) }))));
    this.app.aside("rshare_fail", telling);
  }

  /** `spared` is the mark of a piece that stays. */
  shareRevoked(from: string, fp: string, spared: string | undefined): Promise<void> {
    const { conversations, outgoing } = this.app;
    return this.#turns.run(async () => {
      const left = this.#held.filter(
        (piece) => piece.from !== from || piece.fp !== fp || markOf(piece) === spared,
      );
      if (left.length === this.#held.length) return;
      await this.#keepHeld(left);
      const chat = conversations.byAccount(from);
      if (chat)
        outgoing.insertSystemNotice(chat, `${this.#nameOf(chat)} took back their recovery key piece.`);
    });
  }

  /** Deletes a piece that the user keeps for somebody, who isn't told. */
  deleteHeldShare(piece: HeldShare): Promise<void> {
    return this.#turns.run(() => this.#keepHeld(this.#held.filter((one) => one !== piece)));
  }

  #nameOf({ contact }: Conversation): string {
    return this.app.contacts.contactDisplay(contact);
  }

  #lastSet(): HandedOut | undefined {
    const last = v.safeParse(handedOut, this.app.book.last("pieces", "")?.value);
    return last.success ? last.output : undefined;
  }

  async #keepHolders(holders: readonly ShareHolder[]): Promise<void> {
    const { book, secureStore } = this.app;
    await secureStore.shareHolders.save(holders);
    this.#holders = holders;
    const last = this.#lastSet();
    if (last) book.amend("pieces", "", { ...last, holders } as unknown as Json);
    this.app.changed();
  }

  async #keepHeld(held: readonly HeldShare[]): Promise<void> {
    await this.app.secureStore.heldShares.save(held);
    this.#held = held;
    this.app.changed();
  }
}

function readable<Entry>(schema: v.GenericSchema<unknown, Entry>, stored: readonly unknown[]): Entry[] {
  return stored.flatMap((entry) => {
    const read = v.safeParse(schema, entry);
    return read.success ? [read.output] : [];
  });
}

/** What takes these pieces back. Those of earlier versions don't say of which words they are. */
function withdrawals(
  holders: readonly ShareHolder[],
  currentFp: string,
  next: ReadonlyMap<string, RecoveryShare | undefined> = new Map(),
): DirectControl[] {
  const told = new Map(holders.map(({ acc, fp = currentFp }) => [`${acc} ${fp}`, { acc, fp }]));
  return [...told.values()].map(({ acc, fp }) => {
    const piece = next.get(acc);
    const ctl = { op: "rshare_revoke", fp, but: piece && markOf(piece) };
    return { to: acc, ctl, takesBack: true };
  });
}

function acknowledging({ fp, i, set }: Pick<GivenShare, "fp" | "i" | "set">) {
  return { op: "rshare_ack", fp, i, set };
}

/** By this a withdrawal spares the piece that follows it, should that one arrive first. */
function markOf({ d }: RecoveryShare): string {
  return shaHex(d);
}

/** The name by which the outbox knows the pieces of one set. */
function setName(at: number): string {
  return `rshare ${at}`;
}

import * as v from "valibot";
import { Family } from "#core/family.ts";
import { Serial } from "#core/serial.ts";
import { isValidMnemonic } from "#crypto/identity/recovery-words.ts";
import type { Conversation } from "#records/conversation.ts";
import { withoutWords } from "../words/without-words.ts";
import { type RecoveryShare, shareFields, shareFp, sharesOf, thresholdFor } from "./recovery-share.ts";

const holderFields = v.object({
  acc: v.string(),
  name: v.optional(v.string(), "Contact"),
  i: v.number(),
  /** Their device has said that it has the piece. */
  held: v.boolean(),
  at: v.number(),
});

const heldFields = v.object({
  from: v.string(),
  name: v.optional(v.string(), "Someone"),
  ...shareFields.entries,
  at: v.number(),
});

/** An account has one key; a few more leave room for a withdrawal that is late. */
const mostPerOwner = 3;
/** Beyond this many pieces, only those of people whom the user has accepted are kept. */
const mostWithStrangers = 50;

export type ShareHolder = Readonly<v.InferOutput<typeof holderFields>>;
export type HeldShare = Readonly<v.InferOutput<typeof heldFields>>;

/**
 * The recovery key in pieces: who holds the user's, and which ones the user holds for others. Both lists outlast the
 * chats with these people, since somebody's way back may depend on them.
 */
export class Pieces extends Family {
  #holders: readonly ShareHolder[] = [];
  #held: readonly HeldShare[] = [];
  /** A list changes in memory only once it is on the disk, so changes take turns. */
  readonly #turns = new Serial();

  override async load(): Promise<void> {
    const { heldShares, shareHolders } = this.app.secureStore;
    this.#holders = readable(holderFields, await shareHolders.read());
    this.#held = readable(heldFields, await heldShares.read());
  }

  get shareHolders(): readonly ShareHolder[] {
    return this.#holders;
  }

  get shareThreshold(): number {
    return thresholdFor(this.#holders.length);
  }

  get heldShares(): readonly HeldShare[] {
    return this.#held;
  }

  /** The chats of those who could be given a piece. */
  get candidates(): Conversation[] {
    const { contacts, conversations, gate } = this.app;
    return conversations.chatConversations.filter(
      (chat) => contacts.isPickable(chat) && gate.admits(chat.contact.accountId ?? ""),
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
    if (t < 2 || t > chats.length) return "Choose at least two people.";
    if (chats.some(({ contact, group }) => group || !contact.accountId)) {
      return "Only accepted :Handles can hold a piece.";
    }
    if (!isValidMnemonic(words)) return "Could not read the recovery phrase.";
    await this.#turns.run(async () => {
      if (this.#holders.length > 0) await this.#takeBack();
      await this.#handOut(chats, sharesOf(words, chats.length, t));
    });
    return undefined;
  }

  removeTrustedContacts(): Promise<void> {
    return this.#turns.run(() => this.#takeBack());
  }

  /** The pieces of words that the account has left, known by `fp`, open nothing any more. */
  forgetOldPieces(fp: string): Promise<void> {
    const { controls, conversations, log } = this.app;
    return this.#turns.run(async () => {
      if (this.#holders.length === 0) return;
      for (const { acc } of this.#holders) {
        const chat = conversations.byAccount(acc);
        if (chat && fp) await controls.queue(chat, { op: "rshare_revoke", fp });
      }
      await this.#keepHolders([]);
      log("security", "rshare_removed");
    });
  }

  async #handOut(chats: readonly Conversation[], pieces: readonly RecoveryShare[]): Promise<void> {
    const { clock, controls, handles, log, outgoing } = this.app;
    const at = clock.now();
    // Saved first: a piece that left without being on the list could never be taken back.
    await this.#keepHolders(
      chats.map((chat, index) => {
        return { acc: chat.contact.accountId ?? "", name: this.#nameOf(chat), i: index + 1, held: false, at };
      }),
    );
    for (const piece of pieces) {
      const { i, n, t } = piece;
      const chat = chats[i - 1] as Conversation;
      await controls.queue(chat, {
        op: "rshare",
        ...piece,
        ...(handles.myHandle && { name: handles.myHandle }),
      });
      outgoing.insertSystemNotice(
        chat,
        `You asked ${this.#nameOf(chat)} to hold piece ${i} of ${n} of your recovery key. Any ${t} pieces can bring you back into Velmura.`,
      );
    }
    log("security", "rshare_setup", { n: pieces.length, t: pieces[0]?.t });
  }

  /** The list is emptied last, when every withdrawal is in the outbox. */
  async #takeBack(): Promise<void> {
    const { controls, conversations, identity, log, outgoing } = this.app;
    if (!identity) throw new Error("the account is locked");
    for (const { acc } of this.#holders) {
      const chat = conversations.byAccount(acc);
      if (!chat) continue;
      await controls.queue(chat, { op: "rshare_revoke", fp: shareFp(identity) });
      outgoing.insertSystemNotice(chat, `You took back your recovery key piece from ${this.#nameOf(chat)}.`);
    }
    await this.#keepHolders([]);
    log("security", "rshare_removed");
  }

  shareAcked(from: string, i: number): Promise<void> {
    return this.#turns.run(async () => {
      const acked = this.#holders.find((holder) => holder.acc === from && holder.i === i && !holder.held);
      if (!acked) return;
      await this.#keepHolders(this.#holders.map((one) => (one === acked ? { ...one, held: true } : one)));
    });
  }

  /** A newer piece of the same key replaces the older one. Nobody can push out a piece of somebody else. */
  holdShare(from: string, chat: Conversation, piece: RecoveryShare): Promise<void> {
    const { clock, controls, gate, log, outgoing } = this.app;
    const { fp, i, n } = piece;
    return this.#turns.run(async () => {
      const others = this.#heldBut(from, fp);
      const outdated = others.filter((one) => one.from === from).slice(0, 1 - mostPerOwner);
      const kept = others.filter((one) => !outdated.includes(one));
      if (kept.length >= mostWithStrangers && !gate.admits(from)) return log("security", "rshare_refused");
      const name = this.#nameOf(chat);
      await this.#keepHeld([...kept, { from, name, ...piece, at: clock.now() }]);
      outgoing.insertSystemNotice(
        chat,
        `${name} asked you to hold piece ${i} of ${n} of their recovery key. It is in Settings → Security → Recovery pieces I hold. Show or send it only when they ask you in person.`,
      );
      // In a request it waits in the outbox until the user accepts.
      await controls.queue(chat, { op: "rshare_ack", fp, i });
      log("security", "rshare_held", { i, n });
    });
  }

  shareRevoked(from: string, fp: string): Promise<void> {
    const { conversations, outgoing } = this.app;
    return this.#turns.run(async () => {
      const left = this.#heldBut(from, fp);
      if (left.length === this.#held.length) return;
      await this.#keepHeld(left);
      const chat = conversations.byAccount(from);
      if (chat)
        outgoing.insertSystemNotice(chat, `${this.#nameOf(chat)} took back their recovery key piece.`);
    });
  }

  /** Its owner isn't told. */
  deleteHeldShare(piece: HeldShare): Promise<void> {
    return this.#turns.run(() => this.#keepHeld(this.#held.filter((one) => one !== piece)));
  }

  #heldBut(from: string, fp: string): HeldShare[] {
    return this.#held.filter((piece) => piece.from !== from || piece.fp !== fp);
  }

  #nameOf({ contact }: Conversation): string {
    return this.app.contacts.contactDisplay(contact);
  }

  async #keepHolders(holders: readonly ShareHolder[]): Promise<void> {
    await this.app.secureStore.shareHolders.save(holders);
    this.#holders = holders;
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

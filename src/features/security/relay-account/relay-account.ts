import { Family } from "#core/family.ts";
import { deletionProof } from "#crypto/identity/identity-codes.ts";
import { utf8 } from "#crypto/primitives/encoding.ts";
import { sameBytes } from "#crypto/primitives/primitives.ts";
import type { Proofs } from "#net/api/safety-calls.ts";
import { isForNotes } from "#records/conversation.ts";

/** Why a device without the words doesn't go to another relay, until it has been linked there. */
export const unknownThere = "That relay doesn’t know this device.";

/** What becomes of the account when its relay doesn't know it any more, or is another one. */
export class RelayAccount extends Family {
  /** The relay says that the account was deleted, and can't show that a device of the user's did it. */
  isUnknown = false;
  #toldOf: readonly string[] = [];
  #declined = 0;

  override async load(): Promise<void> {
    const { accountsToldOf, relayDeclined } = this.app.secureStore;
    this.#toldOf = await accountsToldOf.read();
    this.#declined = await relayDeclined.read();
  }

  override joined(): void {
    if (!this.isUnknown) return;
    this.isUnknown = false;
    this.app.changed();
  }

  /** Forgets what was learnt of the account at the relay, since other words have another one. */
  override async accountForgotten(): Promise<void> {
    this.isUnknown = false;
    if (this.#toldOf.length === 0) return;
    this.#toldOf = [];
    await this.app.secureStore.accountsToldOf.remove();
  }

  /** Proofs that the account's owner wants it deleted. They go to the relay with that order, and from there to the other devices. */
  async deletionProofs(): Promise<Proofs> {
    const former = await this.app.secureStore.formerKeys.read();
    return { proof: await this.#deletionProof(), former: former.map(({ deleted }) => deleted) };
  }

  async #deletionProof(): Promise<string | undefined> {
    const { lost, relayAccountId, secureStore } = this.app;
    const account = relayAccountId ?? (await secureStore.accountId.read());
    const code = await lost.lostDeviceCode();
    return account && code && deletionProof(code, account);
  }

  /** Only the keys that are here count: whoever has seen former words knows the proofs of those. */
  async provesDeletion(proofs: readonly unknown[]): Promise<boolean> {
    const expected = await this.#deletionProof();
    return !!expected && proofs.some((proof) => sameBytes(utf8(String(proof)), utf8(expected)));
  }

  /** Velmura was started with another relay, and the user hasn't said yet whether this account goes there too. */
  get mayGoAlong(): boolean {
    const { connection, program, relayAccountId } = this.app;
    const { relay, relayNamedAt } = program.build;
    return !!relayAccountId && connection.relayUrl !== relay && relayNamedAt > this.#declined;
  }

  async stay(): Promise<void> {
    this.#declined = this.app.program.build.relayNamedAt;
    this.app.changed();
    await this.app.secureStore.relayDeclined.save(this.#declined);
  }

  /** The relay may only be in trouble, so it is asked again. */
  noteUnknown(): void {
    const { connection, log } = this.app;
    log("lifecycle", "account_gone_unproven");
    this.isUnknown = true;
    this.app.changed();
    connection.connectLater();
  }

  /** The relay has another account for these keys than before, which the user's friends don't know. */
  get hasBegunAnew(): boolean {
    const { relayAccountId } = this.app;
    const isNews = this.#toldOf.length > 0 && !!relayAccountId && !this.#toldOf.includes(relayAccountId);
    return isNews && this.#hasPeople;
  }

  /** The relay has let these keys in. Call it before the account is kept, so that a kill in between hides nothing from the user. */
  async noteAccount(accountId: string): Promise<void> {
    this.isUnknown = false;
    const { log, secureStore, storeBoot } = this.app;
    const before = await secureStore.accountId.read();
    if (!before || before === accountId) return;
    log("relay", "account_changed");
    await this.app.announceAtOnce("accountReplaced");
    // This cursor counts the notices of the other account.
    await secureStore.noticeCursor.remove();
    // Who has nobody here yet misses nothing. While the chats can't be read, nobody knows.
    if (this.#toldOf.length > 0 || this.#hasPeople || !storeBoot.isOpen) await this.#tellOf(before);
  }

  /** Whether the user had this account at another relay, or at one that has lost it. */
  isFormer(account: string): boolean {
    return this.#toldOf.includes(account) && account !== this.app.relayAccountId;
  }

  /** The user has read of the new account. */
  async dismissNews(): Promise<void> {
    const { relayAccountId } = this.app;
    if (relayAccountId) await this.#tellOf(relayAccountId);
  }

  /** Asks the relay once more. Gives what the user is told when it still doesn't let the account in. */
  async tryAgain(): Promise<string | undefined> {
    const { connection } = this.app;
    await connection.connectChannel();
    if (connection.relayStatus === "registered") return undefined;
    return "The relay doesn’t let this account in yet. Velmura keeps asking.";
  }

  /** The relay makes a new account for the same words, and the chats stay. It may know the old one again by now. */
  async beginAnew(): Promise<string | undefined> {
    if (!this.isUnknown) return undefined;
    // Without a token the relay is asked by the keys alone, also when this is cut off here.
    await this.app.secureStore.token.remove();
    return this.tryAgain();
  }

  get #hasPeople(): boolean {
    const { contacts, conversations } = this.app;
    return conversations.all.some(
      ({ contact }) => !isForNotes(contact) && !contacts.isOfficial(contact.accountId),
    );
  }

  async #tellOf(account: string): Promise<void> {
    this.#toldOf = [...new Set([...this.#toldOf, account])];
    this.app.changed();
    await this.app.secureStore.accountsToldOf.keep([...this.#toldOf]);
  }
}

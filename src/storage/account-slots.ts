import { randomLetters } from "#crypto/primitives/primitives.ts";
import { logError } from "#platform/log-error.ts";
import type { Platform } from "#platform/platform.ts";
import { type AccountEntry, decodeAccounts, encodeAccounts } from "./account-entry.ts";
import { GlobalStore } from "./global-store.ts";
import { textSet } from "./stored-value.ts";

/** Leaves out characters that are easily misread. */
const slotLetters = "abcdefghjkmnpqrstuvwxyz23456789";

/** Where everything lies that is kept while nobody is signed in. */
export const signedOut = "out";

/**
 * The accounts that live side by side on this computer. Each has a slot, under whose name its keys, files and history
 * lie apart from those of the others.
 */
export class AccountSlots {
  /** In the order in which they were first remembered. */
  entries: readonly AccountEntry[] = [];
  /** The one that the computer is set to. */
  activeSlot = "";
  signedIn = true;
  /** The accounts that are being taken off this computer. What an interruption left of them goes with the next start. */
  leaving: ReadonlySet<string> = new Set();

  #store: GlobalStore;

  constructor(
    private readonly platform: Pick<Platform, "clock" | "log" | "secrets">,
    flavour: string,
  ) {
    this.#store = new GlobalStore(platform.secrets, flavour);
  }

  /**
   * Fails when the key store can't be read: taking that for a computer without accounts would sign somebody in, and
   * the next change would write over the list.
   */
  async load(): Promise<void> {
    const [accounts, activeSlot = "", signedIn, leaving] = await Promise.all([
      this.#store.read("accounts"),
      this.#store.read("active_slot"),
      this.#store.read("signed_in"),
      this.#store.read("leaving"),
    ]);
    this.leaving = textSet.decode(leaving);
    try {
      this.entries = accounts ? decodeAccounts(accounts) : [];
      this.activeSlot = activeSlot;
      this.signedIn = signedIn !== "0";
    } catch (error) {
      logError(this.platform.log, "accounts_bad", error);
      this.entries = [];
      this.activeSlot = "";
      this.signedIn = true;
    }
  }

  /** Whose files and keys are open, or will be with the next start. */
  get scope(): string {
    return this.signedIn ? this.activeSlot : signedOut;
  }

  /**
   * When nobody is signed in and no account is left to choose, switches to a fresh slot: a new account can't begin
   * in the signed-out one.
   */
  async slotToOpen(): Promise<string> {
    // If this can't be saved, no new account could be saved either, so the signed-out slot will do.
    if (!this.signedIn && !this.showChooser) await this.setActive(this.newSlot(), true).catch(() => {});
    return this.scope;
  }

  /** The start lets people choose who they are. */
  get showChooser(): boolean {
    return !this.signedIn && this.entries.length > 0;
  }

  newSlot(): string {
    return `a${randomLetters(slotLetters, 6)}`;
  }

  /** Only records the choice. The open account stays open until `Program.restart`. */
  async setActive(slot: string, signedIn: boolean): Promise<void> {
    // In this order: else a full disk could leave the former account signed in, which nobody has proved to be theirs.
    await this.#store.write("active_slot", slot);
    await this.#store.write("signed_in", signedIn ? "1" : "0");
    this.activeSlot = slot;
    this.signedIn = signedIn;
  }

  /** Keeps what was known of the account and isn't given anew. */
  async remember(account: Omit<AccountEntry, "at">): Promise<void> {
    const known = this.entries.find(({ slot }) => slot === account.slot);
    const entry: AccountEntry = {
      slot: account.slot,
      handle: account.handle ?? known?.handle,
      accountId: account.accountId ?? known?.accountId,
      at: known?.at || this.platform.clock.now(),
      orgId: account.orgId ?? known?.orgId,
      orgName: account.orgName ?? known?.orgName,
    };
    if (known && encodeAccounts([known]) === encodeAccounts([entry])) return;
    await this.#save(
      known ? this.entries.map((one) => (one === known ? entry : one)) : [...this.entries, entry],
    );
  }

  /** Marks an account for erasure, so that the next start finishes the job if it is interrupted. */
  async startLeaving(slot: string): Promise<void> {
    if (!this.leaving.has(slot)) await this.#setLeaving([...this.leaving, slot]);
  }

  /** Removes the mark, so that what is stored in this slot from now on is kept. */
  async stopLeaving(slot: string): Promise<void> {
    if (this.leaving.has(slot)) await this.#setLeaving([...this.leaving].filter((one) => one !== slot));
  }

  forget(slot: string): Promise<void> {
    return this.#save(this.entries.filter((entry) => entry.slot !== slot));
  }

  /** An organisation that waits for the next new account. */
  orgPending(): Promise<string | undefined> {
    return this.#store.read("org_pending");
  }

  setOrgPending(pending: string | undefined): Promise<void> {
    return this.#store.write("org_pending", pending);
  }

  async #setLeaving(slots: string[]): Promise<void> {
    const leaving = new Set(slots);
    await this.#store.write("leaving", slots.length > 0 ? textSet.encode(leaving) : undefined);
    this.leaving = leaving;
  }

  async #save(entries: readonly AccountEntry[]): Promise<void> {
    const before = this.entries;
    this.entries = entries;
    try {
      await this.#store.write("accounts", encodeAccounts(entries));
    } catch (error) {
      if (this.entries === entries) this.entries = before;
      throw error;
    }
  }
}

import { asInteger, asText } from "#core/json.ts";
import { Serial } from "#core/serial.ts";
import { b64u } from "#crypto/primitives/encoding.ts";
import { randomBytes } from "#crypto/primitives/primitives.ts";
import { walletOf } from "#crypto/zidure/zidure-keys.ts";
import { changeFor, mostCoins, mostVelm } from "#records/zidure/velm.ts";
import { EchoApiError } from "../service/echo-api-error.ts";
import { errText } from "../service/error-texts.ts";
import { refusalText } from "../service/refusal-texts.ts";
import type { VelmInfo } from "../service/velm-calls.ts";
import { Keeper } from "../state/kept-document.ts";
import { entriesOf } from "../state/kept-forms.ts";
import { allRecords, ownChoice } from "../state/merging-forms.ts";
import { coinOf, type VelmCoin } from "../state/v4-records.ts";
import { blindsFor, type CoinRequest, coinRequestOf, nameOf, signedCoins } from "./new-coins.ts";

/** A coin as it travels. Its message says what it is worth. */
export type SentCoin = Pick<VelmCoin, "m" | "s">;

/** Refusals of requests that were never carried out. */
const neverPaid = ["funds", "bad_amount", "bad_request"];

/**
 * The user's Velm: a balance at the service, which knows it by a random id alone, and loose coins on their way to a
 * community or back. Whatever is asked can be asked again, so an answer that got lost costs nothing.
 */
export class Wallet extends Keeper {
  /** What the service says of Velm, as last loaded. */
  velmInfo: VelmInfo | undefined;

  readonly #id = this.document.keep<string | undefined>("wallet", {
    empty: () => undefined,
    take: (stored, present) => present ?? asText(stored),
    write: (id) => id,
  });
  /** Wallets that backups have brought, until their Velm have moved over, and those that the account had before new words. */
  readonly #others = this.document.keep<readonly string[]>("wallets", {
    empty: () => [],
    take: (stored, present, { document }) => {
      const all = new Set([
        ...present,
        ...entriesOf(stored, asText),
        ...entriesOf([document.wallet], asText),
      ]);
      return [...all].filter((id) => id !== this.id);
    },
    write: (ids) => (ids.length > 0 ? ids : undefined),
  });
  readonly #balance = this.document.keep("balance", ownChoice(0, asInteger));
  readonly #loose = this.document.keep(
    "loose",
    allRecords((one) => one.m, coinOf),
  );
  readonly #requests = this.document.keep("coins_due", allRecords(nameOf, coinRequestOf));
  /** Coins that the service doesn't take for any, such as those of another relay. They stay, and aren't spent. */
  readonly #odd = this.untilLock(new Set<string>());
  /** One at a time, so that no coin is in two hands. */
  readonly #turns = new Serial();

  /** An answer for which the user has paid may still be due, and Velm may have yet to move over. */
  override joined(): void {
    if (this.#requests.value.length + this.#others.value.length > 0)
      this.app.aside("velm_refresh_fail", this.refreshBalance());
  }

  /** Gives the wallet a new id after a move: whoever still has the former keys may know the one that it had with them. */
  override async keysLeft(): Promise<void> {
    if (this.id === undefined) return;
    await this.#ownId();
    this.app.aside("velm_refresh_fail", this.refreshBalance());
  }

  get id(): string | undefined {
    return this.#id.value;
  }

  get balance(): number {
    return this.#balance.value;
  }

  get loose(): readonly VelmCoin[] {
    return this.#loose.value;
  }

  get paidOpen(): boolean {
    return this.velmInfo?.paidOpen ?? false;
  }

  get walletOpen(): boolean {
    return this.velmInfo?.walletOpen ?? false;
  }

  async loadVelmInfo(): Promise<void> {
    await this.#quietly(async () => {
      this.velmInfo = await this.#api.velmInfo();
      this.app.changed();
    });
  }

  /** Asks for the balance, once all that is on its way to it has arrived. */
  refreshBalance(): Promise<void> {
    return this.#turns.run(async () => {
      if (this.id !== undefined) await this.#quietly(() => this.#ownId());
      await this.#quietly(() => this.#collect());
      for (const other of this.#others.value) await this.#quietly(() => this.#empty(other));
      await this.#quietly(() => this.#deposit(this.#good));
      const { id } = this;
      if (id) await this.#quietly(async () => this.#learn(await this.#api.velmBalance(id)));
    });
  }

  /**
   * Hands coins worth this much to `spend`, and nobody else has them until that is done. Gives what the user is told when
   * it is refused; then the coins go back into the wallet. Any other failure of `spend` reaches the caller: the coins may
   * have been taken, and the next refresh finds out. `spend` can't use the wallet itself, which waits for it.
   *
   *     const refusal = await app.zidure.wallet.coinsFor(price, (coins) => join(community, coins));
   */
  coinsFor(
    amount: number,
    spend: (coins: readonly SentCoin[]) => Promise<unknown>,
  ): Promise<string | undefined> {
    return this.#turns.run(async () => {
      let coins: readonly VelmCoin[];
      try {
        coins = await this.#gather(amount);
      } catch (error) {
        return this.#refusal(error);
      }
      try {
        await spend(coins.map(sent));
      } catch (error) {
        if (!(error instanceof EchoApiError)) throw error;
        this.app.aside("velm_deposit_fail", this.depositLoose());
        return errText(error.code);
      }
      this.#drop(coins);
      this.#keep();
      return undefined;
    });
  }

  /** Coins that are worth this much once somebody has paid for them and the service has signed them. */
  async newCoins(amount: number): Promise<CoinRequest["coins"]> {
    // Only an open wallet has keys.
    if (!this.walletOpen) await this.loadVelmInfo();
    return blindsFor(this.velmInfo, amount);
  }

  /** Takes coins that a community has given back. They are on the disk before it returns. */
  async receive(coins: readonly VelmCoin[]): Promise<void> {
    this.#add(coins);
    await this.document.stored();
    this.app.aside("velm_deposit_fail", this.depositLoose());
  }

  /** Puts all loose coins back into the wallet. */
  depositLoose(): Promise<void> {
    return this.#turns.run(() => this.#quietly(() => this.#deposit(this.#good)));
  }

  /** Adds what a code is worth. Gives what went wrong, if anything did. */
  async redeemTopup(typed: string): Promise<string | undefined> {
    const code = typed.trim();
    if (!code.startsWith("velm1.")) return "That is not a Velm code.";
    return await this.#turns.run(async () => {
      try {
        this.#learn(await this.#api.velmTopup(await this.#ownId(), code));
        this.app.log("echo", "v4_velm_topup");
        return undefined;
      } catch (error) {
        const texts = { used: "That code was already used.", bad_topup: "That code is not valid." };
        return this.#refusal(error, texts);
      }
    });
  }

  get #api() {
    return this.app.zidure.access.velmApi;
  }

  /** Loose coins where there are fitting ones, and new ones for the rest. */
  async #gather(amount: number): Promise<VelmCoin[]> {
    // An earlier try may have paid for coins that never came.
    await this.#collect();
    const wanted = changeFor(amount);
    if (amount > 0 && wanted.length === 0) throw new EchoApiError("funds", 402);
    const pool = this.#good;
    const found: VelmCoin[] = [];
    let missing = 0;
    for (const worth of wanted) {
      const at = pool.findIndex(({ d }) => d === worth);
      if (at >= 0) found.push(...pool.splice(at, 1));
      else missing += worth;
    }
    if (missing === 0) return found;
    // Coins that don't fit may be just what the balance lacks.
    if (missing > this.balance) await this.#deposit(pool);
    return [...found, ...(await this.#withdraw(this.#idOrNew(), missing))];
  }

  async #withdraw(wallet: string, amount: number): Promise<VelmCoin[]> {
    const request = { wallet, coins: await this.newCoins(amount) };
    this.#requests.value = [...this.#requests.value, request];
    try {
      await this.document.stored();
    } catch (error) {
      this.#replace(request, undefined);
      throw error;
    }
    return await this.#ask(request, { isNew: true });
  }

  /** Makes a request that is on the disk. */
  async #ask(request: CoinRequest, { isNew = false } = {}): Promise<VelmCoin[]> {
    const blinded = request.coins.map(({ b, d }) => ({ d, b }));
    try {
      const { balance, sigs } = await this.#api.velmWithdraw(request.wallet, blinded);
      if (request.wallet === this.id) this.#balance.value = balance ?? this.balance;
      return this.#keepSigned(request, sigs);
    } catch (error) {
      // Once an answer has been lost, only some refusals tell that nothing was paid.
      const isUnpaid =
        error instanceof EchoApiError && (isNew ? error.status < 500 : neverPaid.includes(error.code));
      if (isUnpaid) {
        this.#replace(request, undefined);
        this.#keep();
      }
      throw error;
    }
  }

  /** Keeps every good coin of an answer. Until that is on the disk, the request there can bring them back. */
  #keepSigned(request: CoinRequest, signatures: readonly (string | undefined)[]): VelmCoin[] {
    const { coins, rest } = signedCoins(request, signatures);
    this.#add(coins);
    this.#replace(request, rest);
    this.#keep();
    if (rest) throw new EchoApiError("sign_failed", 500);
    return coins;
  }

  /** Makes requests again whose answers never came. */
  async #collect(): Promise<void> {
    for (const request of this.#requests.value) {
      try {
        await this.#ask(request);
      } catch (error) {
        // What the service refuses or can't sign holds nothing else up.
        if (!(error instanceof EchoApiError)) throw error;
        this.app.log("echo", "velm_coins_due", { why: error.code });
      }
    }
  }

  /** Moves the Velm of another wallet over as coins. One with more than a request can move is emptied by and by. */
  async #empty(other: string): Promise<void> {
    const balance = await this.#api.velmBalance(other);
    if (balance) await this.#withdraw(other, Math.min(balance, mostVelm));
    // Former keys' wallets are asked again and again: with an older copy of the relay's files, the Velm are back there.
    if (this.app.formerKeys.all.length > 0 || balance === undefined || balance > mostVelm) return;
    this.#others.value = this.#others.value.filter((id) => id !== other);
    this.#keep();
  }

  /** Pays coins in. The service refuses all if one was spent already: then they go one by one, and only that one is dropped. */
  async #deposit(coins: readonly VelmCoin[]): Promise<void> {
    if (coins.length > mostCoins) {
      await this.#deposit(coins.slice(0, mostCoins));
      return await this.#deposit(coins.slice(mostCoins));
    }
    if (coins.length === 0) return;
    try {
      const balance = await this.#api.velmDeposit(await this.#ownId(), coins.map(sent));
      this.#drop(coins);
      this.#learn(balance);
    } catch (error) {
      const why = error instanceof EchoApiError ? error.code : "";
      if (why !== "spent" && why !== "bad_coin") throw error;
      if (coins.length > 1) {
        for (const coin of coins) await this.#deposit([coin]);
      } else if (why === "spent") {
        this.#drop(coins);
        this.#keep();
      } else for (const { m } of coins) this.#odd.add(m);
    }
  }

  /** On the disk before anybody hears of it: whatever a wallet is given would be lost with its id. */
  async #ownId(): Promise<string> {
    const id = this.#idOrNew();
    await this.document.stored();
    return id;
  }

  /** After a move to new words it comes of these, so that all devices find the same one. */
  #idOrNew(): string {
    const { formerKeys, zidure } = this.app;
    const keys = zidure.keys.echoSecret;
    if (!this.document.isOpen || !keys) throw new Error("the wallet is locked");
    const { id = b64u(randomBytes(32)) } = this;
    const present = formerKeys.all.length > 0 ? walletOf(keys) : id;
    this.#others.value = [...new Set(this.#others.value).add(id)].filter((one) => one !== present);
    this.#id.value = present;
    return present;
  }

  get #good(): VelmCoin[] {
    return this.loose.filter(({ m }) => !this.#odd.has(m));
  }

  /** A request that was made again, or that a backup has brought, gives coins that may be here already. */
  #add(coins: readonly VelmCoin[]): void {
    const known = new Set(this.loose.map(({ m }) => m));
    this.#loose.value = [...this.loose, ...coins.filter(({ m }) => !known.has(m))];
  }

  #drop(coins: readonly VelmCoin[]): void {
    const gone = new Set(coins.map(({ m }) => m));
    this.#loose.value = this.loose.filter(({ m }) => !gone.has(m));
  }

  #replace(request: CoinRequest, by: CoinRequest | undefined): void {
    const name = nameOf(request);
    this.#requests.value = this.#requests.value.flatMap((one) => (nameOf(one) === name ? (by ?? []) : one));
  }

  #learn(balance: number | undefined): void {
    this.#balance.value = balance ?? this.balance;
    this.#keep();
  }

  #keep(): void {
    this.app.changed();
    this.document.save();
  }

  #refusal(error: unknown, texts: Readonly<Record<string, string>> = {}): string {
    return refusalText(this.app, error, texts, errText);
  }

  /** For what nobody waits for, and what is tried again anyway. */
  async #quietly(work: () => Promise<unknown>): Promise<void> {
    try {
      await work();
    } catch (error) {
      this.#refusal(error);
    }
  }
}

function sent({ m, s }: VelmCoin): SentCoin {
  return { m, s };
}

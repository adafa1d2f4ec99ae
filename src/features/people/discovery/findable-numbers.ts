import type { CountryCode } from "libphonenumber-js";
import * as v from "valibot";
import { Family } from "#core/family.ts";
import { Serial } from "#core/serial.ts";
import { keyFingerprint } from "#crypto/discovery/blind-rsa.ts";
import { sealBox3 } from "#crypto/discovery/number-box.ts";
import { b64u, toHex } from "#crypto/primitives/encoding.ts";
import { sha256 } from "#crypto/primitives/primitives.ts";
import { DiscoveryBudget } from "#net/api/relay-errors.ts";
import type { Timer } from "#platform/clock.ts";
import { countryOf } from "#platform/country.ts";
import { errorKind } from "#platform/log-text.ts";
import { isFullDisk } from "#platform/platform.ts";
import { diskIsFull } from "#ui/attempt.ts";
import type { Words } from "#ui/language/lang.ts";
import { tokensFor } from "./tokens-for.ts";

/** An account can be found by two numbers, each with a beacon in its own slot. */
export type Slots = readonly [string | undefined, string | undefined];

const numberAt = v.nullable(v.pipe(v.string(), v.maxLength(32)));
const tokenAt = v.nullable(v.pipe(v.string(), v.maxLength(1024)));
/** What the user's devices share: both slots, and the relay's key under which their tokens were made. */
export const findableAt = v.object({
  numbers: v.tuple([numberAt, numberAt]),
  tokens: v.tuple([tokenAt, tokenAt]),
  key: v.nullable(v.pipe(v.string(), v.maxLength(256))),
});
type FindableAt = v.InferOutput<typeof findableAt>;

const boxVersion = 3;
/** In its place while the relay may have other beacons than are known here: its answer got lost, or the window was closed. */
const unconfirmedBoxes = 0;
/** After joining, what has waited for this device gets so long to come. */
const catchingUp = 5000;
export const notConnected = "Not connected yet — try again in a moment.";
export const unreachable = "Could not reach the relay — check the connection and try again.";
const unconfirmed = "The relay did not confirm — try again.";

/** The numbers by which others can find the user. The relay has a beacon for each, and never the number. */
export class FindableNumbers extends Family {
  #numbers: Slots = [undefined, undefined];
  #asked = false;
  #due = false;
  /** One change at a time, or a republication could put back what the user has just withdrawn. */
  readonly #turns = new Serial();
  #rebox: Timer | undefined;

  override async load(): Promise<void> {
    const { secureStore } = this.app;
    this.#numbers = await secureStore.readDiscNumbers();
    this.#asked = await secureStore.discAsked.read();
  }

  override joined(): void {
    this.#reboxSoon();
  }

  override storeOpened(): void {
    this.#reboxSoon();
  }

  get discoveryNumbers(): Slots {
    return this.#numbers;
  }

  get discoveryOwnNumbers(): string[] {
    return this.#numbers.filter((number) => number !== undefined);
  }

  get discoveryOn(): boolean {
    return this.discoveryOwnNumbers.length > 0;
  }

  /** The tour has just ended, and the user has yet to say whether they want to be found. */
  get discoveryDue(): boolean {
    return this.#due && !this.#asked;
  }

  noteTourEnded(): void {
    this.#due = true;
  }

  async markDiscoveryAsked(): Promise<void> {
    if (this.#asked) return;
    this.#asked = true;
    this.app.changed();
    await this.app.secureStore.discAsked.keep(true);
  }

  async discoveryRegion(): Promise<CountryCode> {
    const { regionOf } = await import("./phone-numbers.ts");
    return regionOf(this.discoveryOwnNumbers[0], countryOf(this.app.program.platform.device));
  }

  /** The tokens by which a hello tells whom it is from. */
  async myTokens(): Promise<string[]> {
    return (await this.app.secureStore.readDiscMyTokensBySlot()).filter((token) => token !== undefined);
  }

  /** Another device, or an earlier installation, may have published one. Nothing when the relay doesn't say. */
  hasBeacon(): Promise<boolean | undefined> {
    return this.#askForBeacon().catch(() => undefined);
  }

  /** Gives what went wrong. What the relay has confirmed until then holds, and is stored. */
  setDiscoveryNumbers(wanted: Slots): Promise<Words | undefined> {
    return this.#turns.run(async () => {
      const before = JSON.stringify(this.#numbers);
      const refusal = await this.#tryPublish(wanted);
      if (refusal === undefined || JSON.stringify(this.#numbers) !== before) await this.#tellOthers();
      if (refusal !== undefined) this.#reboxSoon();
      return refusal;
    });
  }

  /** Withdraws all beacons of the account. Gives what went wrong. */
  disableDiscovery(): Promise<Words | undefined> {
    return this.#turns.run(async () => {
      if (!this.app.relayAccountId) return "Not connected — try again in a moment.";
      try {
        const isConfirmed = await this.app.relay.deleteBeacon().catch(() => false);
        // Where only the answer was lost, the user would read for good that people can find them.
        if (!isConfirmed && (await this.#askForBeacon())) return unconfirmed;
        await this.app.book.decided("numbers", "", null, async () => {
          for (const slot of [0, 1]) await this.#note(slot);
        });
        this.app.log("discovery", "beacon_off");
        return undefined;
      } catch {
        return unreachable;
      }
    });
  }

  /** Nothing while the user can't be found. */
  async shared(): Promise<FindableAt | undefined> {
    const { secureStore } = this.app;
    if (!this.discoveryOn) return undefined;
    const [first, second] = await secureStore.readDiscMyTokensBySlot();
    const key = (await secureStore.discKeyFp.read()) ?? null;
    const [one, other] = this.#numbers;
    return { numbers: [one ?? null, other ?? null], tokens: [first ?? null, second ?? null], key };
  }

  /** As another device of the user has published it. */
  follow(shared: FindableAt | null): Promise<void> {
    return this.#turns.run(async () => {
      const { book, identity, secureStore } = this.app;
      // The user may have decided otherwise while this waited for its turn.
      if (JSON.stringify(book.last("numbers", "")?.value ?? null) !== JSON.stringify(shared)) return;
      const slots = ([first = null, second = null]: readonly (string | null)[] = []): Slots => [
        first ?? undefined,
        second ?? undefined,
      ];
      await secureStore.saveDiscNumbers(slots(shared?.numbers));
      await secureStore.saveDiscMyTokensBySlot(slots(shared?.tokens));
      this.#numbers = slots(shared?.numbers);
      if (shared?.key) {
        await secureStore.discKeyFp.keep(shared.key);
        await secureStore.discBoxV.keep(boxVersion);
        if (identity) await secureStore.discKnock.keep(toHex(sha256(identity.knockKeyPair().pub)));
      }
      await this.markDiscoveryAsked();
      this.app.changed();
    });
  }

  async #askForBeacon(): Promise<boolean> {
    return (await this.app.relay.beacons(Number.MAX_SAFE_INTEGER)).mine;
  }

  async #tellOthers(): Promise<void> {
    await this.app.book.decided("numbers", "", (await this.shared()) ?? null);
  }

  async #tryPublish(wanted: Slots): Promise<Words | undefined> {
    if (wanted[0] && wanted[0] === wanted[1])
      return "Both are the same number — pick one, or type the second.";
    try {
      return await this.#publish(wanted);
    } catch (error) {
      if (error instanceof DiscoveryBudget) return "Daily limit reached — try again tomorrow.";
      if (isFullDisk(error)) return diskIsFull;
      this.app.log("discovery", "beacon_fail", { why: errorKind(error) });
      return unreachable;
    }
  }

  async #publish(wanted: Slots): Promise<Words | undefined> {
    const { identity, log, relay, relayAccountId, secureStore } = this.app;
    if (!identity || !relayAccountId) return notConnected;
    const knockPub = identity.knockKeyPair().pub;
    const numbers = wanted.filter((number) => number !== undefined);
    const key = numbers.length > 0 ? await relay.discoveryKey() : undefined;
    const secrets = key ? await tokensFor(this.app, key, numbers) : [];
    // Nothing is published that a kill would hide from the user.
    await secureStore.discBoxV.save(unconfirmedBoxes);

    // A slot that is to be empty is cleared also when it seems so here: another device may have filled it, or an answer
    // was lost. And a number that moves leaves its slot first, since the relay refuses it in both.
    for (const [slot, number] of [...this.#numbers].entries()) {
      const moves = number !== undefined && number !== wanted[slot] && wanted.includes(number);
      if (wanted[slot] && !moves) continue;
      if (!(await relay.deleteBeacon(slot))) return unconfirmed;
      await this.#note(slot);
      log("discovery", "beacon_off", { slot });
    }
    for (const [at, number] of numbers.entries()) {
      const slot = wanted.indexOf(number);
      const secret = secrets[at];
      if (!secret) return "Could not derive your fingerprint — try again.";
      const why = await relay.putBeaconAt(
        secret.token,
        b64u(sealBox3(secret.boxKey, knockPub, relayAccountId)),
        slot,
      );
      log("discovery", why ? "beacon_refused" : "beacon_on", { slot, why });
      if (why) return refusalOf(why, number);
      await this.#note(slot, number, secret.token);
    }

    await secureStore.discBoxV.keep(boxVersion);
    await secureStore.discKnock.keep(toHex(sha256(knockPub)));
    if (key) await Promise.all([secureStore.discKeyFp.keep(keyFingerprint(key)), this.markDiscoveryAsked()]);
    return undefined;
  }

  /** Stores what the relay has just confirmed for a slot. */
  async #note(slot: number, number?: string, token?: string): Promise<void> {
    const { secureStore } = this.app;
    const put = ([first, second]: Slots, value?: string): Slots =>
      slot === 0 ? [value, second] : [first, value];
    const tokens = put(await secureStore.readDiscMyTokensBySlot(), token);
    this.#numbers = put(this.#numbers, number);
    this.app.changed();
    await Promise.all([
      secureStore.saveDiscNumbers(this.#numbers),
      secureStore.saveDiscMyTokensBySlot(tokens),
    ]);
  }

  /** Only once all is read that has waited: another device of the user may have turned a number off. */
  #reboxSoon(): void {
    const { clock, connection, incoming, storeBoot } = this.app;
    this.#rebox?.stop();
    if (!connection.channelJoined || !storeBoot.isOpen) return;
    this.#rebox = clock.after(catchingUp, () => {
      if (incoming.isBehind) return this.#reboxSoon();
      this.app.aside(
        "rebox_fail",
        this.#turns.run(() => this.#reboxDiscoveryOnce()),
      );
    });
  }

  /** No decision of the user: their other devices find out by themselves, and one of them may have decided otherwise. */
  async #reboxDiscoveryOnce(): Promise<void> {
    const why = await this.#reboxWhy();
    if (why)
      this.app.log("discovery", "rebox", { ok: (await this.#tryPublish(this.#numbers)) === undefined, why });
  }

  /** What has changed since the beacons were written, so that they no longer work. */
  async #reboxWhy(): Promise<string | undefined> {
    const { identity, relay, secureStore } = this.app;
    const version = await secureStore.discBoxV.read();
    if (version === unconfirmedBoxes) return "unconfirmed";
    if (!this.discoveryOn) return undefined;
    if (version !== boxVersion) return version === 2 ? "box_v2" : "box_v1";
    const known = await secureStore.discKnock.read();
    if (identity && known !== toHex(sha256(identity.knockKeyPair().pub))) return "knock";
    const key = await relay.discoveryKey().catch(() => undefined);
    return key && keyFingerprint(key) !== (await secureStore.discKeyFp.read()) ? "key" : undefined;
  }
}

function refusalOf(code: string, number: string): Words {
  if (code === "same_number") return ["{0} is already discoverable on this account.", number];
  if (code !== "number_claimed") return "The relay refused the beacon — try again.";
  return [
    "{0} is already findable on as many Velmura accounts as one number can be. Turn it off on one of them first, then try again.",
    number,
  ];
}

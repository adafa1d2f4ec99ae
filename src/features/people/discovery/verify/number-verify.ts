import { minute } from "#core/durations.ts";
import { Family } from "#core/family.ts";
import { asText, readTime } from "#core/json.ts";
import { readBase64 } from "#crypto/primitives/encoding.ts";
import { InVerifyRefused } from "#net/api/relay-errors.ts";
import type { Timer } from "#platform/clock.ts";
import { countryOf } from "#platform/country.ts";
import { errorText } from "#platform/log-text.ts";
import type { SimState } from "#platform/platform.ts";

const tenMinutes = 10 * minute;
/** While the relay keeps this device out, so that it gets in when the rule is lifted. */
const askAgainEvery = minute;

type Info = Record<string, unknown>;

/** What the user is to send by SMS, and where to. */
export interface VerifyCode {
  readonly number: string;
  readonly body: string;
  readonly expiresAt: number | undefined;
}

/** Where the law asks for it, a relay lets an account in only once it has proved a mobile number by one SMS. */
export class NumberVerify extends Family {
  #info: Info | undefined;
  /** Questions are numbered, since an answer may be overtaken by that to a later one. */
  #lastAsked = 0;
  #lastAnswered = 0;
  #indiaHint = false;
  #refreshedAt = Number.NEGATIVE_INFINITY;
  /** Runs while messaging is held. */
  #held: Timer | undefined;
  #refusedAt = Number.NEGATIVE_INFINITY;
  #escrowPub: Uint8Array | undefined;
  #escrowPubTriedAt = Number.NEGATIVE_INFINITY;

  override joined(): void {
    this.#release();
    void this.refreshNumberVerify("joined");
  }

  /** Nothing is sent or received until the number is verified. */
  get verifyHeld(): boolean {
    return this.#held !== undefined;
  }

  /** The device looks Indian. */
  get indiaHint(): boolean {
    return this.#indiaHint;
  }

  get inVerifyState(): string {
    return asText(this.#info?.state) ?? "none";
  }

  get inSealCeremony(): boolean {
    return this.#info?.kind === "ceremony";
  }

  get isRequired(): boolean {
    return this.#info?.required === true;
  }

  /** Texts that say "no phone number" then say what becomes of it. */
  get indiaWords(): boolean {
    return this.#indiaHint && this.#isInForce;
  }

  get showNumberVerifyCard(): boolean {
    const isDue = this.#isInForce && !this.verifyHeld && this.inVerifyState !== "verified";
    return isDue && (this.#indiaHint || this.isRequired);
  }

  /** The relay has refused to let this device in without a number. */
  noteRefused(): void {
    if (this.verifyHeld) return;
    this.#hold("held");
    const now = this.app.clock.now();
    // A status that ends the hold leads to a join. If that is refused too, asking again at once would never end.
    if (now - this.#refusedAt < askAgainEvery) return;
    this.#refusedAt = now;
    void this.refreshNumberVerify("held", { force: true });
  }

  /** Never fails. */
  async refreshNumberVerify(why: string, { force = false } = {}): Promise<void> {
    const { clock, ended, log, quiet } = this.app;
    if (quiet.decoyActive || (!force && clock.now() - this.#refreshedAt < tenMinutes)) return;
    this.#refreshedAt = clock.now();
    try {
      await this.#refresh(why);
    } catch (error) {
      if (!ended.aborted) log("in_verify", "status_fail", { e: errorText(error) });
    }
  }

  /** For the terms, which are read before there is an account. */
  async refreshIndiaHint(): Promise<void> {
    if (this.app.quiet.decoyActive) return;
    await this.#readSim();
    // Only an Indian device's wording depends on it, and nobody else needs to contact a relay before they have agreed.
    const health = this.#indiaHint && !this.#info ? await this.app.relay.inVerifyHealth() : undefined;
    if (health) this.#info ??= { mode: health.mode, kind: health.kind, state: "none" };
    this.app.changed();
  }

  /** Gives a code, or what went wrong; nothing when the number is verified already. */
  async startNumberVerify(): Promise<VerifyCode | string | undefined> {
    const { clock, connection, devices, log, relay, relayAccountId } = this.app;
    if (!relayAccountId) return "Not connected to Velmura yet. Try again in a moment.";
    try {
      const answer = await relay.inVerifyStart(devices.deviceId);
      if (answer.state === "verified") return void (await this.refreshNumberVerify("start", { force: true }));
      const number = asText(answer.number ?? this.#info?.number) ?? "";
      const body = asText(answer.body) ?? "";
      // The number becomes part of a link.
      if (!/^\+?\d{3,15}$/.test(number) || !body || body.length > 160)
        throw new RangeError("no code to send");
      log("in_verify", "code_issued");
      const ends = readTime(answer.expires_at);
      // By the clock here, which may be hours off.
      return { number, body, expiresAt: ends && ends + clock.now() - connection.toldByRelay };
    } catch (error) {
      const refusal = error instanceof InVerifyRefused ? error.message : undefined;
      if (refusal) log("in_verify", "code_refused", { r: refusal });
      else log("in_verify", "code_fail", { e: errorText(error) });
      if (refusal === "too_many")
        return "That is three codes today. Try again tomorrow, or send the last code you were given.";
      if (refusal === "not_open") return "Number verification is not open yet. Nothing is blocked meanwhile.";
      return "Velmura could not get a code just now. Try again in a moment.";
    }
  }

  /**
   * The relay's key for what only a court may have opened. While it isn't known, it is asked for every ten minutes at most,
   * or `again` at once.
   */
  async ensureEscrowPub({ again = false } = {}): Promise<Uint8Array | undefined> {
    const { clock, relay } = this.app;
    const isEarly = !again && clock.steady() - this.#escrowPubTriedAt < tenMinutes;
    if (this.#escrowPub || isEarly) return this.#escrowPub;
    this.#escrowPubTriedAt = clock.steady();
    const pub = readBase64((await relay.inVerifyHealth())?.pub);
    if (pub?.length === 32) this.#escrowPub = pub;
    return this.#escrowPub;
  }

  get #isInForce(): boolean {
    return (asText(this.#info?.mode) ?? "off") !== "off";
  }

  async #refresh(why: string): Promise<void> {
    const { connection, devices, log, outgoing, relay, storeBoot } = this.app;
    const sim = await this.#readSim();
    const asked = ++this.#lastAsked;
    let info = await relay.inVerifyStatus(devices.deviceId);
    if (!info) return;
    const hasChanged = sim !== undefined && info.state === "verified" && (await this.#simChanged(sim));
    if (hasChanged) info = (await relay.inVerifyStatus(devices.deviceId)) ?? info;
    if (asked < this.#lastAnswered) return;
    this.#lastAnswered = asked;
    this.#info = info;
    log("in_verify", "status", { why, mode: asText(info.mode), state: this.inVerifyState });

    const holds = this.isRequired && this.inVerifyState !== "verified";
    const wasHeld = this.verifyHeld;
    if (holds && !wasHeld) this.#hold("held_by_status");
    if (!holds) this.#release();
    if ((holds && hasChanged) || (wasHeld && !holds)) connection.disconnect();
    if (wasHeld && !holds && storeBoot.isOpen) await connection.connectChannel();
    this.app.changed();
    const tagsOrigins = this.isRequired && this.#isInForce;
    outgoing.stamps.tagOrigins(tagsOrigins, tagsOrigins ? await this.ensureEscrowPub() : undefined);
  }

  /** Remembers the SIM that the number was verified with, and tells the relay when it is no longer there. */
  async #simChanged({ operator, present }: SimState): Promise<boolean> {
    const { log, relay, secureStore } = this.app;
    const known = await secureStore.inSim.read();
    if (known === undefined && present) await secureStore.inSim.save(operator);
    if (known === undefined || (present && known === operator)) return false;
    log("in_verify", "sim_changed", { present });
    if (await relay.inVerifySimChanged()) await secureStore.inSim.remove();
    return true;
  }

  /** Sets the India hint with it. */
  async #readSim(): Promise<SimState | undefined> {
    const { program, relayAccountId, secureStore } = this.app;
    const { device, telephony } = program.platform;
    const sim = await telephony?.simState().catch(() => undefined);
    const isIndianSim = sim !== undefined && (sim.country === "in" || /^40[456]/.test(sim.operator));
    this.#indiaHint =
      isIndianSim ||
      countryOf(device) === "IN" ||
      (await secureStore.readDataRegion(relayAccountId)) === "in";
    return sim;
  }

  #hold(event: string): void {
    const { clock, log, storeBoot } = this.app;
    this.#held = clock.every(askAgainEvery, async () => {
      if (storeBoot.isOpen) await this.refreshNumberVerify("held", { force: true });
    });
    log("in_verify", event);
    this.app.changed();
  }

  #release(): void {
    this.#held?.stop();
    this.#held = undefined;
  }
}

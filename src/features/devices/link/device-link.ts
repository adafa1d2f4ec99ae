import { Family } from "#core/family.ts";
import { readJsonObject } from "#core/json.ts";
import { type LinkedPayload, type LinkOffer, LinkRefusal, linkV3 } from "#crypto/devices/device-link.ts";
import { linkSeal } from "#crypto/devices/link-seal.ts";
import { b64u, fromBase64, fromUtf8 } from "#crypto/primitives/encoding.ts";
import { randomBytes, shaHex } from "#crypto/primitives/primitives.ts";
import { ProvisionTaken } from "#net/api/relay-errors.ts";
import { errorText } from "#platform/log-text.ts";
import { ownOffer } from "../certificates/own-cert.ts";
import { LinkFailure, uncheckable } from "./link-failure.ts";
import { codeFor, linkMark } from "./link-request.ts";
import { type Payload, takeOlderPayload, takePayload, takePayloadAgain } from "./take-payload.ts";

const seedMark = "|v2:";
const tagLength = 6;

interface LinkSession {
  readonly rid: string;
  readonly pk: string;
  readonly seed: string;
  /** Where the code's answer is left. */
  readonly relay: string;
}

/** `along`: at the relay for new accounts, to which the account has gone. Until it is linked there, this device stays at its own. */
export interface LinkWhere {
  readonly along?: boolean | undefined;
}

/** The new device's half of a link: it shows a code, and waits until a device with the words has answered it. */
export class DeviceLink extends Family {
  /** So often the relay was asked since the code is shown. */
  linkPolls = 0;
  /** Names the session on the screen and in the log. */
  linkTag: string | undefined;
  linkStatus: string | undefined;
  #session: LinkSession | undefined;
  /** The relay doesn't have this device's offer yet. */
  #offerRetry = false;
  #finishing: Promise<boolean> | undefined;

  /** The connection came by itself: after a start, or when the relay answers again. */
  override async joined(): Promise<void> {
    if (await this.#isLetIn()) await this.#finish();
  }

  /** This device belongs to an account, and that to it. */
  isDone({ along = false }: LinkWhere = {}): boolean {
    const { connection, onboarding, program } = this.app;
    if (along && connection.relayUrl !== program.build.relay) return false;
    return onboarding.onboarded && !connection.isLeftOut;
  }

  /** Six digits that the other device shows as well. */
  get linkCode(): string | undefined {
    return this.#session && codeFor(this.#session.rid, this.#session.pk);
  }

  /** Gives what the code says. Unless it is to be a `fresh` one, it is the same as last time. */
  async beginDeviceLink({
    fresh = false,
    along = false,
  }: LinkWhere & { fresh?: boolean } = {}): Promise<string> {
    const { connection, log, onboarding, program, secureStore } = this.app;
    // A sign-in may be under way. Without its keys, it would end in an account that can't be used.
    if (fresh) await onboarding.turns.run(() => this.#giveUp());
    if (this.isDone({ along })) throw new Error("this device has an account");
    const relay = along ? program.build.relay : connection.relayUrl;
    const [rid, seed] = fresh ? [] : ((await secureStore.linkSession.read()) ?? "").split(seedMark);
    if (rid && seed) {
      const session = { rid, seed, pk: linkSeal.publicOf(seed), relay };
      this.#open(session);
      log("device", "link_resume", { rid: this.linkTag });
      return codeOf(session, await this.#putLinkOffer(session));
    }
    const { pubB64: pk, seedB64 } = linkSeal.newKeyPair();
    const session = { rid: b64u(randomBytes(24)), pk, seed: seedB64, relay };
    this.#open(session);
    await secureStore.linkSession.save(session.rid + seedMark + seedB64);
    const ofp = await this.#putLinkOffer(session);
    log("device", "link_begin", { rid: this.linkTag, v: ofp ? 3 : 2 });
    return codeOf(session, ofp);
  }

  async #giveUp(): Promise<void> {
    if (!(await this.#isLetIn())) return;
    await this.app.onboarding.forgetLink();
    this.app.identity = undefined;
  }

  /** The code isn't shown any more. It is still good when it is shown again. */
  cancelDeviceLink(): void {
    this.#session = undefined;
    this.app.changed();
  }

  /** Looks once whether there is an answer. True when this device is part of the account; fails with a `LinkFailure`. */
  async pollDeviceLink(): Promise<boolean> {
    const { log } = this.app;
    const session = this.#session;
    if (!session) return false;
    this.linkPolls++;
    if (this.linkPolls === 1 || this.linkPolls % 10 === 0)
      log("device", "link_poll", { rid: this.linkTag, n: this.linkPolls });
    if (await this.#isLetIn()) return this.#finish();
    if (this.#offerRetry) this.app.aside("link_offer_skip", this.#putLinkOffer(session));
    let blob: string | undefined;
    try {
      blob = await this.app.relayAt(session.relay).takeProvision(session.rid);
    } catch (error) {
      log("device", "link_poll_err", { err: errorText(error) });
      this.#say("network unreachable — retrying");
      return false;
    }
    if (this.#session !== session) return false;
    if (blob === undefined) {
      this.#say("waiting for the other device to scan");
      return false;
    }
    log("device", "link_received", { rid: this.linkTag });
    this.#say("received — restoring your identity");
    return this.#complete(this.#unseal(blob, session), session);
  }

  #open(session: LinkSession): void {
    this.#session = session;
    this.linkPolls = 0;
    this.linkTag = session.rid.slice(0, tagLength);
    this.#say(undefined);
  }

  #say(status: string | undefined): void {
    this.linkStatus = status;
    this.app.changed();
  }

  /** Gives the hash by which the other device knows that it gets this device's keys, also when the relay has no offer yet. */
  async #putLinkOffer({ relay, rid }: LinkSession): Promise<string | undefined> {
    const { log } = this.app;
    const offer = await this.#myLinkOffer();
    if (!offer) return undefined;
    const text = linkV3.encodeOffer(offer);
    try {
      await this.app.relayAt(relay).putLinkOffer(rid, text);
      this.#offerRetry = false;
    } catch (error) {
      this.#offerRetry = !(error instanceof ProvisionTaken);
      if (this.#offerRetry) log("device", "link_offer_retry", { err: errorText(error) });
    }
    return shaHex(text);
  }

  async #myLinkOffer(): Promise<LinkOffer | undefined> {
    try {
      return await ownOffer(this.app);
    } catch (error) {
      this.app.log("device", "link_offer_skip", { err: errorText(error) });
      return undefined;
    }
  }

  #unseal(blob: string, { rid, seed }: LinkSession): string {
    try {
      return fromUtf8(linkSeal.open(fromBase64(blob), seed, rid));
    } catch (error) {
      this.app.log("error", "link_open_fail", { err: errorText(error) });
      throw new LinkFailure("This link code didn't match — regenerate and rescan.");
    }
  }

  async #complete(text: string, { relay }: LinkSession): Promise<boolean> {
    const { connection, handles, log, onboarding } = this.app;
    const payload = readJsonObject(text);
    const goesAlong = onboarding.onboarded && relay !== connection.relayUrl;
    if (goesAlong || connection.isLeftOut) return this.#comeBack(payload, goesAlong);
    if (payload?.v !== 3) {
      const handle = await takeOlderPayload(this.app, text);
      if (handle && !handles.myHandle) await handles.takeHandle(handle);
      await this.#end();
      log("device", "link_complete", { handle: handle !== undefined });
      return true;
    }
    const isTaken = await onboarding.turns.run(() => this.#take(payload));
    return isTaken && this.#finish();
  }

  async #take(payload: Payload): Promise<boolean> {
    // Somebody has made an account here meanwhile.
    if (this.app.onboarding.onboarded) return false;
    const linked = await this.#accept(payload);
    const giveBack = () => this.app.aside("link_place_left", this.#giveBack(String(payload.account)));
    if (await this.app.accounts.openKnown(linked.identity, giveBack)) {
      // This device has the account already, but perhaps not all of its chats.
      if (payload.move) await this.app.program.app.linking.move.follow(payload.move);
      return false;
    }
    await takePayload(this.app, payload, linked);
    return true;
  }

  /** The account's other device has let one in that nobody needs. Only that one itself may remove it at once. */
  async #giveBack(account: string): Promise<void> {
    const { devices, secureStore } = this.app;
    const { accountId, token } = await devices.loginLinked(account);
    await secureStore.saveAccount(accountId, token);
    await devices.revokeDevice(await devices.ensureDeviceId());
  }

  /** Takes part in the account again, which has let this device in anew. It still has all that it had. */
  async #comeBack(payload: Payload = {}, goesAlong: boolean): Promise<boolean> {
    const { connection, log, secureStore } = this.app;
    await takePayloadAgain(this.app, payload, await this.#accept(payload));
    connection.disconnect();
    if (goesAlong) await connection.goneAlong();
    this.#session = undefined;
    await secureStore.linkSession.remove();
    await connection.comeBack();
    log("device", "link_complete", { v: 3, again: true });
    return true;
  }

  async #accept(payload: unknown): Promise<LinkedPayload> {
    const offer = await this.#myLinkOffer();
    if (!offer) {
      throw new LinkFailure("This device cannot finish this link. Show a new code and scan it again.");
    }
    try {
      return linkV3.accept(payload, offer);
    } catch (error) {
      if (!(error instanceof LinkRefusal)) throw error;
      this.app.log("security", "link_v3_refused", { why: error.message });
      throw new LinkFailure(uncheckable);
    }
  }

  /** Whether this device has all that it needs of the account, and the relay hasn't let it sign in yet. That also outlasts a restart. */
  async #isLetIn(): Promise<boolean> {
    const { devices, onboarding, secureStore } = this.app;
    if (onboarding.onboarded || !devices.linkedWithoutWords) return false;
    return (await secureStore.linkSession.read()) !== undefined;
  }

  #finish(): Promise<boolean> {
    // Somebody may have typed the words instead meanwhile.
    const signIn = async () => (await this.#isLetIn()) && this.#signIn();
    this.#finishing ??= this.app.onboarding.turns.run(signIn).finally(() => {
      this.#finishing = undefined;
    });
    return this.#finishing;
  }

  async #signIn(): Promise<boolean> {
    const { connection, devices, handles, log, secureStore } = this.app;
    try {
      if (!(await secureStore.token.read())) {
        connection.setStatus("registering");
        const { accountId, token } = await devices.loginLinked();
        await secureStore.saveAccount(accountId, token);
      }
      this.app.relayAccountId = await secureStore.accountId.read();
      connection.setStatus("registered");
    } catch (error) {
      connection.setStatus("offline");
      log("error", "link_v3_login_fail", { err: errorText(error) });
      throw new LinkFailure("Linked, but could not sign in yet. Keep this screen open; it tries again.", {
        goesOn: true,
      });
    }
    await this.#end();
    await connection.connectChannel();
    log("device", "link_complete", { v: 3, handle: handles.myHandle !== undefined });
    return true;
  }

  async #end(): Promise<void> {
    const { onboarding, secureStore } = this.app;
    this.#session = undefined;
    await secureStore.onboarded.save(true);
    await secureStore.linkSession.remove();
    onboarding.completeOnboarding();
  }
}

/** What the shown code says. */
function codeOf({ pk, relay, rid }: LinkSession, ofp: string | undefined): string {
  return JSON.stringify({ t: linkMark, v: ofp ? 3 : 2, rid, pk, r: relay, ofp });
}

import { linkV3 } from "../crypto/device-link.ts";
import { VelmuraIdentity } from "../crypto/identity.ts";
import { forgetSeed } from "../crypto/word-keys.ts";
import type { RelayBetaFull } from "../net/api/relay-errors.ts";
import { shortId } from "../platform/log-text.ts";
import { Family } from "./family.ts";

/** How long a relay isn't asked again that had no seat left. */
const betaFullPause = 30 * 60_000;

/** The accounts on this computer: changing between them, adding and wiping them. */
export class Accounts extends Family {
  /** How many seats the relay has, once it said that all of them are taken. */
  betaFullCap: number | undefined;
  #betaFullAt = 0;

  /** What this device holds of the account: made from the words, or else from what a linked device was given. */
  async storedIdentity(): Promise<VelmuraIdentity | undefined> {
    const { secureStore } = this.app;
    const words = await secureStore.mnemonic.read();
    if (words) return VelmuraIdentity.fromMnemonic(words);
    const linked = await secureStore.linkedSecrets.read();
    if (!linked) return undefined;
    try {
      return linkV3.identityOf(linked);
    } catch (error) {
      this.app.log("security", "linked_secrets_bad", { e: shortId(String(error)) });
      return undefined;
    }
  }

  /** For the lock: the account stays, but nobody can read or send anything until its keys and its history are back. */
  async teardownSession(): Promise<void> {
    const { link, log, sealing, sessions, storeBoot } = this.app;
    link.disconnect();
    link.channelIdentity = undefined;
    this.app.identity = undefined;
    forgetSeed();
    sealing.resetSealCaches();
    sessions.forgetLive();
    await this.app.aside("lock_close_fail", storeBoot.closeStore());
    log("security", "locked", { store: "closed", keys: "dropped" });
    this.app.changed();
  }

  /** So that it can be chosen once somebody else is signed in. */
  async rememberAccount(): Promise<void> {
    const { program, relayAccountId: accountId, secureStore, slot } = this.app;
    await program.accountSlots.remember({ slot, accountId, handle: await secureStore.handle.read() });
  }

  get betaFullHold(): boolean {
    return this.betaFullCap !== undefined && this.app.clock.now() - this.#betaFullAt < betaFullPause;
  }

  noteBetaFull({ cap }: RelayBetaFull): void {
    const { clock, link } = this.app;
    this.betaFullCap = cap;
    this.#betaFullAt = clock.now();
    link.setStatus("offline");
    this.app.log("relay", "beta_full", { cap });
  }

  clearBetaFull(): void {
    if (this.betaFullCap === undefined) return;
    this.betaFullCap = undefined;
    this.app.log("relay", "beta_seat_taken");
  }

  /** A new account may belong on another relay than the one that the program knows. */
  async acdPlace(): Promise<void> {
    const { link, program, relay, secureStore } = this.app;
    const { log } = program.platform;
    if (link.relayUrl !== program.build.relay) return log("acd", "skip", { why: "relay_already_set" });
    const { cellId, endpoint, why } = await relay.acdBootstrap();
    if (!endpoint) return log("acd", "fallback", { why });
    link.relayUrl = `https://${endpoint}`;
    await secureStore.relayUrl.save(link.relayUrl);
    log("acd", "placed", { cell: cellId, host: endpoint });
  }
}

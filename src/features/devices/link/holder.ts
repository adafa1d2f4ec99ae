/*
 * Lets a scanned device into the account by leaving a sealed answer for it at a relay.
 * `provisionScannedDevice` wraps an optional move around `#serve`, which refreshes the device list
 * and then picks the way by `devices.linkV3`: sending the words, or certifying keys that the new
 * device made itself. Both ways seal a JSON payload to the key in the code, leave it under the
 * code's `rid`, and plan later refreshes. A returned sentence is a refusal for the user to read,
 * and `undefined` means that it worked.
 */
import { Family } from "#core/family.ts";
import { readJsonObject } from "#core/json.ts";
import { type LinkOffer, linkV3 } from "#crypto/devices/device-link.ts";
import { linkSeal } from "#crypto/devices/link-seal.ts";
import { signedLabel } from "#crypto/devices/signed-label.ts";
import type { VelmuraIdentity } from "#crypto/identity/identity.ts";
import { readBase64, toBase64, utf8 } from "#crypto/primitives/encoding.ts";
import { pqKat } from "#crypto/primitives/pq-self-test.ts";
import { withoutWords } from "#features/security/words/without-words.ts";
import type { RelayApi } from "#net/api/relay-api.ts";
import { ProvisionTaken, RelayException } from "#net/api/relay-errors.ts";
import { errorText, shortId } from "#platform/log-text.ts";
import { Formers } from "#records/former-keys.ts";
import type { Json } from "#records/message.ts";
import { signLinkedCert } from "../certificates/linked-certs.ts";
import type { MoveInvitation } from "../move/move.ts";
import { type LinkRequest, relayToFollow, takesWords } from "./link-request.ts";

/**
 * All three are started together, so they count from the moment the answer was left, not from one
 * another.
 */
const followUps = [5000, 15_000, 40_000];
/**
 * Four tries have three pauses between them, so `#isListed` sleeps for 3 seconds at most before it
 * gives up.
 */
const listingTries = 4;
const listingPause = 1000;

const outdated =
  "The new device runs an older Velmura. Install the latest Velmura on it, then scan the code it shows.";
const offline = "Connect to the relay first, then try again.";
/**
 * Also given when the relay itself answers `link_v3_off`.
 */
const closed = "Linking without your 12 words is switched off right now. Try again later.";
const taken =
  "This code already has a link waiting. If the new device does not finish linking, show a new code on it and scan that one.";

interface Consent {
  /** The user was told that the new device gets the words themselves. */
  readonly wordsMayGo: boolean;
  /** The account is to leave this device for that one. */
  readonly forMove?: boolean;
}

/** Lets new devices into the account. Only a device with the words can. */
export class LinkHolder extends Family {
  /** Serves what a new device asks for. Gives why it didn't work, for the user to read. */
  async provisionScannedDevice(request: LinkRequest, consent: Consent): Promise<string | undefined> {
    const { move } = this.app.linking;
    // The invitation has to exist before serving, because `#linkExtras` puts it into the sealed
    // payload.
    const invitation = consent.forMove ? await move.begin() : undefined;
    const refusal = await this.#serve(request, consent, invitation);
    if (refusal === undefined || !invitation) return refusal;
    // Only the answer was lost.
    if (move.current?.other !== undefined) return undefined;
    // The link was refused, so the move begun above is ended again before the user reads why.
    await move.end();
    return refusal;
  }

  /**
   * What can be told on this device is checked first: the words, the version of the code, the
   * stored token. Only then is the relay asked.
   */
  async #serve(
    request: LinkRequest,
    { wordsMayGo }: Consent,
    move: MoveInvitation | undefined,
  ): Promise<string | undefined> {
    const { devices, log, onboarding, secureStore } = this.app;
    if (onboarding.recoveryPhrase.length === 0) {
      return devices.linkedWithoutWords ? withoutWords : "No identity on this device to link.";
    }
    // `parseLinkQr` still accepts version 1, so its owner reads how to go on instead of hearing
    // that this is no code.
    if (request.version < 2) return refused("link_v1_refused", outdated);
    if (!(await secureStore.token.read())) return offline;
    await devices.refreshDevices();
    // Read only after the refresh, as the relay may have switched since the scan. The `ofp`
    // decides here, not the version: a code with `pk` and a 64-character `ofp` is version 2, and
    // still goes to `#provisionV3`.
    if (devices.linkV3) {
      return request.ofp === undefined
        ? refused("link_v2_refused", outdated)
        : this.#provisionV3(request, request.ofp, move);
    }
    // With `false` this comes down to `!wordless`, so only a browser is turned away here. Handing
    // it the words instead is no way out.
    if (!takesWords(request, false)) {
      return refused(
        "link_wordless_refused",
        "Linking a browser is switched off right now. Try again later.",
      );
    }
    // The relay may have changed its mind since the user was asked.
    return wordsMayGo ? this.#handOverWords(request, move) : closed;

    function refused(event: string, sentence: string): string {
      log("security", event);
      return sentence;
    }
  }

  /**
   * The words go as one text, joined by spaces, with the extras beside them at the same level.
   * Unlike `#letIn`, this reads no offer and signs no certificate.
   */
  async #handOverWords(request: LinkRequest, move?: MoveInvitation): Promise<string | undefined> {
    const { log, onboarding } = this.app;
    const payload = { phrase: onboarding.recoveryPhrase.join(" "), ...(await this.#linkExtras(move)) };
    let blob: string;
    try {
      // What was scanned may hold no key at all.
      blob = sealed(request, payload);
      await leave(this.#relayFor(request), request.rid, blob);
    } catch (error) {
      // Kept apart from other failures, because trying again with the same code would not help.
      if (error instanceof ProvisionTaken) return this.#taken();
      log("error", "link_provision_fail", { err: errorText(error) });
      return "Couldn't send the link — check your connection and retry.";
    }
    log("device", "link_provisioned", { rid: shortId(request.rid), bytes: blob.length });
    this.#followUp();
    return undefined;
  }

  /**
   * Holds the checks that must pass before `#letIn` changes anything at the relay, and turns what
   * that throws into sentences.
   */
  async #provisionV3(
    request: LinkRequest,
    ofp: string,
    move: MoveInvitation | undefined,
  ): Promise<string | undefined> {
    const { devices, identity, log, program, relayAccountId, secureStore } = this.app;
    const account = relayAccountId ?? (await secureStore.accountId.read());
    if (!identity?.isHolder || !account) return "No identity on this device to link.";
    const { word } = program.platform.device;
    if (!(await pqKat.run()).ok)
      return `This ${word} cannot link a device right now: its security self-check did not pass. Restart Velmura and try again.`;
    // Blocked devices don't hold up linking. With one certified device, one blocked and one that
    // is neither, the count is 1 and the user has to wait.
    const uncertified = devices.ownDevices.filter(({ blocked, cert }) => !cert && !blocked).length;
    if (uncertified > 0) {
      log("device", "link_v3_wait", { uncertified });
      return "One of your devices runs an older Velmura. Update Velmura on every device, then link again.";
    }
    if (!(await devices.deviceToken())) return offline;
    try {
      // In lower case, so that the certificate and the payload name the account in one spelling.
      return await this.#letIn(request, ofp, identity, account.toLowerCase(), move);
    } catch (error) {
      if (error instanceof ProvisionTaken) return this.#taken();
      log("error", "link_v3_fail", { err: errorText(error) });
      return sentenceFor(error instanceof RelayException ? error.message : undefined, word);
    }
  }

  /**
   * The order matters: check the offer, remove the old browser, sign, register, see the device
   * listed, and only then leave the answer. Until `linkDevice` runs, a refusal leaves the new
   * device out of the account.
   */
  async #letIn(
    request: LinkRequest,
    ofp: string,
    identity: VelmuraIdentity,
    account: string,
    move: MoveInvitation | undefined,
  ): Promise<string | undefined> {
    const { connection, log, peerKeys, relay, secureStore } = this.app;
    // The offer is taken from the relay that the code names, if that may be followed, and the
    // answer is left there too. Registering goes through the account's own relay.
    const waiting = this.#relayFor(request);
    const text = await waiting.takeLinkOffer(request.rid);
    if (text === undefined) {
      log("device", "link_no_offer");
      return "Nothing is waiting behind this code: it has expired, was already used, or the new device cannot reach Velmura. Show a new code on it and scan that one. Both devices need the same relay.";
    }
    // The offer comes from the relay, the `ofp` from the scanned code. Comparing them ties the
    // keys to be certified to the screen that the user scanned.
    const offer = linkV3.parseOffer(text, ofp);
    // Without a sound key the answer couldn't be sealed, and the device would be let in for nothing.
    if (!offer || readBase64(request.key)?.length !== 32) {
      log("security", "link_offer_mismatch");
      return "The new device's keys did not match its code. Show a new code on it and scan that one.";
    }
    // Has to come before `linkDevice`: if the old browser stays, the new one must not have been
    // added beside it.
    const kept = await this.#replaceBrowser(offer);
    if (kept !== undefined) return kept;

    // In whole seconds and rounded down, so the certificate doesn't begin in the future: 5999
    // becomes 5.
    const joinsAt = Math.floor(connection.sharedNow / 1000);
    const cert = await signLinkedCert(this.app, identity, account, offer, joinsAt);
    const record = signedLabel(identity, offer, linkV3.recordLabel(offer));
    const { did, dsk, dspk } = offer;
    // The same record and certificate go into the payload below, so the new device holds what the
    // relay was given.
    await relay.linkDevice({ device_id: did, device_pub: dsk, ...record, spk: dspk, cert });
    // An answer sent earlier could start a device from which peers don't take anything yet.
    if (!(await this.#isListed(did))) {
      log("device", "link_v3_unlisted");
      return "The new device was added, but its place in your device list did not save. Scan its code again.";
    }
    const pqSigPub = await peerKeys.myPqSigPub(identity);
    const payload = linkV3.payload({
      account,
      identity,
      record,
      cert,
      pqSigPub: pqSigPub && toBase64(pqSigPub),
      ark: readJsonObject((await secureStore.ark.read()) ?? ""),
      settings: await this.#linkExtras(move),
    });
    const blob = sealed(request, payload);
    await leave(waiting, request.rid, blob);
    log("device", "link_provisioned", { rid: shortId(request.rid), v: 3, bytes: blob.length });
    this.#followUp();
    return undefined;
  }

  /** Removes the browser before this one, since an account has one at a time. Gives why that didn't work. */
  async #replaceBrowser(offer: LinkOffer): Promise<string | undefined> {
    const { devices, log } = this.app;
    if (offer.label !== "Browser") return undefined;
    // Own devices are listed under the label of the record, so the offer's label is converted
    // before comparing. Leaving out the offer's own id keeps a browser that is scanned a second
    // time from being revoked.
    const others = devices.ownDevices.filter(
      ({ device_id, label }) => label === linkV3.recordLabel(offer) && device_id !== offer.did,
    );
    // Stops at the first refusal. If the first of two is removed and the second refuses, the first
    // stays removed and the new browser is not linked.
    for (const { device_id } of others) {
      const refusal = await devices.revokeDevice(device_id);
      if (refusal !== undefined) {
        log("device", "link_browser_old_kept");
        return `The browser linked before could not be removed, so this one was not linked. ${refusal}`;
      }
      log("device", "link_browser_replaced", { id: shortId(device_id) });
    }
    return undefined;
  }

  /** Waits until the account's signed list names a device, since peers take nothing from others. Each refresh brings the list up to date. */
  async #isListed(device: string): Promise<boolean> {
    const { clock, devices, peerDevices, relayAccountId = "" } = this.app;
    for (let tries = 0; tries < listingTries; tries++) {
      // No pause before the first try, so a list that is already complete costs one refresh.
      if (tries > 0) await clock.sleep(listingPause);
      await devices.refreshDevices();
      if (peerDevices.signedListOf(relayAccountId)?.certs.has(device)) return true;
    }
    return false;
  }

  /**
   * What both ways of linking send along. Spreading `undefined` or `false` adds no field, so a
   * missing handle, move or former key leaves no trace in the payload.
   */
  async #linkExtras(move: MoveInvitation | undefined): Promise<Json> {
    const { connection, handles, secureStore } = this.app;
    // Copies go out with their backups emptied; the entries read from the store are not changed.
    const former = (await secureStore.formerKeys.read()).map((one) => ({ ...one, backups: [] }));
    return {
      ...(handles.myHandle && { handle: handles.myHandle }),
      ...(former.length > 0 && { former: Formers.encode(former) }),
      ...(move && { move }),
      relay: connection.relayUrl,
    };
  }

  /**
   * Falls back to the account's own relay when the code names none, or when `relayToFollow`
   * rejects the one it names.
   */
  #relayFor(request: LinkRequest): RelayApi {
    const { connection, program, relay } = this.app;
    const address = relayToFollow(request, connection.relayUrl, program.build);
    return address === undefined ? relay : this.app.relayAt(address);
  }

  #taken(): string {
    this.app.log("error", "link_provision_taken");
    return taken;
  }

  /** The new device comes in meanwhile, and has to be told to peers. */
  #followUp(): void {
    // Nobody waits for these, so the user gets the result at once while the refreshes are still to
    // come.
    for (const pause of followUps) this.app.clock.after(pause, () => this.app.devices.refreshDevices());
  }
}

/**
 * Can throw on a key that doesn't fit. `#handOverWords` therefore calls it inside its `try`, and
 * `#letIn` checks the length of the key before it registers the device.
 */
function sealed({ key, rid }: LinkRequest, payload: object): string {
  return toBase64(linkSeal.sealTo(key, rid, utf8(JSON.stringify(payload))));
}

/** The relay may have taken it, and only the answer was lost. It takes the same again, and nothing else. */
async function leave(relay: RelayApi, rid: string, blob: string): Promise<void> {
  // The second attempt sends the same blob instead of sealing anew, as a different one would be
  // turned down. If it fails too, its error goes to the caller.
  await relay.putProvision(rid, blob).catch((error) => {
    if (error instanceof ProvisionTaken) throw error;
    return relay.putProvision(rid, blob);
  });
}

/**
 * The code is the message of a `RelayException`. Other errors come as `undefined` and end, like
 * unknown codes, in the sentence about the connection.
 */
function sentenceFor(code: string | undefined, word: string): string {
  if (code === "device_too_new") {
    return `This ${word} joined your account less than 72 hours ago. Link the new device from one of your older devices.`;
  }
  if (code === "device_blocked") return "That device was turned away from your account in the last 30 days.";
  if (code === "link_v3_off") return closed;
  return "Couldn't link the device — check your connection and retry.";
}

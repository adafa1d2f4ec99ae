import { hour, minute } from "#core/durations.ts";
import { asObject, asText } from "#core/json.ts";
import { OncePer } from "#core/once-per.ts";
import { Rounds } from "#core/serial.ts";
import { deviceCertMsg } from "#crypto/devices/device-cert.ts";
import { deviceTrust, type SignedText } from "#crypto/devices/device-trust.ts";
import { wordShed } from "#crypto/devices/word-shed.ts";
import { readBase64, toBase64 } from "#crypto/primitives/encoding.ts";
import { noSession, perhapsDone, whyNotDone } from "#features/security/sign-in/account-control-sentence.ts";
import type { DeviceRequest, LeftDevice, OwnDevice } from "#net/api/device-calls.ts";
import { insist, mayBeDone } from "#net/api/insist.ts";
import type { SecurityNotice } from "#net/api/pin-calls.ts";
import { RelayException } from "#net/api/relay-errors.ts";
import type { Timer } from "#platform/clock.ts";
import { logError } from "#platform/log-error.ts";
import { shortId } from "#platform/log-text.ts";
import type { Json } from "#records/message.ts";
import { shownName } from "#records/shown-name.ts";
import { answerDeviceRequest, setDeviceApproval } from "./approvals.ts";
import { renewLinkedCerts } from "./certificates/linked-certs.ts";
import { adoptRenewedCert, earliestFor, isOwnCertDue, readOwnCert } from "./certificates/own-cert.ts";
import { keepListCurrent } from "./certificates/own-list.ts";
import { namedKeys, type VouchedDevice, vouchedDevices } from "./certificates/vouching.ts";
import { sendDeviceSet, takeDeviceSet } from "./device-set.ts";
import { joinAgain } from "./join-again.ts";
import { isReadyToShed, maybeShedWords } from "./shed-words.ts";
import { finishTaking, takeWords } from "./take-words.ts";
import { ThisDevice } from "./this-device.ts";
import { rememberRemovals, removeAgain } from "./undone-removals.ts";

/** Two accounts that answer each other's devices with their own would never end. */
const answerPause = minute;
/** Without a new certificate, the relay refuses a device after a move to new words. */
const renewalPause = minute;
/** A connection may stand for months, and certificates have to be renewed meanwhile. */
const upkeepPause = 6 * hour;
/** So many lists the relay may have kept from this device. */
const mostMissed = 1000;

/** The user's own devices, and the signed list in which the account vouches for them. */
export class Devices extends ThisDevice {
  /** The relay hands out signed device lists. */
  deviceListsOn = false;
  sessionV2On = false;
  /** New devices may be let in without being given the words. */
  linkV3 = false;
  /** A device may give up the words when another one keeps them. */
  shedWords = false;
  /** The account can move to new words. */
  rotationOpen = false;
  /** How many an account may have; a guess until the relay has told. */
  deviceLimit = 16;
  /** New devices have to be let in by one that is there. Nothing until the relay has told of the account's devices in this run. */
  deviceApproval: boolean | undefined;
  deviceRequests: readonly DeviceRequest[] = [];
  /** Without the words: a device was removed, and only one with the words can take it off the signed list. */
  removalUnfinished = false;
  /** Without the words: until this device's certificate runs out. */
  certDaysLeft: number | undefined;

  #ownDevices: readonly OwnDevice[] = [];
  #leftDevices: readonly LeftDevice[] = [];
  /** The connection on which the relay told of them, by when it let this device in. */
  #readOn: number | undefined;
  #ownDeviceList: Json | undefined;
  #refreshes = new Rounds(() => this.#refresh());
  /** The devices that peers were last told of. */
  #toldIds = "";
  /** The lists of which the user's other devices were told in this run, or have told. */
  readonly #toldRemovals = new Set<unknown>();
  /**
   * When devices were removed by what another one of the user has signed, and the last list here doesn't know: the relay may have shown
   * this device a list with a higher number that nobody has signed.
   */
  readonly #removalsHeard = new Map<string, number>();
  #answers = new OncePer(this.app.clock, answerPause);
  /** The last time at which the list had this device leave, and it came back by itself. */
  #cameBackFrom = 0;
  #wasReadyToShed = false;
  #nextRenewal: Timer | undefined;

  /** All of the account's, as the relay last told of them, for the user to see. Who speaks for the account is `speaking`. */
  get ownDevices(): readonly OwnDevice[] {
    return this.#ownDevices;
  }

  /** What the list calls a device. Two of the same kind are told apart by their ids. Nothing for one that isn't listed or has no name. */
  listedName(device: string | undefined): string | undefined {
    const nameOf = ({ label }: OwnDevice) => shownName(label);
    const row = this.#ownDevices.find(({ device_id }) => device_id === device);
    const name = row && nameOf(row);
    if (!name) return undefined;
    const isShared = this.#ownDevices.some((other) => other !== row && nameOf(other) === name);
    return isShared ? `${name} (${row.device_id.slice(0, 4)})` : name;
  }

  /** The device was reported lost, or its user has said that it isn't theirs. */
  isBlocked(device: string): boolean {
    return [...this.#ownDevices, ...this.#leftDevices].some((row) => row.device_id === device && row.blocked);
  }

  /** The relay lists it as one that has the words. */
  isHolder(device: string | undefined): boolean {
    return this.#ownDevices.some(({ device_id, role }) => device_id === device && role === "holder");
  }

  /** The devices for which the account has signed. */
  get speaking(): readonly OwnDevice[] {
    const { peerDevices, relayAccountId = "" } = this.app;
    const signed = peerDevices.devicesOf(relayAccountId);
    return this.#ownDevices.filter(
      (row) => !row.blocked && !this.#isRemovedElsewhere(row) && (signed?.has(row.device_id) ?? true),
    );
  }

  /** The list in which it did so, with its signatures. */
  get ownDeviceList(): Json | undefined {
    return this.#ownDeviceList;
  }

  /** What the relay or this device offers as that list. Nobody reads it before its signature was checked. */
  async takeOwnList(offered: Json | undefined): Promise<void> {
    const { app } = this;
    const { peerDevices, relayAccountId: account, rows } = app;
    if (!account || !app.identity || !rows.isOpen) return;
    const keys = await peerDevices.keysOf(account);
    const list = asObject(offered);
    const isTaken = peerDevices.judge(
      account,
      { devices: this.#ownDevices.filter(({ blocked }) => !blocked), device_list: list },
      keys,
    );
    if (!isTaken) return;
    if (list && list.msg === peerDevices.peerDeviceLists.get(account)) this.#ownDeviceList = offered;
    app.groups.rekeying.onMyDeviceList(this.#ownDeviceList);
    app.sessions.certified.settle();
  }

  /** Another device of the user has this list. Settles once it counts, as what comes next is judged by it. */
  async hearOwnList(list: SignedText): Promise<void> {
    const { peerDevices, relayAccountId = "" } = this.app;
    const told = deviceCertMsg.parseList(String(list.msg));
    const { revoked, seq = 0 } = peerDevices.signedListOf(relayAccountId) ?? {};
    const removals = [...(told?.revoked ?? [])].filter(([id]) => !revoked?.has(id));
    if (!told || (told.seq <= seq && removals.length === 0)) return;
    const keys = await peerDevices.keysOf(relayAccountId);
    if (told.account !== relayAccountId.toLowerCase() || !deviceTrust.signed(list, deviceTrust.ctxList, keys))
      return;
    this.#toldRemovals.add(list.msg);
    for (const [id, at] of removals) this.#removalsHeard.set(id, at);
    // Two devices may have signed lists of the same number, of which only one knows of the removal. One that is far ahead never was at the
    // relay, which would take no other after it.
    if (told.seq >= seq && told.seq <= seq + mostMissed) await this.takeOwnList({ ...list, seq: told.seq });
    void this.refreshDevices();
  }

  /** Whether another of the user's devices has removed the one in this row. If it has come back since, its certificate is newer than that. */
  #isRemovedElsewhere({ cert, device_id }: OwnDevice): boolean {
    const at = this.#removalsHeard.get(device_id);
    return at !== undefined && (deviceCertMsg.parseCert(String(cert?.msg))?.issuedAt ?? 0) <= at;
  }

  /**
   * The relay may keep a removal from one of the user's devices. That would go on writing to the removed one, and in time sign a new
   * certificate for it. So the others tell it themselves, once in each run.
   */
  async #tellRemovals(): Promise<void> {
    const { peerDevices, relayAccountId = "", sealing, selfSync } = this.app;
    const { msg, sig_ed, sig_pq } = this.#ownDeviceList ?? {};
    if (this.#toldRemovals.has(msg) || msg !== peerDevices.peerDeviceLists.get(relayAccountId)) return;
    const list = peerDevices.signedListOf(relayAccountId);
    // Nobody hears a device that isn't named, and for a minute nobody would look whether it has come back.
    const isHeard = list?.certs.has(this.deviceId ?? "") && this.siblingDevices().length > 0;
    if (!list?.revoked.size || !isHeard) return;
    const control = await sealing.announcement(relayAccountId);
    if (!control) return;
    this.#toldRemovals.add(msg);
    await selfSync.selfCtlSent({ ...control, dl: { msg, sig_ed, sig_pq: sig_pq ?? undefined } });
  }

  override accountForgotten(): void {
    super.accountForgotten();
    this.#ownDevices = [];
    this.deviceApproval = undefined;
  }

  override async load(): Promise<void> {
    await this.app.aside("take_words_fail", finishTaking(this.app));
    this.#wasReadyToShed = await isReadyToShed(this.app);
    this.app.clock.every(upkeepPause, () => {
      if (this.app.connection.channelJoined) this.app.aside("device_record", this.#keepCurrent());
    });
  }

  override joined(): void {
    super.joined();
    this.app.aside("device_record", this.#keepCurrent());
  }

  /** Registering renews this device's certificate; refreshing renews those of linked devices, and the list. */
  async #keepCurrent(): Promise<void> {
    if (await isOwnCertDue(this.app)) this.forgetRecord();
    const known = this.deviceRecordKnown;
    await this.ensureDeviceRecord();
    // A device without the words may first have to take the certificate that another device has left for it, and one whose words
    // are outdated registers nothing.
    const waits = this.wordsRetired || this.linkedWithoutWords;
    if (known || (waits && !this.deviceRecordKnown)) await this.refreshDevices();
  }

  /**
   * Asks the relay for all that it knows of them, and does what follows from that. It never fails; gives whether the
   * relay answered.
   */
  async refreshDevices(): Promise<boolean> {
    const answered = await this.#refreshes.run();
    if (answered) this.app.media.held.sayHeldWaiting();
    if (answered) void this.app.zidure.successions.sendEchoSuccessions();
    if (answered) this.app.aside("rotation_keys_fail", this.app.newWords.carryOut());
    if (answered) this.app.aside("roster_fail", this.app.linking.roster.maybeAskRoster());
    if (answered) this.app.book.meetDevices();
    // Beside it, since there may be many who have to be told.
    this.app.aside("devlist_fail", this.#sendChange());
    this.app.aside("devlist_fail", this.#tellRemovals());
    return answered;
  }

  async #sendChange(): Promise<void> {
    const { peerDevices, relayAccountId = "" } = this.app;
    const told = this.#toldIds;
    const listed = peerDevices.signedListOf(relayAccountId)?.certs;
    // Peers turn away one that isn't on the list yet, so they hear of it again once it is.
    const ids = this.speaking
      .map(({ device_id }) => `${device_id} ${listed?.has(device_id) ?? true}`)
      .sort()
      .join();
    if (ids === told) return;
    this.#toldIds = ids;
    // A device that has just come may have written before.
    this.app.connection.lookAgain();
    // Without a connection nobody has heard of it yet.
    if (!(await this.broadcastDeviceList())) this.#toldIds = told;
  }

  async #refresh(): Promise<boolean> {
    const before = this.ownDevices;
    await this.app.aside("devices_refresh_fail", this.#ask());
    return this.ownDevices !== before;
  }

  async #ask({ again = false } = {}): Promise<void> {
    const { connection, log, relay, secureStore, securityAlerts } = this.app;
    if (!(await secureStore.token.read())) return;
    const { requestsShown } = securityAlerts;
    const { letInAt } = connection;
    const reply = await relay.listDevices();
    this.#ownDevices = await removeAgain(this.app, reply.devices);
    this.#leftDevices = reply.left;
    this.#readOn = letInAt;
    this.deviceLimit = reply.limit ?? this.deviceLimit;
    this.linkV3 = reply.link_v3;
    this.deviceListsOn = reply.device_lists;
    this.sessionV2On = reply.session_v2;
    this.shedWords = reply.shed_words;
    this.rotationOpen = reply.rotation === true;
    this.deviceApproval = reply.approval;
    this.deviceRequests = reply.requests;
    for (const { request } of reply.requests) requestsShown.delete(request);
    securityAlerts.settle(({ detail }) => requestsShown.has(detail.request));
    await this.takeOwnList(reply.device_list ?? undefined);
    this.app.peerDevices.former.followOwn(this.#ownDevices, this.#leftDevices);
    const spks = reply.devices.filter(({ spk }) => spk !== undefined).length;
    log("device", "devices_reg", { n: reply.devices.length, spks });
    this.app.changed();
    const kept =
      reply.device_list !== undefined && (await this.#maintainDeviceList(reply.device_list ?? undefined));
    // Peers are told next, and would turn a new device away by the list that was here before.
    if (kept === "overtaken" && !again) return this.#ask({ again: true });
    await maybeShedWords(this.app, this.#wasReadyToShed);
    if (reply.rotation !== undefined) await this.#followRotation();
    await this.#refreshLinkedCards();
    // Otherwise the next backup does it.
    const { cloud, places } = this.app.backups;
    if (!places.placesOn.some(({ kind }) => kind === "cloud")) void cloud.retireOldCloudSlot();
  }

  /** Where moving was turned off, only one that has begun is worth a question. */
  async #followRotation(): Promise<void> {
    const { newWords } = this.app;
    const { rotationPending, rotationStatusSeen } = newWords;
    const isOver = rotationStatusSeen && !this.rotationOpen && !rotationPending;
    if (!isOver || (await newWords.rotationRecord())) await newWords.refreshRotation();
  }

  /** Keeps the certificates and the signed list in step with the devices that there are. */
  async #maintainDeviceList(published: Json | undefined): Promise<"overtaken" | undefined> {
    const { app } = this;
    const { clock, identity, log, relayAccountId: account, secureStore } = app;
    if (this.wordsRetired) return;
    if (!identity || !account || !(await secureStore.deviceToken.read())) return;
    if (!identity.isHolder) {
      const isNew = await adoptRenewedCert(app, identity, this.ownDevices);
      // Not awaited: registering ends in a refresh, which would wait for the one that we are in.
      if (isNew && !this.deviceRecordKnown) app.aside("device_record", this.registerAgain());
      return;
    }
    if ((await secureStore.shedStage.read()) !== undefined) return;
    const left = earliestFor(app, account, this.deviceId ?? "");
    if (this.deviceRecordKnown && left > this.#cameBackFrom && (await isOwnCertDue(app))) {
      this.#cameBackFrom = left;
      // The relay has let it in again with its old certificate, which the account's other devices don't take any more.
      return void app.aside("device_record", this.registerAgain());
    }

    const here = this.ownDevices.filter((row) => !this.#isRemovedElsewhere(row));
    const { vouched, others } = vouchedDevices(here, {
      account,
      signingKey: toBase64(identity.signingPub),
      identityEpoch: await secureStore.identityEpoch.read(),
      list: app.peerDevices.signedListOf(account),
      named: await namedKeys(app, account),
      now: Math.floor(clock.now() / 1000),
    });
    const renewal = await renewLinkedCerts(app, identity, account, vouched);
    this.#nextRenewal?.stop();
    if (renewal) {
      const pause = renewal === "renewed" ? 1000 : renewalPause;
      this.#nextRenewal = clock.after(pause, () => this.refreshDevices());
    }
    // The relay has to tell of the new certificates first.
    if (renewal === "renewed") return;
    const uncertified = others.filter(({ cert }) => typeof cert?.msg !== "string").length;
    // Peers turn away what a list leaves out.
    if (uncertified > 0) return void log("device", "dl_wait", { uncertified });
    for (const { device_id } of others) log("security", "device_unvouched", { id: shortId(device_id) });
    const certs = new Map(vouched.map(({ id, msg }) => [id, msg]));
    return certs.has(this.deviceId ?? "")
      ? keepListCurrent(app, identity, account, certs, published)
      : undefined;
  }

  /** What a device without the words can only ask its user to see to. */
  async #refreshLinkedCards(): Promise<void> {
    const { clock, peerDevices, relayAccountId = "" } = this.app;
    const linked = this.linkedWithoutWords && this.deviceListsOn;
    const list = linked ? peerDevices.signedListOf(relayAccountId) : undefined;
    const cert = linked ? await readOwnCert(this.app) : undefined;
    const ids = new Set(this.ownDevices.map(({ device_id }) => device_id));
    const expiresAt = cert && deviceCertMsg.parseCert(cert.msg)?.expiresAt;
    const unfinished = ids.size > 0 && [...(list?.certs.keys() ?? [])].some((id) => !ids.has(id));
    const daysLeft = expiresAt && Math.floor((expiresAt - Math.floor(clock.now() / 1000)) / 86_400);
    if (unfinished === this.removalUnfinished && daysLeft === this.certDaysLeft) return;
    this.removalUnfinished = unfinished;
    this.certDaysLeft = daysLeft;
    this.app.changed();
  }

  /** The account's other devices for which it has signed with `signingKey`. */
  signedWith(signingKey: string): VouchedDevice[] {
    const others = this.ownDevices.filter(
      (row) => row.device_id !== this.deviceId && !this.#isRemovedElsewhere(row),
    );
    const account = this.app.relayAccountId ?? "";
    const list = this.app.peerDevices.signedListOf(account);
    const now = Math.floor(this.app.clock.now() / 1000);
    return vouchedDevices(others, { account, signingKey, identityEpoch: 0, list, now }).vouched;
  }

  /** The account's other devices, as far as they can be written to. */
  siblingDevices(): OwnDevice[] {
    return this.speaking.filter(({ device_id, spk }) => device_id !== this.deviceId && spk);
  }

  /** Whether the user has any. Undefined until their list was read on the present connection: one may have joined since the last. */
  get hasOthers(): boolean | undefined {
    return this.app.connection.channelJoined && this.#isCurrent
      ? this.siblingDevices().length > 0
      : undefined;
  }

  /**
   * Whether one of the user's devices speaks for the account, by what the relay has told on this connection. While this computer slept, it may
   * have been reported lost, and what it has written waits ahead of that.
   */
  speaksNow(device: string): boolean {
    return this.#isCurrent && this.speaking.some(({ device_id }) => device_id === device);
  }

  get #isCurrent(): boolean {
    return this.#readOn === this.app.connection.letInAt;
  }

  /**
   * Whether a device that is in use still has the account's words once this one is gone, or the one that is `leaving`. Without them, nobody
   * can renew the certificates of the others, and friends stop hearing of those. Undefined when it can't be told: the relay hasn't answered
   * since the start, and the signed list only says which devices there are.
   */
  async wordsAreElsewhere(leaving = this.deviceId ?? ""): Promise<boolean | undefined> {
    const { clock, identity, newWords, peerDevices, relayAccountId = "", secureStore } = this.app;
    // Another device has the new words, or the user on paper alone.
    if (newWords.keysOutdated) return undefined;
    if (leaving !== this.deviceId && identity?.isHolder) return true;
    if (this.deviceApproval === undefined) {
      const listed = peerDevices.signedListOf(relayAccountId)?.certs;
      const isAlone = listed && [...listed.keys()].every((id) => id === leaving || id === this.deviceId);
      return isAlone ? false : undefined;
    }
    const epoch = await secureStore.identityEpoch.read();
    const list = asText(this.#ownDeviceList?.msg);
    return wordShed.otherHolder(list, leaving, this.#ownDevices, clock.now(), epoch);
  }

  /**
   * The keys with which a session with another own device is begun: the one that all of them have, and the prekey for which the account has
   * signed.
   */
  siblingKeys(device: string): { identity: Uint8Array; signed: Uint8Array } | undefined {
    const { identity, peerDevices, relayAccountId = "" } = this.app;
    const row = this.siblingDevices().find(({ device_id }) => device_id === device);
    const signed = readBase64(row && (peerDevices.devicesOf(relayAccountId)?.get(device)?.spk ?? row.spk));
    return identity && signed && { identity: identity.identityPub, signed };
  }

  /** Signs a device out of the account. Gives why it didn't work, for the user to read. */
  async revokeDevice(device: string): Promise<string | undefined> {
    const { log, relay, secureStore } = this.app;
    if (!(await secureStore.token.read())) return noSession;
    try {
      if (device !== this.deviceId) await this.deviceToken();
      await insist(() => relay.revokeDevice(device));
    } catch (error) {
      logError(log, "device_revoke_fail", error);
      if (error instanceof RelayException) return whyNotDone(error);
      return mayBeDone(error)
        ? perhapsDone
        : "The device was not revoked: the relay could not be reached. Try again when you are online.";
    }
    log("device", "revoked", { id: shortId(device) });
    if (device === this.deviceId) this.forgetRecord();
    await this.refreshDevices();
    // The devices that are left hear of it, and no longer the removed one.
    if (device !== this.deviceId)
      this.app.aside("web_after_fail", this.app.website.webAfterSecurityChange("put_out"));
    return undefined;
  }

  /** What the relay has just told of the account. */
  noteRemovals(notices: readonly SecurityNotice[]): Promise<void> {
    return rememberRemovals(this.app, notices);
  }

  /** Gives this device the words of its account. Gives why it didn't work. */
  takeWords(typed: string): Promise<string | undefined> {
    return this.app.onboarding.turns.run(() => takeWords(this.app, typed));
  }

  /** Brings this device back, which another one has removed. Gives why it didn't work. */
  joinAgain(): Promise<string | undefined> {
    return joinAgain(this.app);
  }

  /** Lets a waiting device in, or turns it away. Gives why it didn't work. */
  answerDeviceRequest(request: string, approve: boolean): Promise<string | undefined> {
    return answerDeviceRequest(this.app, request, approve);
  }

  /** Whether new devices have to be let in. Gives why it didn't work. */
  setDeviceApproval(on: boolean, { pin }: { pin?: string } = {}): Promise<string | undefined> {
    return setDeviceApproval(this.app, on, pin);
  }

  /** Tells peers which devices there are. Gives whether there was a way to do so. */
  broadcastDeviceList({ toPeer }: { toPeer?: string } = {}): Promise<boolean> {
    return sendDeviceSet(this.app, toPeer);
  }

  /** What `peer` tells of its devices. `from` is its writer as the log has it. */
  applyDevlist(peer: string, from: string, control: Json): void {
    const { app } = this;
    takeDeviceSet(app, peer, from, control);
    if (this.#answers.take(peer)) app.aside("devlist_fail", this.broadcastDeviceList({ toPeer: peer }));
    app.changed();
  }
}

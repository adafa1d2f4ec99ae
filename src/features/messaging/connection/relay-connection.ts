import { day, minute } from "#core/durations.ts";
import { Family } from "#core/family.ts";
import { OncePer } from "#core/once-per.ts";
import { Serial } from "#core/serial.ts";
import type { VelmuraIdentity } from "#crypto/identity/identity.ts";
import { cellOf } from "#net/api/cell-calls.ts";
import { RelayChannel } from "#net/channel/relay-channel.ts";
import type { RelayEvent } from "#net/channel/relay-event.ts";
import { RelayProtocol } from "#net/channel/relay-protocol.ts";
import { SealedLane } from "#net/channel/sealed-lane.ts";
import { diagnose, type ReachVerdict } from "#net/health/reach-probe.ts";
import type { NetVerdict } from "#net/health/reachability.ts";
import type { Timer } from "#platform/clock.ts";
import { Inbox } from "../receiving/inbox.ts";
import { goAlong } from "./account-home.ts";
import { ClockLead } from "./clock-lead.ts";
import { JoinHousekeeping } from "./join-housekeeping.ts";
import { effectiveRelayUrl, handshakeRefused, plainRelayUrl, relayToKeep } from "./relay-address.ts";
import { relayCredentials } from "./relay-credentials.ts";
import { takeRelayEvent } from "./relay-events.ts";

export type RelayStatus = "offline" | "registering" | "registered" | "error";

/**
 * Another device has removed this one; the relay has never heard of it, as one that has lost its data; or the same device has come in
 * somewhere else, with a copy of its data.
 */
export type TurnedAway = "device_removed" | "device_unknown" | "in_use_elsewhere";

interface Lines {
  readonly channel: RelayChannel;
  readonly lane: SealedLane;
}

/** How long a relay that couldn't be reached is left alone. */
const connectPause = 30_000;
/** How long a relay is left alone that wants something of the user first, a newer build or the new PIN. */
const longPause = 30 * minute;
/** Something is done about a refusal once in so long. */
const mendPause = minute;
/** After its device was registered anew, the relay is given so long to notice. */
const proofDelay = 3000;
/** A relay that tells a time further off isn't believed, or it could put what is written today below all to come, for good. */
const mostLead = 2 * day;
/** Who is let in again so soon has missed next to nothing. */
const moments = 10_000;
/** What the user is told of it. */
export const turnedAwayTitles: Readonly<Record<TurnedAway, string>> = {
  device_removed: "This device was removed from your account",
  device_unknown: "This relay doesn’t know this device",
  in_use_elsewhere: "Velmura is in use elsewhere with a copy of this device's data",
};
/** What the lane tells that is worth a line in the log. */
const worthNoting = /^(joined|pow|closed)$|^(resent:|send_error|error:)/;

/** Keeps the line to the relay and hands on what comes over it. */
export class RelayConnection extends Family {
  /** Where the account's relay is. */
  relayUrl = this.app.program.build.relay;
  relayStatus: RelayStatus = "offline";
  /** Shown to the user beside the status. */
  relayErrorText: string | undefined;
  /** Whether the relay answered when it was last asked; not known before. */
  relayAnswers: boolean | undefined;
  /** The identity with which the link has signed in. */
  channelIdentity: VelmuraIdentity | undefined;
  /** This device was signed out, and only the account's PIN brings it back. */
  signInNeeded = false;
  /** The relay takes a newer build only. */
  upgradeRequired = false;
  /** When this build came to its end. */
  upgradeUntil: string | undefined;
  /** This device was reported lost, and is erased then. */
  eraseAt: number | undefined;
  /** Why the relay isn't asked again in this run, unless the user wants it. */
  turnedAway: TurnedAway | undefined;
  /** As `isLeftOut`, but that outlasts a restart. */
  isRemoved = false;
  netVerdict: NetVerdict = "healthy";
  reachVerdict: ReachVerdict | undefined;
  reachProbing = false;
  readonly protocol = new RelayProtocol();

  readonly #leads = new Serial();
  readonly #clockLead = new ClockLead(this.app.clock, (lead, before) => {
    const keep = async () => {
      // The relay's clock was ahead, and has come nearer to this computer's. A clock that falls behind may itself be wrong.
      if (Math.abs(lead) < -before) await this.app.chatHistory.dateNoLater();
      // Not before, or what was dated by the old one would stay so if the program ends meanwhile.
      await this.app.secureStore.clockLead.save(lead);
    };
    this.app.aside("clock_fail", this.#leads.run(keep));
    // By the clock as it was, a call that comes may have seemed to be over, and a ping to be due.
    this.app.calls.vidovArs.remind();
    this.app.pings.remindOfThoseAhead();
  });
  /** For the lane, and for what is asked about others: over the account's own connections, the relay would see who it is. */
  readonly anonymousHttp = this.app.program.http.apart();
  readonly #inbox = new Inbox(this.app, () => this.#storeIsOpen);
  /** What could only be dealt with later may be ready now. */
  readonly lookAgain = () => this.#inbox.lookAgain();
  readonly #housekeeping = new JoinHousekeeping(this.app);
  /** When the relay let this device in last, by the steady clock. */
  letInAt = 0;
  /** When the relay let this device in, by the steady clock; of several times within moments the first, since some lines never last. */
  backAt = 0;
  /** By the wall clock, since the other one may stand still while a computer sleeps. */
  #lastJoin = Number.NEGATIVE_INFINITY;
  #storeIsOpen = false;
  /** Who is just being connected. Signing in may give the account other keys. */
  #connecting: { identity: VelmuraIdentity } | undefined;
  #nextTry: Timer | undefined;
  /** A new token leads to the question which device has it, so each has a pause of its own. */
  readonly #mends = new OncePer(this.app.clock, mendPause);

  override async load(): Promise<void> {
    const { program, secureStore } = this.app;
    this.relayUrl = await effectiveRelayUrl(await secureStore.relayUrl.read(), program);
    this.isRemoved = await secureStore.removedHere.read();
    this.#clockLead.recall(await secureStore.clockLead.read());
    await this.#housekeeping.recallFrontends();
    this.app.aside("relay_test_fail", this.testRelay());
    const followed = program.platform.net.follow(() => this.app.relayChannel?.renew(), this.app.ended);
    this.app.aside("network_fail", followed);
  }

  override joined(): void {
    this.#housekeeping.run();
  }

  /** Whoever unlocks Velmura wants to use it here. */
  override storeOpened(): void {
    if (this.turnedAway === "in_use_elsewhere") this.turnedAway = undefined;
  }

  override accountForgotten(): void {
    this.turnedAway = undefined;
    this.isRemoved = false;
    this.signInNeeded = false;
  }

  /** The host of a relay that isn't one of Velmura's own. Its users know whom to ask. */
  get foreignHost(): string | undefined {
    const isOwn = cellOf(this.app.program.build, this.relayUrl) !== undefined;
    return isOwn ? undefined : URL.parse(this.relayUrl)?.host;
  }

  /** The relay doesn't take this device for one of the account's. */
  get isLeftOut(): boolean {
    return this.turnedAway !== undefined && this.turnedAway !== "in_use_elsewhere";
  }

  /** The relay has let this device in, and the connection stands. */
  get channelJoined(): boolean {
    return this.app.relayChannel?.joined ?? false;
  }

  /**
   * When the relay was last put back from an older copy. Whoever has been told another time before, or none, has to ask others for what
   * the relay took in between.
   */
  get relayPutBackAt(): number | undefined {
    return this.app.relayChannel?.settings.putBackAt;
  }

  /**
   * What time it is at the relay, which says when it took each envelope: a computer's own clock may be minutes ahead. Never later
   * than here, since one that was behind may be set right at any moment.
   */
  get relayNow(): number {
    return this.app.clock.now() - Math.max(0, this.#clockLead.ms);
  }

  /** The time by which all date what they say, so that it has one order everywhere: the relay's, ahead of the clock here or behind it. */
  get sharedNow(): number {
    return this.toShared(this.app.clock.now());
  }

  /** The time that the relay tells, however far from that here. Only for what the relay itself checks, and the user's own devices. */
  get toldByRelay(): number {
    return this.app.clock.now() - this.#clockLead.ms;
  }

  /** When the relay took something, as far as it says so. */
  takenAt(relayAt: number | undefined): number {
    const now = this.sharedNow;
    return Math.min(relayAt ?? now, now);
  }

  /** A time of this computer's clock, by the relay's. */
  toShared(time: number): number {
    return time - this.#sharedLead;
  }

  /** A time of the relay's clock, by this computer's: for what others have dated and is compared with the clock here. */
  fromShared(time: number): number {
    return time + this.#sharedLead;
  }

  get #sharedLead(): number {
    const lead = this.#clockLead.ms;
    return Math.abs(lead) > mostLead ? 0 : lead;
  }

  /** Whether the clock here is days or months ahead of what the relay tells. */
  get isClockFarAhead(): boolean {
    return this.#clockLead.ms > mostLead;
  }

  noteRelayTime(askedAt: number, date?: string): void {
    this.#clockLead.note(askedAt, date);
  }

  /** After the clock here has jumped, the relay is asked what time it is: by itself it wouldn't say so for hours. */
  async checkClock(): Promise<void> {
    if (this.isClockDoubtful) await this.app.relay.health();
  }

  get isClockDoubtful(): boolean {
    return this.clockDoubtSince !== undefined;
  }

  get clockDoubtSince(): number | undefined {
    return this.#clockLead.doubtSince;
  }

  override stop(): void {
    this.disconnect();
  }

  /** Opens what had to wait for the history. */
  drainPreHydrationInbox(): void {
    this.app.aside("letters_fail", this.app.incoming.placeLeftLetters());
    this.#storeIsOpen = true;
    this.#inbox.drain();
  }

  /** From now on, what arrives waits for the history again. */
  holdInbox(): void {
    this.#storeIsOpen = false;
  }

  /** Opens the link when there is none and the account may have one. */
  async connectChannel(): Promise<void> {
    const { appLock, identity, log, quiet, relayChannel } = this.app;
    if (quiet.decoyActive || relayChannel || (identity && this.#connecting?.identity === identity)) return;
    if (appLock.locked) return log("relay", "connect_skip", { why: "locked" });
    if (this.turnedAway) return log("relay", "connect_skip", { why: this.turnedAway });
    if (!identity) return log("relay", "connect_skip", { why: "no_identity" });
    const attempt = { identity };
    this.#connecting = attempt;
    try {
      await this.#connect(attempt);
    } finally {
      if (this.#connecting === attempt) this.#connecting = undefined;
    }
  }

  /** The account has moved to new words while it was being connected, or because of what the link has brought. */
  override identityReplaced(): void {
    const { identity } = this.app;
    if (this.#connecting && identity && this.#connecting.identity === this.channelIdentity)
      this.#connecting.identity = identity;
    this.channelIdentity = identity;
  }

  /** For a locked account that has one thing to say: sealed envelopes can leave, and nothing arrives. */
  async connectLaneAlone(): Promise<Lines | undefined> {
    const { devices, identity, relayAccountId, secureStore } = this.app;
    const token = await secureStore.token.read();
    if (!identity || !relayAccountId || !token || this.turnedAway) return undefined;
    await devices.ensureDeviceId();
    await devices.loadDeviceToken();
    if (this.app.identity !== identity) return undefined;
    this.channelIdentity = identity;
    const lines = this.#newChannel(relayAccountId, token);
    lines.lane.connect();
    return lines;
  }

  /** Connects after a pause. A link tries again by itself, but there is none before the relay has let the account in. */
  connectLater(pause = connectPause): void {
    this.#nextTry?.stop();
    this.#nextTry = this.app.clock.after(pause, () => this.app.aside("connect_fail", this.connectChannel()));
  }

  /** Until the next `connectChannel`. What isn't said yet is lost. */
  disconnect(): void {
    this.app.relayChannel?.dispose();
    this.app.relayChannel = undefined;
    this.#housekeeping.stop();
    this.app.changed();
  }

  /** Tells the link whether anybody sees the window. If not, it may take its time. */
  applyBackground(): void {
    const { lifecycle, relayChannel } = this.app;
    if (relayChannel) relayChannel.background = lifecycle.inBackground;
  }

  async setRelayUrl(text: string): Promise<void> {
    const { program, secureStore } = this.app;
    const url = plainRelayUrl(text);
    await secureStore.relayUrl.save(url);
    this.relayUrl = await effectiveRelayUrl(url, program);
    this.app.changed();
  }

  /** The account is at this relay, and stays there from now on. Relays that a build or a link names later are for others. */
  async stayHere(): Promise<void> {
    const { program, secureStore } = this.app;
    if (!(await secureStore.relayUrl.read())) await secureStore.relayUrl.save(relayToKeep(program.build));
  }

  /** The relay for new accounts has let this one in, or a device of it. */
  async goneAlong(): Promise<void> {
    const { program, secureStore } = this.app;
    this.relayUrl = program.build.relay;
    await secureStore.relayUrl.save(relayToKeep(program.build));
  }

  /** Takes the account to the relay with which Velmura was started. Gives why it stays. */
  async goAlong(): Promise<string | undefined> {
    const { identity } = this.app;
    return identity && goAlong(this.app, identity);
  }

  async testRelay(): Promise<boolean> {
    this.relayAnswers = await this.app.relay.health();
    this.app.changed();
    return this.relayAnswers;
  }

  /** The user wants to be reached. Nothing turns it off again. */
  async setConnectedMode(): Promise<void> {
    const { identity, log, onboarding, settings } = this.app;
    await settings.set("connectedMode", true);
    log("relay", "connect_on");
    if (identity) await onboarding.registerWithRelay();
    await this.connectChannel();
  }

  setStatus(status: RelayStatus, errorText?: string): void {
    this.relayStatus = status;
    this.relayErrorText = errorText;
    this.app.changed();
  }

  /** Finds out what ails the way to the relay, for the user who looks at it. */
  async probeReachability(): Promise<void> {
    const { log, program, settings } = this.app;
    const isNeeded = settings.connectedMode && !this.channelJoined && !this.turnedAway;
    if (!isNeeded || this.reachProbing || this.#mends.isRecent("probe")) return;
    this.reachProbing = true;
    try {
      const verdict = await diagnose(program.platform, program.build, this.relayUrl);
      this.#mends.note("probe");
      if (verdict === this.reachVerdict || this.channelJoined) return;
      this.reachVerdict = verdict;
      log("net", "reach_verdict", { v: verdict });
      this.app.changed();
    } finally {
      this.reachProbing = false;
    }
  }

  noteEraseAt(eraseAt: number | undefined): void {
    this.eraseAt = eraseAt;
    this.app.changed();
  }

  /** `until` says when this build came to its end. The next join takes it back. */
  noteUpgradeRequired(until?: string): void {
    this.upgradeRequired = true;
    this.upgradeUntil = until;
    this.disconnect();
    this.connectLater(longPause);
  }

  noteTurnedAway(why: TurnedAway): void {
    if (why !== "in_use_elsewhere") {
      this.#noteRemoved(true);
      this.app.aside("call_end_fail", this.app.calls.leave());
    }
    this.disconnect();
    this.app.log("security", why);
    this.turnedAway = why;
    // The way to the relay is fine.
    this.netVerdict = "healthy";
    this.setStatus("error", turnedAwayTitles[why]);
  }

  #noteRemoved(isRemoved: boolean): void {
    if (this.isRemoved === isRemoved) return;
    this.isRemoved = isRemoved;
    this.app.aside("removal_unsaved", this.app.secureStore.removedHere.keep(isRemoved));
    this.app.aside("backup_schedule_fail", this.app.backups.schedule.armBackupSchedule());
  }

  /** The user wants to be let in again. */
  async comeBack(): Promise<void> {
    this.turnedAway = undefined;
    this.setStatus("registering");
    await this.connectChannel();
  }

  /** The user writes here, so this is where Velmura is in use. */
  noteUsed(): void {
    if (this.turnedAway === "in_use_elsewhere") this.app.aside("connect_fail", this.comeBack());
  }

  async noteJoined(): Promise<void> {
    const { clock, log, onboarding, program } = this.app;
    const now = clock.now();
    this.letInAt = clock.steady();
    if (Math.abs(now - this.#lastJoin) > moments) this.backAt = this.letInAt;
    this.#lastJoin = now;
    this.app.absence.noteBack();
    this.#noteRemoved(false);
    this.signInNeeded = false;
    this.eraseAt = undefined;
    this.upgradeRequired = false;
    this.upgradeUntil = undefined;
    onboarding.regionUnavailable = false;
    this.netVerdict = "healthy";
    this.reachVerdict = undefined;
    program.reachability.noteJoined();
    log("relay", "channel_joined");
    this.setStatus("registered");
    await this.app.announce("joined");
  }

  /** The connection is over, or couldn't be made. The channel tries again by itself. */
  async noteFailure(error?: string): Promise<void> {
    // The error was about a single frame that nobody could read.
    if (this.channelJoined) return;
    const { log, program } = this.app;
    const { reachability } = program;
    this.#housekeeping.stop();
    reachability.noteFailure(error);
    const verdict = reachability.verdict(this.channelJoined, await reachability.hasInterface());
    if (verdict !== this.netVerdict) log("net", "verdict", { v: verdict });
    this.netVerdict = verdict;
    this.app.changed();
    if (!handshakeRefused(error) || !this.#mends.take("token")) return;
    // The token may open nothing any more.
    this.disconnect();
    await this.connectChannel();
  }

  /** The relay wants to know which device this is: it is registered anew, and comes again. */
  async proveDevice(): Promise<void> {
    const { clock, devices } = this.app;
    if (!this.#mends.take("device")) return this.connectLater();
    await devices.registerAgain();
    await devices.refreshDevices();
    await clock.sleep(proofDelay);
    await this.connectChannel();
  }

  /** Another device may have let this one in just now. If it is turned away all the same, the next time comes by itself. */
  async checkApproval(): Promise<void> {
    if (this.#mends.take("approval")) await this.app.devices.checkApprovalNow();
  }

  async #connect(attempt: { identity: VelmuraIdentity }): Promise<void> {
    const { identity } = attempt;
    const { accountPin, accounts, devices, ended, log, lost } = this.app;
    if (accounts.betaFullHold) return log("relay", "connect_skip", { why: "beta_full" });
    if (accountPin.waitsForReset) {
      log("relay", "connect_skip", { why: "pin_reset_wait" });
      return lost.lostWhileLocked("reset_wait");
    }
    if (!(await this.app.rows.open())) {
      // Without the pinned keys, anybody could pass for a friend.
      log("relay", "connect_skip", { why: "rows_unreadable" });
      return this.connectLater();
    }
    this.channelIdentity = identity;
    await devices.ensureDeviceId();
    await devices.loadDeviceToken();
    const login = await relayCredentials(this.app, identity);
    if (login) this.app.aside("relay_unsaved", this.stayHere());
    // The relay lets no device connect that it doesn't know.
    if (login) await devices.deviceToken();
    if (login && (await accountPin.keepsOut())) {
      log("relay", "connect_skip", { why: "pin_changed" });
      // Whoever answers the question connects. Until then, this device hears only here of what happens to the account.
      this.connectLater(accountPin.isAsked ? longPause : connectPause);
      return lost.lostWhileLocked("pin_changed");
    }
    // The lock, or another account, may have come first.
    if (login && !this.turnedAway && !ended.aborted && this.app.identity === attempt.identity)
      this.#open(login.accountId, login.token);
  }

  #open(accountId: string, token: string): void {
    const { channel, lane } = this.#newChannel(accountId, token);
    this.applyBackground();
    lane.connect();
    channel.connect();
    this.app.aside("device_record_fail", this.app.devices.ensureDeviceRecord());
    void this.app.abuseKeys.ensureAbuseKey();
  }

  #newChannel(accountId: string, token: string): Lines {
    const { calls, clock, devices, log, program, sealing } = this.app;
    const { build, http, netMeter, powSolver } = program;
    const { protocol, relayUrl } = this;
    const parts = { build, clock, http, log, netMeter, powSolver, protocol };
    const lane = new SealedLane(
      { ...parts, http: this.anonymousHttp },
      {
        relayUrl,
        mayIdle: () => calls.engine.phase === "idle" && !calls.live,
        onEvent: (event) => {
          if (worthNoting.test(event)) log("relay", "sealed_lane", { e: event.slice(0, 60) });
          if (event === "joined") this.app.outbox.wake();
        },
      },
    );
    const channel = new RelayChannel(parts, {
      accountId,
      relayUrl,
      token,
      lane,
      presPrivate: this.app.presence.sharing.presPrivate,
      deviceId: devices.deviceId,
      deviceToken: () => devices.deviceTokenCache,
      seal: (to, ciphertext, device) => sealing.sealFor(to, ciphertext, device),
      officialAccountId: build.official.accountId,
      onSealedOnlyHeld: (n) => log("crypto", "sealed_only_held", { n }),
      onEvent: (event) => this.#take(event),
    });
    this.app.relayChannel = channel;
    return { channel, lane };
  }

  async #take(event: RelayEvent): Promise<void> {
    if (event.type === "message") return this.#inbox.take(event.data);
    const taken = takeRelayEvent(this.app, event);
    // Presence comes all the time, and tells its own views.
    if (event.type !== "presence") this.app.changed();
    await taken;
  }
}

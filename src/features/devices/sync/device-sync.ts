import { Family } from "#core/family.ts";
import { utf8 } from "#crypto/primitives/encoding.ts";
import { noLimit } from "#net/channel/relay-item.ts";
import { logError } from "#platform/log-error.ts";
import { PlatformError } from "#platform/platform.ts";
import type { Json } from "#records/message.ts";
import { readKeyOfWords } from "#storage/backup-key.ts";
import { leavesBefore } from "../signals/leaving.ts";
import type { DeviceSignal } from "../signals/signals.ts";
import { DataLink } from "./data-link.ts";
import { otherDevice } from "./device-label.ts";
import { LanSyncOffer, LanSyncServer, lanConnect } from "./local-network.ts";
import { SealedTransport, syncKeys } from "./sealed-transport.ts";
import type { SyncCounts, SyncResult, SyncSession, SyncStage } from "./sync-session.ts";
import { noRoom, SyncFailure, type SyncTransport } from "./transport.ts";

const answerMs = 90_000;
const cancelMs = 2000;
const channel = { label: "velmura-sync", protocol: "velmura-sync" };

/** The sync that runs, or the last one until the user has seen how it ended. */
export interface DeviceSyncState extends Readonly<SyncCounts>, Readonly<SyncResult> {
  readonly mode: "linked" | "lan";
  /** What the other device is called. */
  readonly label: string;
  readonly stage: SyncStage;
  /** Why it is over. */
  readonly error?: string | undefined;
  /** What the other device has to scan. */
  readonly code?: string | undefined;
  /** The other device runs a version that couldn't open what this one has, and so got nothing. */
  readonly isPeerTooOld?: boolean;
}

/** The other device, and what both call their sync. */
interface Peer {
  readonly device: string;
  readonly sid: string;
}

export interface SyncInvite extends Peer {
  readonly label: string;
}

/** One attempt. Whatever it opens ends with it, and it can change no state but its own. */
interface Run {
  /** Replaced with each change. */
  state: DeviceSyncState;
  readonly end: AbortController;
  /** For a linked sync. */
  peer: Peer | undefined;
  link?: DataLink;
  server?: LanSyncServer;
  /** Settles when nothing of it goes on. */
  going?: Promise<void>;
}

/** Gives two devices of the user the history that the other one has. */
export class DeviceSync extends Family {
  syncInvite: SyncInvite | undefined;
  #run: Run | undefined;

  get deviceSync(): Readonly<DeviceSyncState> | undefined {
    return this.#run?.state;
  }

  get syncBusy(): boolean {
    return this.#run !== undefined && !isOver(this.#run.state);
  }

  get myDeviceLabel(): string {
    return this.app.program.platform.device.name;
  }

  override hangUp(): Promise<void> {
    this.syncInvite = undefined;
    return this.cancelSync();
  }

  /** The lock shows nothing of it, and the history is closed. */
  override async storeClosed(): Promise<void> {
    await this.hangUp();
    this.#run = undefined;
  }

  /** Asks another device of the account. */
  async startLinkedSync(device: string, label: string): Promise<void> {
    if (this.syncBusy) return;
    // That device has asked already.
    if (this.syncInvite?.device === device) return this.acceptSyncInvite();
    const peer = { device, sid: this.app.linking.signals.newSid() };
    const run = this.#begin("linked", label, "waiting", peer);
    this.app.clock.after(answerMs, () => {
      if (run.state.stage !== "waiting") return;
      this.#fail(run, "Your other device did not answer. Open Velmura on it and try again.");
      // Once that device is on, it would else ask the user about a sync that is over.
      void this.#tell(peer, { k: "cancel" });
    });
    this.app.log("sync", "invite_out");
    await this.#tell(peer, { k: "invite", label: this.myDeviceLabel }, run, "msg");
  }

  async acceptSyncInvite(): Promise<void> {
    const invite = this.syncInvite;
    this.#ask(undefined);
    if (!invite || this.syncBusy) return;
    const run = this.#begin("linked", invite.label, "connecting", invite);
    await this.#runLinked(run, invite, false);
  }

  rejectSyncInvite(): void {
    const invite = this.syncInvite;
    this.#ask(undefined);
    if (invite) void this.#tell(invite, { k: "reject" });
  }

  /** Done once nothing of it goes on. */
  async cancelSync(): Promise<void> {
    const run = this.#run;
    if (!run || isOver(run.state)) return;
    this.#fail(run, "Stopped.");
    if (run.peer) await this.#tell(run.peer, { k: "cancel" });
    await run.going;
  }

  /** Gives the code that the other device has to scan; nothing when there can't be one. */
  async startLanSyncListen(): Promise<string | undefined> {
    const { clock, identity, log, program } = this.app;
    if (this.syncBusy) return undefined;
    const run = this.#begin("lan", otherDevice, "waiting");
    const secret = identity?.syncKey();
    const server =
      secret &&
      (await LanSyncServer.start(program.platform.net, secret, clock).catch((error) =>
        logError(log, "lan_listen_fail", error),
      ));
    if (!server) {
      this.#fail(run, "This device is not on a Wi-Fi or local network.");
      return undefined;
    }
    run.server = server;
    // The sync may have been stopped meanwhile, and the port must not stay open.
    if (isOver(run.state)) {
      await server.close();
      return undefined;
    }
    const code = server.offer.encode();
    this.#set(run, { code });
    log("sync", "lan_listen", { hosts: server.offer.hosts.length });
    void this.#attempt(run, "The other device could not connect.", async () => {
      const transport = await server.accept().catch((error) => {
        const late = error instanceof PlatformError && error.code === "timeout";
        throw late ? new SyncFailure("No device connected. Show the code again to try once more.") : error;
      });
      this.#set(run, { stage: "exchanging", code: undefined });
      return transport;
    });
    return code;
  }

  async startLanSyncScan(code: string): Promise<void> {
    const { clock, identity, program } = this.app;
    if (this.syncBusy) return;
    const run = this.#begin("lan", otherDevice, "connecting");
    const offer = LanSyncOffer.parse(code.trim());
    if (!offer) return this.#fail(run, "That is not a Velmura sync code.");
    if (!identity) return this.#fail(run, "This device has no identity yet.");
    await this.#attempt(run, "could not reach the other device on this network", () =>
      lanConnect(program.platform.net, offer, identity.syncKey(), clock),
    );
  }

  clearSyncResult(): void {
    if (this.syncBusy) return;
    this.#run = undefined;
    this.app.changed();
  }

  /** What another device of the account says about a sync. */
  handleSyncSignal({ body, device, relayAt, sid }: DeviceSignal): void {
    if (sid === undefined) return;
    const { k: kind } = body;
    if (kind === "invite") {
      // Nobody waits for the answer any more, also where the device was killed before it could say so.
      const { clock, connection } = this.app;
      const age = relayAt === undefined ? 0 : connection.relayNow - relayAt;
      if (age > answerMs) return;
      if (this.syncBusy) this.#meet({ device, sid });
      else {
        const invite = { sid, device, label: this.app.devices.listedName(device) ?? otherDevice };
        this.#ask(invite);
        clock.after(answerMs - Math.max(age, 0), () => this.syncInvite === invite && this.#ask(undefined));
      }
      return;
    }
    // A device that has thought better of it.
    if (kind === "cancel" && this.syncInvite?.sid === sid && this.syncInvite.device === device) {
      this.#ask(undefined);
      return;
    }
    const run = this.#run;
    if (!run || isOver(run.state) || run.peer?.sid !== sid || run.peer.device !== device) return;
    if (kind === "accept" && run.state.stage === "waiting") {
      this.#set(run, { stage: "connecting" });
      void this.#runLinked(run, run.peer, true);
    } else if (kind === "reject") this.#fail(run, "Your other device said no.");
    else if (kind === "sig") run.link?.onSignal(body.sig);
    else if (kind === "cancel") this.#fail(run, "Stopped.");
  }

  #ask(invite: SyncInvite | undefined): void {
    this.syncInvite = invite;
    if (invite) this.app.aside("sync_leave_fail", this.#dropWithout(invite));
    this.app.changed();
  }

  async #dropWithout(invite: SyncInvite): Promise<void> {
    if (await leavesBefore(this.app, invite.device, () => invite !== this.syncInvite)) this.#ask(undefined);
  }

  /** Two devices have asked each other at once, so neither has to answer. Of the two syncs the same one goes on at both. */
  #meet(theirs: Peer): void {
    const run = this.#run;
    if (run?.state.stage !== "waiting" || run.peer?.device !== theirs.device) return;
    if (run.peer.sid < theirs.sid) return;
    run.peer = theirs;
    this.#set(run, { stage: "connecting" });
    void this.#runLinked(run, theirs, false);
  }

  #begin(mode: DeviceSyncState["mode"], label: string, stage: SyncStage, peer?: Peer): Run {
    const nothing = { sent: 0, sendTotal: 0, received: 0, receiveTotal: 0, newHere: 0, newThere: 0 };
    const run = { state: { mode, label, stage, ...nothing }, end: new AbortController(), peer };
    this.#run = run;
    if (peer) this.app.aside("sync_leave_fail", this.#endWithout(peer.device, run));
    this.app.changed();
    return run;
  }

  async #endWithout(device: string, run: Run): Promise<void> {
    if (await leavesBefore(this.app, device, () => isOver(run.state) || run !== this.#run))
      this.#fail(run, "Your other device was removed from your account.");
  }

  #set(run: Run, change: Partial<DeviceSyncState>): void {
    if (isOver(run.state)) return;
    run.state = { ...run.state, ...change };
    this.app.changed();
  }

  #fail(run: Run, error: string): void {
    if (isOver(run.state)) return;
    this.app.log("sync", "fail", { why: error });
    this.#set(run, { error, code: undefined });
    run.end.abort();
    void run.server?.close();
  }

  /** What is said for a run doesn't outlive it. */
  #tell({ device, sid }: Peer, body: Json, run?: Run, wake: "msg" | "none" = "none"): Promise<void> {
    const isWanted = () => !run || !isOver(run.state);
    const how = { late: noLimit, isWanted, sid, wake };
    return this.app.linking.signals.sendXf(device, { op: "sync", ...body }, how);
  }

  /** The device that has invited opens the channel. */
  #runLinked(run: Run, peer: Peer, begins: boolean): Promise<void> {
    const link = new DataLink(this.app, {
      channel,
      signal: (sig) => void this.#tell(peer, { k: "sig", sig }, run),
      log: (event, fields) => this.app.log("sync", `sync_${event}`, fields),
    });
    run.link = link;
    run.end.signal.addEventListener("abort", () => link.dispose());
    return this.#attempt(run, "could not connect to your other device", async () => {
      const opening = link.open(begins);
      opening.catch(() => {});
      if (!begins) await this.#tell(peer, { k: "accept" }, run);
      const raw = await opening;
      const secret = this.app.identity?.syncKey();
      if (!secret) throw new SyncFailure("This device has no identity yet.");
      return SealedTransport.over(raw, syncKeys(secret, utf8(peer.sid), "velmura-rtc-sync-v1", begins));
    });
  }

  /** `otherwise` is what the user is told when there is no better reason. */
  #attempt(run: Run, otherwise: string, connect: () => Promise<SyncTransport>): Promise<void> {
    run.going = this.#connectAndSync(run, connect).catch(async (error) => {
      // The word that it was stopped comes by another way, and may be the slower one.
      if (run.peer) await this.app.clock.sleep(cancelMs, run.end.signal).catch(() => {});
      if (!isOver(run.state) && !(error instanceof SyncFailure)) logError(this.app.log, "sync", error);
      this.#fail(run, error instanceof SyncFailure ? error.message : otherwise);
    });
    return run.going;
  }

  async #connectAndSync(run: Run, connect: () => Promise<SyncTransport>): Promise<void> {
    try {
      const transport = await connect();
      if (run.end.signal.aborted) return transport.cut();
      const session = await this.#sessionOver(transport, run);
      const result = await session.run();
      this.#set(run, { ...result, stage: "done" });
      await this.app.losses.close("missed_chats");
    } finally {
      run.link?.dispose();
      await run.server?.close();
    }
  }

  async #sessionOver(transport: SyncTransport, run: Run): Promise<SyncSession> {
    const { SyncSession } = await import("./sync-session.ts");
    const { backups, clock, log, program, storage } = this.app;
    const { files, jobs } = program.platform;
    const { signal } = run.end;
    return new SyncSession({
      clock,
      files,
      jobs,
      signal,
      transport,
      newFile: () => storage.newScratchFile("sync-in.vlmb"),
      manifest: () => this.syncManifest(),
      deltaFor: (manifest) => this.syncDeltaFor(manifest, run),
      async take(path) {
        const count = await backups.restore.importDelta(path, signal);
        if (count !== undefined) return count;
        const isFull = backups.restore.importError !== undefined;
        throw new SyncFailure(isFull ? noRoom : "what the other device sent could not be taken");
      },
      // The last one comes with the counts.
      onStage: (stage) => stage === "done" || this.#set(run, { stage }),
      onProgress: (counts) => this.#set(run, counts),
      log: (event, fields) => log("sync", event, fields),
    });
  }

  /** What this device holds, for another one to compare. */
  async syncManifest(): Promise<Uint8Array[]> {
    const { backups, program, rows, storage } = this.app;
    const pieces: Uint8Array[] = [];
    await program.platform.archives.manifest({
      history: await backups.archives.history(),
      device: this.myDeviceLabel,
      root: storage.root,
      official: program.build.official.accountId,
      // What was deleted here is named too, so that the other device doesn't send it.
      recordings: [...rows.recordings.all.keys(), ...rows.deletedRecordings.all.keys()],
      take: async (piece) => {
        pieces.push(piece);
      },
    });
    return pieces;
  }

  /** Gives a sealed file with what the device of this manifest lacks; nothing when it lacks nothing, or is too old to open it. */
  async syncDeltaFor(manifest: readonly Uint8Array[], run: Run): Promise<string | undefined> {
    const { backups, connection, identity, log, program, requests, secureStore, storage } = this.app;
    const shared = identity?.syncArchiveKey();
    if (!shared) {
      log("sync", "delta_skip", { why: "no_identity" });
      return undefined;
    }
    const path = await storage.newScratchFile("sync-out.vlmb");
    try {
      const written = await program.platform.archives.writeDelta({
        path,
        root: storage.root,
        manifest: async (piece) => manifest[piece],
        history: await backups.archives.history(),
        official: program.build.official.accountId,
        requests: [...requests.requestIds],
        recordings: await backups.archives.recordedCalls(),
        withdrawn: await backups.archives.keptBack(),
        keys: { shared, words: await readKeyOfWords(secureStore) },
        now: connection.sharedNow,
        signal: AbortSignal.any([run.end.signal, backups.archives.untilClosed]),
      });
      if (!written.nothing) {
        log("sync", "delta_built", {
          msgs: written.messages,
          files: written.files,
          recs: written.recordings,
        });
        return path;
      }
      if (written.nothing === "unreadable") throw new SyncFailure("the other device sent no manifest");
      if (written.nothing === "no key") {
        log("sync", "delta_skip", { why: "peer_too_old" });
        this.#set(run, { isPeerTooOld: true });
      } else log("sync", "delta_empty");
    } catch (error) {
      await storage.disposeTmp(path);
      throw error;
    }
    await storage.disposeTmp(path);
    return undefined;
  }
}

function isOver({ error, stage }: DeviceSyncState): boolean {
  return error !== undefined || stage === "done";
}

import { Family } from "#core/family.ts";
import { asInteger } from "#core/json.ts";
import { noLimit } from "#net/channel/relay-item.ts";
import { errorText } from "#platform/log-text.ts";
import type { Json } from "#records/message.ts";
import { readKeyOfWords } from "#storage/backup-key.ts";
import { leavesBefore } from "../signals/leaving.ts";
import type { DeviceSignal } from "../signals/signals.ts";
import { otherDevice } from "../sync/device-label.ts";
import { TransferEngine } from "./transfer-engine.ts";

/** What another device of the user asks for. */
export interface TransferInvite {
  readonly sid: string;
  readonly device: string;
  /** 0 when it isn't known yet. */
  readonly bytes: number;
  readonly label: string;
  /** "send": it wants to give everything to this device. "pull": it asks to be given everything. */
  readonly kind: "send" | "pull";
}

/** Moves all that the account has on one device to another one. One move runs at a time. */
export class Transfer extends Family {
  engine: TransferEngine | undefined;
  /** Waits for the user's answer. */
  invite: TransferInvite | undefined;
  #peer: string | undefined;
  /** The names by which the other device knows the move: that of its own request counts as well. The last one is current. */
  #sids: readonly string[] = [];
  /** The sealed copy of everything, for as long as it is needed. */
  #archive: string | undefined;
  /** What the other device calls its request for everything, while that is prepared here. */
  #askedBy: string | undefined;
  /** This device has asked to be sent everything, and hasn't been offered it yet. */
  #pullAsked = false;

  /** The account is left, locked or wiped. */
  override async hangUp(): Promise<void> {
    const { invite } = this;
    this.invite = undefined;
    if (invite) await this.#decline(invite);
    await this.cancelTransfer();
  }

  /** Offers everything to this device of the user. */
  async startHistorySend(device: string, { askedBy }: { askedBy?: string } = {}): Promise<void> {
    const { backups, linking, log, program, storage } = this.app;
    if (this.engine?.isRunning) return;
    const engine = this.#begin(device, askedBy ?? linking.signals.newSid(), true);
    this.#askedBy = askedBy;
    engine.enter("preparing");
    log("backup", "xf_prepare");
    const path = await backups.archives.exportBackupToFile({ sealedFor: await this.#keyFor(device) });
    // The user may have thought better of it meanwhile, and even have begun another move.
    if (engine.isOver || engine !== this.engine) return storage.disposeTmp(path);
    const facts = path === undefined ? undefined : await program.platform.files.stat(path);
    if (!facts) return engine.giveUp("could not prepare the archive");
    this.#archive = path;
    engine.lacksSome = backups.archives.lacksMessages;
    engine.totalBytes = facts.size;
    engine.enter("waiting");
    this.#offer(engine);
    await linking.move.packed(device, engine.lacksSome);
  }

  #offer({ totalBytes: bytes }: TransferEngine): void {
    const { linking, log, program } = this.app;
    if (this.#askedBy !== undefined) this.#sids = [this.#askedBy, linking.signals.newSid()];
    void this.#tell({ op: "invite", bytes, label: program.platform.device.name }, "msg");
    log("backup", "xf_invite", { bytes });
  }

  /** Asks this device of the user for everything that it has. It may have missed the first time. */
  async startHistoryReceive(device: string): Promise<void> {
    const { linking, log, program } = this.app;
    const isAsking = this.#pullAsked && this.engine?.phase === "waiting" && device === this.#peer;
    if (!isAsking) {
      if (this.engine?.isRunning) return;
      this.#begin(device, linking.signals.newSid(), false).enter("waiting");
      this.#pullAsked = true;
    }
    void this.#tell({ op: "pull", label: program.platform.device.name }, "msg");
    log("backup", "xf_pull");
  }

  async acceptTransferInvite(): Promise<void> {
    const { invite } = this;
    this.#ask(undefined);
    if (invite) await this.#accept(invite);
  }

  async #accept(invite: TransferInvite): Promise<void> {
    const { device, kind, sid } = invite;
    const { engine } = this;
    if (engine?.isRunning) {
      if (device !== this.#peer) return this.#decline(invite);
      const isOpen = engine.phase === "preparing" || engine.phase === "waiting";
      if (kind === "pull" && engine.isSender && isOpen) return this.#join(invite, engine);
      // That device has offered the same at once, or has begun anew after a cut that this one hasn't noticed.
      await this.cancelTransfer();
    }
    if (kind === "pull") return this.startHistorySend(device, { askedBy: sid });
    this.#receive(invite);
  }

  #join({ sid }: TransferInvite, engine: TransferEngine): void {
    this.#askedBy = sid;
    this.#sids = [sid];
    if (engine.phase === "waiting") this.#offer(engine);
  }

  rejectTransferInvite(): void {
    const { invite } = this;
    this.#ask(undefined);
    if (invite) void this.#decline(invite);
  }

  /** Ends the move on both devices. */
  async cancelTransfer(): Promise<void> {
    this.#pullAsked = false;
    // The account may be about to close, and with it the way to the other device.
    await this.engine?.cancel();
    await this.#dropArchive();
  }

  /** The device that gets everything has the words too. */
  get areWordsThere(): boolean {
    const { devices } = this.app;
    return this.engine?.isSender ? devices.isHolder(this.#peer) : !devices.linkedWithoutWords;
  }

  isWith(device: string): boolean {
    return this.engine?.isRunning === true && this.#peer === device;
  }

  /** The user has read how it went. */
  clearResult(): void {
    if (this.engine?.isRunning) return;
    this.engine = undefined;
    this.app.changed();
  }

  /** Takes a signal of the other device. A third one has no say in a move between two. */
  handleTransfer({ body, device, op, sid }: DeviceSignal): void {
    const { engine, invite } = this;
    const isMine = sid !== undefined && device === this.#peer && this.#sids.includes(sid);
    this.app.log("backup", "xf_in", { op, mine: isMine });
    if (sid === undefined) return;
    if (op === "invite" || op === "pull") this.#takeInvite(op, sid, device, body);
    else if (isMine && engine) this.#takeAnswer(engine, op, body);
    else if (op === "cancel" && device === invite?.device && sid === invite.sid) this.#ask(undefined);
  }

  #takeAnswer(engine: TransferEngine, op: string, body: Json): void {
    const waits = engine.phase === "waiting";
    if (op === "accept") {
      if (!waits || !engine.isSender) return;
      // The other device may have asked as well, and has its answer.
      if (this.invite?.device === this.#peer) this.#ask(undefined);
      this.app.aside("xf_send_fail", this.#send(engine));
    } else if (op === "reject") {
      if (waits) engine.fail("your other device declined");
    } else engine.onSignal(body);
    if (engine.phase === "failed") this.app.aside("xf_drop_fail", this.#dropArchive());
  }

  #takeInvite(op: "invite" | "pull", sid: string, device: string, body: Json): void {
    const { onboarding, storeBoot } = this.app;
    // Nobody is asked above the lock.
    if (!storeBoot.isOpen || !onboarding.onboarded) return;
    const label = this.app.devices.listedName(device) ?? otherDevice;
    const bytes = op === "pull" ? 0 : Math.max(asInteger(body.bytes) ?? 0, 0);
    const invite = { sid, device, bytes, label, kind: op === "pull" ? "pull" : "send" } as const;
    const wasAskedFor = op === "invite" && this.#pullAsked && device === this.#peer;
    if (wasAskedFor && this.engine?.phase === "waiting") {
      // An earlier offer of that device is answered with this one.
      if (this.invite?.device === device) this.#ask(undefined);
      this.#receive(invite);
    } else if (op === "pull" && this.app.linking.move.givesChatsTo(device)) {
      this.app.aside("xf_accept_fail", this.#accept(invite));
    } else {
      // One question at a time. The device whose question goes isn't left waiting.
      if (this.invite && this.invite.device !== device) void this.#decline(this.invite);
      this.#ask(invite);
    }
  }

  #ask(invite: TransferInvite | undefined): void {
    this.invite = invite;
    if (invite) this.app.aside("xf_leave_fail", this.#dropWithout(invite));
    this.app.changed();
  }

  async #dropWithout(invite: TransferInvite): Promise<void> {
    if (await leavesBefore(this.app, invite.device, () => invite !== this.invite)) this.#ask(undefined);
  }

  async #decline({ device, sid }: TransferInvite): Promise<void> {
    await this.app.linking.signals.sendXf(device, { op: "reject" }, { late: noLimit, sid });
  }

  #begin(device: string, sid: string, isSender: boolean): TransferEngine {
    this.engine?.dispose();
    this.#peer = device;
    this.#sids = [sid];
    this.#pullAsked = false;
    const engine = new TransferEngine(this.app, isSender, (body) => this.#tell(body));
    this.engine = engine;
    this.app.aside("xf_leave_fail", this.#endWithout(device, engine));
    this.app.changed();
    return engine;
  }

  async #endWithout(device: string, engine: TransferEngine): Promise<void> {
    const isOver = () => engine.isOver || engine !== this.engine;
    if (!(await leavesBefore(this.app, device, isOver))) return;
    await engine.giveUp("your other device was removed from your account");
    await this.#dropArchive();
  }

  /** Nothing but its end outlives a move. */
  async #tell(body: Json, wake: "msg" | "none" = "none"): Promise<void> {
    const { engine } = this;
    const peer = this.#peer;
    const sid = this.#sids.at(-1);
    const isWanted = () => body.op === "cancel" || (engine === this.engine && engine?.isOver !== true);
    const how = { late: noLimit, isWanted, sid, wake };
    if (peer !== undefined) await this.app.linking.signals.sendXf(peer, body, how);
  }

  /** What comes of the words alone. A device without them has the key that all devices share. */
  async #keyFor(device: string): Promise<string | undefined> {
    const { devices, identity, secureStore } = this.app;
    const ofWords = devices.isHolder(device) ? await readKeyOfWords(secureStore) : undefined;
    return ofWords ?? identity?.syncArchiveKey();
  }

  async #send(engine: TransferEngine): Promise<void> {
    const path = this.#archive;
    if (!path) return;
    try {
      await engine.startSend(path);
    } finally {
      await this.#dropArchive();
    }
  }

  #receive({ bytes, device, sid }: TransferInvite): void {
    const engine = this.#begin(device, sid, false);
    engine.totalBytes = bytes;
    this.app.aside("xf_receive_fail", this.#receiveInto(engine, device));
    void this.#tell({ op: "accept" });
  }

  async #receiveInto(engine: TransferEngine, from: string): Promise<void> {
    const { linking, losses, storage } = this.app;
    // The file is named here, whatever the other device calls the move.
    const path = await storage.newScratchFile("transfer.velmura");
    try {
      await engine.startReceive(path, (archive, signal) => this.#bringIn(archive, signal));
    } finally {
      await storage.disposeTmp(path);
    }
    if (engine.phase === "done") await losses.close("missed_chats");
    await linking.move.received(from, engine);
  }

  async #bringIn(archive: string, signal: AbortSignal): Promise<number | undefined> {
    const { backups, log } = this.app;
    const added = await backups.restore.importFromDevice(archive, signal).catch((error) => {
      log("backup", "xf_import_err", { err: errorText(error) });
      return undefined;
    });
    log("backup", "xf_import", { msgs: added });
    return added;
  }

  async #dropArchive(): Promise<void> {
    const path = this.#archive;
    this.#archive = undefined;
    await this.app.storage.disposeTmp(path);
  }
}

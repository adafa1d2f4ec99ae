import { minute } from "#core/durations.ts";
import { Family } from "#core/family.ts";
import { asObject, asText, asTexts, readJsonObject } from "#core/json.ts";
import type { HeldShare } from "#features/security/recovery/pieces.ts";
import { noLimit } from "#net/channel/relay-item.ts";
import type { Timer } from "#platform/clock.ts";
import type { Json } from "#records/message.ts";
import type { DeviceSignal } from "../signals/signals.ts";
import type { TransferEngine } from "../transfer/transfer-engine.ts";

/** What a new device needs before the old one may go, in the order in which it comes. */
const parts = ["chats", "words"] as const;
export type MovePart = (typeof parts)[number];

/** How long after a cut the chats are asked for again. Each further time it is twice as long. */
const shortestPause = minute;

/** What the new device is told of the move, sealed, together with the account's keys. */
export interface MoveInvitation {
  readonly sid: string;
  readonly device: string | undefined;
  /** Of other people's recovery keys, which nobody else might have any more. */
  readonly pieces: readonly HeldShare[];
}

/** Where a move stands. Both devices keep it. */
interface MoveRecord {
  /** What the two call it. */
  readonly sid: string;
  /** This is the old device. */
  readonly isOld: boolean;
  /** The other one. The old device knows it from its first word on. */
  readonly other: string | undefined;
  /** What has come to the new device. */
  readonly there: readonly string[];
  /** The old device couldn't read some of what it had. */
  readonly lacksSome: boolean;
}

/** Leads from an old device to a new one: the account, then the chats, then the words. The new one asks, and says what it has. */
export class Move extends Family {
  #record: MoveRecord | undefined;
  #again: Timer | undefined;
  #pause = shortestPause;

  override async load(): Promise<void> {
    const { isOld, lacksSome, other, sid, there } =
      readJsonObject((await this.app.secureStore.move.read()) ?? "") ?? {};
    if (typeof sid !== "string") return;
    this.#record = {
      sid,
      isOld: isOld === true,
      other: asText(other),
      there: asTexts(there),
      lacksSome: lacksSome === true,
    };
  }

  override joined(): void {
    this.#pause = shortestPause;
    this.goOn();
  }

  /** The words may have been typed here. */
  override identityReplaced(): void {
    this.goOn();
  }

  get current(): Readonly<MoveRecord> | undefined {
    return this.#record;
  }

  /** What the new device still needs. One that has left the account doesn't count as new any more. */
  get missing(): MovePart[] {
    const { isOld, there } = this.#record ?? {};
    return parts.filter((part) => !there?.includes(part) || (isOld && this.isCutOff));
  }

  /** The other device has left the account, so nothing more comes from it, or goes there. */
  get isCutOff(): boolean {
    const { devices } = this.app;
    const { other } = this.#record ?? {};
    const isHere = () => devices.siblingDevices().some(({ device_id }) => device_id === other);
    return other !== undefined && devices.hasOthers !== undefined && !isHere();
  }

  /** On the old device, before the new one finds this invitation at the relay: its first word may come before the relay's answer. */
  async begin(): Promise<MoveInvitation> {
    const { devices, linking, recovery } = this.app;
    const sid = linking.signals.newSid();
    await this.#keep({ sid, isOld: true, other: undefined, there: [], lacksSome: false });
    return { sid, device: devices.deviceId, pieces: recovery.pieces.toTakeAlong };
  }

  /** Begins the move on the new device. If it was only linked, it was told of none. */
  async follow(told: unknown): Promise<void> {
    const { device, pieces, sid } = asObject(told) ?? {};
    const isMove = typeof device === "string" && typeof sid === "string";
    await this.#keep(isMove ? { sid, isOld: false, other: device, there: [], lacksSome: false } : undefined);
    if (isMove) await this.app.recovery.pieces.takeAlong(pieces);
    // Missed chats travel by themselves only in a move.
    else await this.app.losses.note("missed_chats");
    this.goOn();
  }

  /** Ends the move. Both devices stay on the account, each with what it has. */
  async end(): Promise<void> {
    const { linking } = this.app;
    const { other, sid } = this.#record ?? {};
    await this.#keep(undefined);
    if (other === undefined) return;
    if (linking.transfer.isWith(other)) await linking.transfer.cancelTransfer();
    await this.#tell(other, sid, { over: true });
  }

  /** The user has moved the account to that device, and isn't asked once more whether it gets the chats. */
  givesChatsTo(device: string): boolean {
    return this.#record?.isOld === true && this.#record.other === device && this.missing.includes("chats");
  }

  /** Everything is packed for that device, but for what can't be read here. */
  async packed(device: string, lacksSome: boolean): Promise<void> {
    const record = this.#record;
    if (record?.isOld && record.other === device) await this.#keep({ ...record, lacksSome });
  }

  /** How a device has got the chats of another one. */
  async received(from: string, { isStopped, phase }: TransferEngine): Promise<void> {
    const { clock, connection } = this.app;
    if (!this.#record || this.#record.isOld || this.#record.other !== from) return;
    if (phase === "done") {
      await this.#note("chats");
      this.goOn();
    } else if (!isStopped && connection.channelJoined) {
      this.#again = clock.after(this.#pause, () => this.goOn());
      this.#pause *= 2;
    }
  }

  /** What the other device says. */
  take({ body, device, sid }: DeviceSignal): void {
    const record = this.#record;
    if (sid === undefined) return;
    if (!record || record.sid !== sid || (record.other ?? device) !== device) {
      // The other device waits for a move that was ended while it was off.
      if (body.over !== true) void this.#tell(device, sid, { over: true });
    } else if (body.over === true) this.app.aside("move_fail", this.#keep(undefined));
    else if (record.isOld)
      this.app.aside("move_fail", this.#keep({ ...record, other: device, there: asTexts(body.there) }));
    else this.goOn();
  }

  /** The new device says what it has, and asks for the chats. The old one wants to hear it, since it may have been off. */
  goOn(): void {
    this.#again?.stop();
    this.app.aside("move_fail", this.#next());
  }

  async #next(): Promise<void> {
    const { connection, linking } = this.app;
    if (!this.#record || !connection.channelJoined) return;
    if (!this.#record.isOld && (await this.#keepsWords())) await this.#note("words");
    const { isOld, other, sid, there } = this.#record ?? {};
    if (other === undefined || this.isCutOff) return;
    await this.#tell(other, sid, isOld ? {} : { there });
    if (!isOld && this.missing.includes("chats")) await linking.transfer.startHistoryReceive(other);
  }

  /** The account has signed for it. Before that, it couldn't do what the old device did with the words. */
  async #keepsWords(): Promise<boolean> {
    const { devices } = this.app;
    if (devices.linkedWithoutWords) return false;
    await devices.ensureDeviceRecord();
    return devices.isHolder(devices.deviceId);
  }

  async #note(part: MovePart): Promise<void> {
    const record = this.#record;
    if (record && !record.there.includes(part))
      await this.#keep({ ...record, there: [...record.there, part] });
  }

  async #keep(record: MoveRecord | undefined): Promise<void> {
    const { move } = this.app.secureStore;
    this.#record = record;
    this.app.changed();
    if (record) await move.save(JSON.stringify(record));
    else await move.remove();
  }

  #tell(device: string, sid: string | undefined, body: Json): Promise<void> {
    return this.app.linking.signals.sendXf(device, { op: "move", ...body }, { late: noLimit, sid });
  }
}

import { minute } from "#core/durations.ts";
import type { AppState } from "#core/hall.ts";
import type { DeviceListParts } from "#crypto/devices/device-cert.ts";
import type { LeftDevice, OwnDevice } from "#net/api/device-calls.ts";
import { shortId } from "#platform/log-text.ts";
import { retentionWindow } from "#records/relay-retention.ts";
import { sessionAddress } from "../../sessions/session-address.ts";

/** Lists are dated by whole seconds, and by what their signer knows of the relay's clock. */
const precision = 5000;
const lookEvery = minute;
/** After so many looks at a connection with nothing left to read, all that waited has come. */
const enoughLooks = 5;

/**
 * Devices that have left their account. What the relay took from them before still counts, as if they were there, until this device has read
 * all that waited for it. From then on nothing does: they keep their keys, and the relay could date anything back.
 */
export class FormerDevices {
  /** When each left, by the relay's clock. 0: all of it is read, and the account has yet to sign that the device is gone. */
  readonly #left: AppState["rows"]["formerDevices"];
  /** When the relay took the latest of what has come in this run. */
  #newest = 0;
  readonly #looks = new Map<string, number>();

  constructor(private readonly app: AppState) {
    this.#left = app.rows.formerDevices;
  }

  /** Whether an envelope of a device is from before it left. */
  counts(account: string, device: string, relayAt: number | undefined): boolean {
    const at = this.leftAt(account, device);
    if (at === undefined || relayAt === undefined || relayAt >= at + precision) return false;
    const ago = this.app.connection.toldByRelay - at;
    return ago > -precision && ago < retentionWindow;
  }

  /** Nothing once all that the device wrote before is read. */
  leftAt(account: string, device: string): number | undefined {
    return this.#left.get(account)?.get(device) || undefined;
  }

  /** The account has signed another list. */
  follow(
    account: string,
    before: DeviceListParts | undefined,
    { certs, lost, revoked }: DeviceListParts,
  ): void {
    const left = new Map(this.#left.get(account));
    for (const [id, cert] of certs) if (before?.certs.get(id) !== cert) left.delete(id);
    for (const [id, at] of revoked) {
      // The relay may have said earlier when one of the user's own left.
      const told = before?.certs.has(id) ? left.get(id) : undefined;
      // Whoever has found a lost device may have written there.
      if (lost.has(id) || told === 0) left.delete(id);
      else if (before?.revoked.get(id) !== at) left.set(id, told ?? at * 1000);
    }
    this.#keep(account, left);
  }

  /** What the relay says of the user's own devices that the signed list still names: which are there, and when the others left. */
  followOwn(here: readonly OwnDevice[], gone: readonly LeftDevice[]): void {
    const { peerDevices, relayAccountId = "" } = this.app;
    const { certs } = peerDevices.signedListOf(relayAccountId) ?? {};
    const left = new Map(this.#left.get(relayAccountId));
    for (const { device_id: id } of here) left.delete(id);
    for (const { at, blocked, device_id: id } of gone)
      if (certs?.has(id) && !left.has(id)) left.set(id, blocked ? 0 : at);
    this.#keep(relayAccountId, left);
  }

  /** Notes that an envelope is dealt with. The relay brings them in the order in which it took them. */
  noteRead(relayAt: number | undefined): void {
    const { connection, incoming } = this.app;
    this.#newest = Math.max(this.#newest, connection.takenAt(relayAt ?? 0));
    if (incoming.isBehind) return;
    this.#endThose((account, id, at) => this.#newest >= at + precision && !incoming.isHeldUp(account, id));
  }

  /** Watches when devices that have left are done with. A relay may bring nothing new, or break the connection again and again. */
  watch(): void {
    const isOver = (account: string, device: string) => {
      const address = sessionAddress(account, device);
      const looks = (this.#looks.get(address) ?? 0) + 1;
      this.#looks.set(address, looks);
      return looks >= enoughLooks;
    };
    this.app.clock.every(lookEvery, () => {
      const { connection, incoming } = this.app;
      if (connection.channelJoined && !incoming.isBusy) this.#endThose(isOver);
    });
  }

  /** Leaves nothing of the sessions and chains of a device, unless what it wrote before is still to be read. */
  async letGo(account: string, device: string): Promise<void> {
    const { groups, log, sessions } = this.app;
    if (this.leftAt(account, device) !== undefined) return;
    const used = await sessions.forget(sessionAddress(account, device));
    if (used) log("device", "peer_session_dropped", { to: shortId(account) });
    await groups.receivedChains.gkDropChainsOf(account, [device]);
  }

  #endThose(isOver: (account: string, device: string, at: number) => boolean): void {
    const { peerDevices, storeBoot } = this.app;
    if (!storeBoot.isOpen) return;
    for (const [account, devices] of [...this.#left.all]) {
      const over = [...devices].filter(([id, at]) => at > 0 && isOver(account, id, at));
      if (over.length === 0) continue;
      const left = new Map(devices);
      const named = peerDevices.signedListOf(account)?.certs;
      for (const [id] of over) {
        this.#looks.delete(sessionAddress(account, id));
        if (named?.has(id)) left.set(id, 0);
        else left.delete(id);
      }
      this.#keep(account, left);
      for (const [id] of over) this.app.aside("session_forget_fail", this.letGo(account, id));
    }
  }

  #keep(account: string, left: ReadonlyMap<string, number>): void {
    this.#left.set(account, left.size > 0 ? left : undefined);
  }
}

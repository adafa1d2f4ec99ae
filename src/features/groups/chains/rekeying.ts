import { Family } from "#core/family.ts";
import { asText, asTexts, readJsonList } from "#core/json.ts";
import { Serial } from "#core/serial.ts";
import { deviceCertMsg } from "#crypto/devices/device-cert.ts";
import { shortId } from "#platform/log-text.ts";
import { isMember } from "#records/group.ts";
import type { Json } from "#records/message.ts";

const ownListRow = "gk:mylist";

/** Ends the chains that a device may still have after it was taken out of its account. */
export class Rekeying extends Family {
  readonly #ownLists = new Serial();
  /** Members' devices that were revoked while the history was closed. */
  readonly #overdue: [peer: string, devices: readonly string[]][] = [];

  override storeOpened(): void {
    for (const [peer, devices] of this.#overdue.splice(0)) this.onPeerDevicesRevoked(peer, devices);
    this.onMyDeviceList(this.app.devices.ownDeviceList);
  }

  onPeerDevicesRevoked(peer: string, devices: readonly string[]): void {
    if (devices.length === 0) return;
    if (this.app.storeBoot.isOpen) this.app.aside("gk_rekey_fail", this.#rekeyWithout(peer, devices));
    else this.#overdue.push([peer, devices]);
  }

  /** The account's signed list, as the relay has it now. */
  onMyDeviceList(list: Json | undefined): void {
    const ids = deviceCertMsg.parseList(asText(list?.msg) ?? "")?.certs.keys();
    if (!ids) return;
    const now = [...ids].sort();
    this.app.aside(
      "gk_rekey_fail",
      this.#ownLists.run(() => this.#followOwnList(now)),
    );
  }

  async #rekeyWithout(peer: string, devices: readonly string[]): Promise<void> {
    const { groups, log, peerDevices } = this.app;
    const [ended] = await Promise.all([
      groups.ownChains.gkRekeyGroups((group) => isMember(group, peer)),
      ...devices.map((device) => peerDevices.former.letGo(peer, device)),
    ]);
    log("security", "gk_rekey_revoked", { peer: shortId(peer), devs: devices.length, groups: ended });
  }

  /** The list is noted last, so that a crash leaves the work to the next start. */
  async #followOwnList(now: readonly string[]): Promise<void> {
    const { groups, log, messageStore, storeBoot } = this.app;
    if (!storeBoot.isOpen) return;
    const row = await messageStore.loadSession(ownListRow);
    if (row === JSON.stringify(now)) return;
    const devs = asTexts(readJsonList(row ?? "[]")).filter((id) => !now.includes(id)).length;
    if (devs > 0)
      log("security", "gk_rekey_own", { devs, groups: await groups.ownChains.gkRekeyGroups(() => true) });
    await messageStore.saveSession(ownListRow, JSON.stringify(now));
  }
}

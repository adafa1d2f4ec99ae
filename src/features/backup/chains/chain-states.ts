import { Family } from "#core/family.ts";

const mostSeen = 200;

/** Of this device, of another one of the account, or of another account. Nobody can read a damaged one. */
const whoses = ["device", "account", "other", "damaged"] as const;
export type Whose = (typeof whoses)[number];

/**
 * What was last sent to each place, and whose the chains are that lie there. The former is sealed with the key of the backups, so
 * a new key begins new chains.
 */
export class ChainStates extends Family {
  pathFor(place: string): string {
    return `${this.app.storage.dirFor("backup")}/chain-${place}.state`;
  }

  /** What the place is being sent. It takes the place of the other once that has arrived. */
  pathOnItsWay(place: string): string {
    return `${this.pathFor(place)}.new`;
  }

  async noteArrived(place: string): Promise<void> {
    await this.app.program.platform.files.rename(this.pathOnItsWay(place), this.pathFor(place));
  }

  /** The next backup to this place is a whole one. */
  async forgetChainState(place: string): Promise<void> {
    const { files } = this.app.program.platform;
    for (const path of [this.pathOnItsWay(place), this.pathFor(place)])
      await files.remove(path).catch(() => {});
  }

  /** All that this device has sent, or has begun to. */
  async ofDevice(): Promise<ReadonlySet<string>> {
    const seen = await this.app.secureStore.backupChainsSeen.read();
    return new Set([...seen.keys()].filter((id) => seen.get(id) === "device"));
  }

  /** This device has sent it. */
  async isOfDevice(id: string | undefined): Promise<boolean> {
    return (await this.whoseIs(id)) === "device";
  }

  /** Nothing for one that was neither sent nor opened here. */
  async whoseIs(id: string | undefined): Promise<Whose | undefined> {
    const whose = (await this.app.secureStore.backupChainsSeen.read()).get(id ?? "");
    if (Number(whose) > 0) return "account";
    return whoses.find((one) => one === whose);
  }

  /** Another account on this computer has sent it. */
  async isOfNeighbour(id: string): Promise<boolean> {
    const { accounts, program, slot } = this.app;
    for (const { slot: other } of accounts.accountsOnPhone) {
      if (other === slot) continue;
      const seen = await program.secureStoreOf(other).backupChainsSeen.read();
      if (seen.get(id) === "device") return true;
    }
    return false;
  }

  /** All of another device's chain was brought back here, up to this time. */
  async noteRestored(id: string, upTo: number): Promise<void> {
    if (!(await this.isOfDevice(id))) await this.#note(id, String(upTo));
  }

  /** When the last part was made of what came back here; 0 for a chain that didn't. */
  async restoredUpTo(id: string | undefined): Promise<number> {
    return Number((await this.app.secureStore.backupChainsSeen.read()).get(id ?? "")) || 0;
  }

  /** It stays noted when the chain is deleted, since other places may have the same. */
  async noteWhose(id: string | undefined, whose: Whose): Promise<void> {
    if (id !== undefined) await this.#note(id, whose);
  }

  async #note(id: string, whose: string): Promise<void> {
    const { backupChainsSeen } = this.app.secureStore;
    const seen = new Map(await backupChainsSeen.read());
    seen.delete(id);
    seen.set(id, whose);
    await backupChainsSeen.save(new Map([...seen].slice(-mostSeen)));
  }
}

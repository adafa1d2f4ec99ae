import { Family } from "#core/family.ts";

const mostSeen = 200;

/**
 * What was last sent to each place, and whose the chains are that lie there. The former is sealed with the key of the backups, so
 * a new key begins new chains.
 */
export class ChainStates extends Family {
  pathFor(place: string): string {
    return `${this.app.storage.dirFor("backup")}/chain-${place}.state`;
  }

  /** The next backup to this place is a whole one. */
  async forgetChainState(place: string): Promise<void> {
    await this.app.program.platform.files.remove(this.pathFor(place)).catch(() => {});
  }

  /** Nothing for one that was neither sent nor opened here. */
  async isOwn(id: string | undefined): Promise<boolean | undefined> {
    const whose = (await this.app.secureStore.backupChainsSeen.read()).get(id ?? "");
    return whose === undefined ? undefined : whose === "own";
  }

  /** It stays noted when the chain is deleted, since other places may have the same. */
  async noteWhose(id: string | undefined, whose: "own" | "other"): Promise<void> {
    const { backupChainsSeen } = this.app.secureStore;
    if (id === undefined) return;
    const seen = new Map(await backupChainsSeen.read());
    seen.delete(id);
    seen.set(id, whose);
    await backupChainsSeen.save(new Map([...seen].slice(-mostSeen)));
  }
}

import { Family } from "#core/family.ts";
import { errorKind } from "#platform/log-text.ts";
import { startLength, startOpensWith } from "#storage/archive/container.ts";
import type { BackupDestination } from "../places/destination.ts";
import { newestOf, type RemoteChain } from "./backup-chain.ts";

const mostSeen = 200;

/** Of this device, or of another one of the account. */
type Whose = "device" | "account";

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
    return (await this.app.secureStore.backupChainsSeen.read()).get(id ?? "") === "device";
  }

  /**
   * Whether this account has sent it: others may have theirs in the same place. Names don't tell, but a chain's start does, however
   * large it is. Nothing while nobody can tell.
   */
  async isOfAccount(destination: BackupDestination, chain: RemoteChain): Promise<boolean | undefined> {
    if (!destination.readStart) return true;
    const { accountPin, backups, log, newWords, secureStore } = this.app;
    const id = chain.id ?? newestOf(chain).name;
    const whose = (await secureStore.backupChainsSeen.read()).get(id);
    // Earlier versions have also noted those of others, and those that they couldn't read.
    if (whose !== undefined && whose !== "other" && whose !== "damaged") return true;
    try {
      // A Mac may keep some only in iCloud, which then have no size.
      const there = chain.members.findLast(({ size }) => size > 0) ?? newestOf(chain);
      const start = await destination.readStart(there, startLength);
      const keys = await backups.keys.forOpening();
      const opens = await Promise.all(keys.map((key) => startOpensWith(start, key)));
      if (opens.includes(true)) {
        await this.noteWhose(id, "account");
        return true;
      }
      // The key that opens it may be one that the relay keeps back, or be from before a move to new words.
      const lacksKeys = accountPin.oldBackupsClosed || newWords.lacksFormerWords || keys.length === 0;
      return lacksKeys ? undefined : false;
    } catch (error) {
      log("backup", "whose_unknown", { kind: destination.kind, e: errorKind(error) });
      return undefined;
    }
  }

  /** All of another device's chain was brought back here, up to this time. */
  async noteRestored(id: string, upTo: number): Promise<void> {
    if (!(await this.isOfDevice(id))) await this.#note(id, String(upTo));
  }

  /** When the last part was made of what came back here; 0 for a chain that didn't. */
  async restoredUpTo(id: string | undefined): Promise<number> {
    return Number((await this.app.secureStore.backupChainsSeen.read()).get(id ?? "")) || 0;
  }

  /** Notes whose a chain is. That stays when the chain is deleted, since other places may have the same. */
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

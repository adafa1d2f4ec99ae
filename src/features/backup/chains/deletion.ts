import { day } from "#core/durations.ts";
import { Family } from "#core/family.ts";
import type { BackupDestination } from "../places/destination.ts";
import { madeAt, newestOf, type RemoteChain } from "./backup-chain.ts";

/** A computer that still makes backups begins a new chain each month. */
const goneAfter = 180 * day;
/** Of a chain that is here as well. Longer than any plan waits for the next backup. */
const replacedAfter = 30 * day;

/** Lets one chain go. Only `deletion` makes one. */
class Permit {
  /** Makes it a type that no other object has. */
  readonly #chain: RemoteChain;

  constructor(chain: RemoteChain) {
    this.#chain = chain;
  }

  get chain(): RemoteChain {
    return this.#chain;
  }
}

export type { Permit };

/** Decides which backups may be deleted. Other devices and accounts may have theirs in the same place. */
export class Deletion extends Family {
  /** For what Velmura deletes by itself. Nothing for a chain that has to stay. */
  async permit(destination: BackupDestination, chain: RemoteChain): Promise<Permit | undefined> {
    const { accountPin, backups, orgs, program } = this.app;
    // A device that was reported lost may be in the hands of a thief, who can set its clock ahead.
    if (program.lostRun.lostPhase !== "none") return undefined;
    // Until older backups open again, nobody knows which are still needed.
    if (orgs.archiveOn || accountPin.oldBackupsClosed) return undefined;
    // The backups may have messages that can't be read here any more.
    if (backups.archives.lacksMessages) return undefined;
    if (!(await backups.spared.isDeletable(chain))) return undefined;
    if (await this.isOwn(chain)) return new Permit(chain);
    // Where each computer keeps only its newest, that may be all that is left of one.
    if (destination.keepsNewest || this.#silenceOf(chain) <= goneAfter) return undefined;
    return (await backups.chains.isOfAccount(destination, chain)) ? new Permit(chain) : undefined;
  }

  /**
   * Whether a chain is this device's own: it has sent it, or goes on in its place. Then it has brought all of it back, and whoever sent it
   * doesn't add to it. Until that is certain, it may be the only backup of a computer that is still in use.
   */
  async isOwn(chain: RemoteChain): Promise<boolean> {
    const { chains } = this.app.backups;
    if (await chains.isOfDevice(chain.id)) return true;
    const isHere = madeAt(newestOf(chain)) <= (await chains.restoredUpTo(chain.id));
    return isHere && this.#silenceOf(chain) > replacedAfter;
  }

  /** The user has told Velmura to delete it, all of it was copied to the place of new words, or it has arrived damaged. */
  asked(chain: RemoteChain): Permit {
    return new Permit(chain);
  }

  /** The newest first, so that one that is cut off leaves a chain that can be restored. */
  async carryOut(destination: BackupDestination, permit: Permit): Promise<void> {
    for (const member of permit.chain.members.toReversed()) await destination.delete(member, permit);
  }

  /**
   * How long nothing was added to it, at least. With a clock that is months ahead, the backups of all other computers would look
   * abandoned. So it counts as right only once the last run went by it, too. That run may have failed for want of the room that
   * such a backup takes.
   */
  #silenceOf(chain: RemoteChain): number {
    const { backups, connection } = this.app;
    return Math.min(connection.relayNow, backups.places.lastTryAt) - lastNewsOf(chain);
  }
}

/** The clock of the device that named them may be wrong, and so may that of the place. */
function lastNewsOf({ members }: RemoteChain): number {
  return Math.max(...members.map((member) => Math.max(madeAt(member), member.created ?? 0)));
}

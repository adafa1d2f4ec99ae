import { Family } from "#core/family.ts";

/** What was last sent to each place. It is sealed with the key of the backups, so a new key begins new chains. */
export class ChainStates extends Family {
  pathFor(place: string): string {
    return `${this.app.storage.dirFor("backup")}/chain-${place}.state`;
  }

  /** The next backup to this place is a whole one. */
  async forgetChainState(place: string): Promise<void> {
    await this.app.program.platform.files.remove(this.pathFor(place)).catch(() => {});
  }
}

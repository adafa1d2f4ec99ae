import type { Relay } from "../relay.ts";
import { Store } from "../server/disk/store.ts";
import type { Pieces } from "../server/disk/sweeps.ts";
import type { Call, Calls } from "../server/requests/calls.ts";
import { Refusal } from "../server/requests/refusal.ts";
import { BackupKeys } from "./backup-keys.ts";
import { Decisions } from "./decisions.ts";
import { Directory } from "./directory.ts";
import { Joining } from "./joining.ts";
import { Portals } from "./portals.ts";
import { Roll } from "./roll.ts";
import { orgSteps, orgsFile } from "./tables.ts";

/**
 * The organisations that people have work accounts with. Members are known by a key that they have in that organisation
 * alone, and sign whatever they ask for.
 */
export class Orgs {
  readonly store: Store;
  readonly calls: Calls;
  readonly #portals: Portals;
  readonly #directory: Directory;

  constructor(
    relay: Relay,
    readonly folder: string,
    /** Whoever runs the relay may take no new organisations. Those that are there go on. */
    takesNew: boolean,
  ) {
    this.store = new Store(folder, orgSteps, orgsFile);
    const roll = new Roll(relay, this.store);
    this.#portals = new Portals(roll);
    this.#directory = new Directory(roll);
    this.calls = this.#whole([
      // An id may be called like a call, so what begins with a fixed word comes first.
      this.#portals.calls,
      new Joining(roll, takesNew).calls,
      this.#directory.calls,
      new BackupKeys(roll).calls,
      new Decisions(roll).calls,
    ]);
  }

  /** For an account that is being deleted, which says in the same call which organisation it leaves. It goes whatever is refused here. */
  leaveWith(call: Call, account: string): void {
    const org = call.body.maybeText("org");
    if (org === undefined) return;
    try {
      this.store.whole(() => this.#directory.leave(call, account, org));
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
    }
  }

  sweep(): Pieces {
    return this.#portals.sweep();
  }

  /** Each call is done as a whole or not at all, so whatever is refused leaves nothing behind. */
  #whole(groups: readonly Calls[]): Calls {
    const whole = (run: Calls[string]) => (call: Call) => this.store.whole(() => run(call));
    return Object.fromEntries(groups.flatMap(Object.entries).map(([route, run]) => [route, whole(run)]));
  }
}

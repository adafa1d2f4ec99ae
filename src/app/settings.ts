import { Family } from "./family.ts";

/** How long the start waits for the key store. */
const patience = 4000;

/** What the user has chosen, read at the start and kept from then on. */
export class Settings extends Family {
  async load(): Promise<void> {
    const { clock, ended, program, secureStore, storage } = this.app;
    await storage.init();
    try {
      await clock.within(patience, () => secureStore.primeCache());
    } catch {
      if (ended.aborted) return;
      secureStore.degradeToMemory();
      program.platform.log("lifecycle", "vault_unresponsive_degraded", {});
    }
  }
}

import { Family } from "#core/family.ts";
import { duress } from "./duress.ts";

/**
 * What somebody sees who makes the user unlock: a second history with chosen chats. Each account has all that belongs
 * to it from the beginning, so nobody can tell from the disk whether it was ever set up.
 */
export class QuietSession extends Family {
  /** It is shown now, in the place of the real account. */
  decoyActive = false;
  /** The chats that it shows. */
  decoyVisible: string[] = [];
  /** Who is told when it is opened; nobody when it's empty. */
  decoyContact = "";

  override async storeOpened(): Promise<void> {
    const { clock, log, messageStore, secureStore } = this.app;
    const key = await secureStore.readOrCreateStoreBKey();
    const begun = await messageStore.ensureStoreB(key, clock.now());
    const salt = await secureStore.readOrCreateDuressSalt();
    if (!(await secureStore.duressCheck.read())) {
      await secureStore.duressCheck.save(duress.check(salt, duress.unreachableSecret()));
    }
    if ((await secureStore.duressContact.read()) === undefined) await secureStore.duressContact.save("");
    if (!this.decoyActive) {
      this.decoyVisible = await secureStore.duressVisible.read();
      this.decoyContact = (await secureStore.duressContact.read()) ?? "";
      await messageStore.enableMirror(key, new Set(this.decoyVisible));
    }
    if (begun) log("lifecycle", "store_b_created");
  }
}

import { Family } from "./family.ts";

/** By then nobody waits for the history any more. */
const quietTime = 5 * 60_000;

/** Opens the encrypted history and brings the chats back from it. */
export class StoreBoot extends Family {
  async load(): Promise<void> {
    const { messageStore, program } = this.app;
    await messageStore.onError((op, err) => program.platform.log("error", "db_write_fail", { op, err }));
  }

  storeOpened(): void {
    this.app.clock.after(quietTime, () => this.#pruneProofs());
  }

  /** In slices, so that others get their turn. */
  async #pruneProofs(): Promise<void> {
    let after: number | undefined = 0;
    while (after !== undefined) after = await this.app.messageStore.pruneProofs(after);
  }
}

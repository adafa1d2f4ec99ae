import { Family } from "../app/family.ts";

/** The names that people give themselves. */
export class Handles extends Family {
  /** The user's own, without its colon. */
  myHandle: string | undefined;

  async load(): Promise<void> {
    this.myHandle = await this.app.secureStore.handle.read();
  }
}

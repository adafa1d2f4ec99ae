import { Family } from "../app/family.ts";
import { unbuilt } from "../app/unbuilt.ts";
import type { Json } from "../records/message.ts";

/** Copies of what this device sent, for the user's other devices. */
export class SelfSync extends Family {
  async selfSyncSent(_to: string, _item: Json): Promise<void> {
    unbuilt();
  }
  async selfCtlSent(_control: Json): Promise<void> {
    unbuilt();
  }
  async handleSelfSync(_copy: Json, _at: unknown): Promise<void> {
    unbuilt();
  }
}

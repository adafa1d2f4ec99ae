import { Family } from "../app/family.ts";
import { unbuilt } from "../app/unbuilt.ts";
import type { Json } from "../records/message.ts";

/** Tells senders that their messages arrived and were read, and notes what peers tell. */
export class Receipts extends Family {
  receiptOut(_peer: string, _wireId: string | undefined): void {
    unbuilt();
  }
  receiptOutBatch(_peer: string | undefined, _wireIds: string[], _kind: "delivered" | "read"): void {
    unbuilt();
  }
  async handleReceipt(_receipt: Json, _options?: { log?: boolean }): Promise<void> {
    unbuilt();
  }
  async reemitReadReceipts(): Promise<void> {
    unbuilt();
  }
}

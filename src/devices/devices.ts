import { Family } from "../app/family.ts";
import { unbuilt } from "../app/unbuilt.ts";
import type { Json } from "../records/message.ts";

/** The user's own devices, their certificates and the signed list of them. */
export class Devices extends Family {
  async ensureDeviceId(): Promise<string> {
    unbuilt();
  }
  /** One registration of this device at a time; the log has what came of it. */
  async ensureDeviceRecord(): Promise<void> {
    unbuilt();
  }
  async refreshDevices(): Promise<void> {
    unbuilt();
  }
  siblingDevices(): Json[] {
    unbuilt();
  }
  async revokeDevice(_device: string): Promise<string | undefined> {
    unbuilt();
  }
  async broadcastDeviceList(_options?: { toPeer?: string }): Promise<void> {
    unbuilt();
  }
  async applyDevlist(_peer: string, _from: string, _control: Json): Promise<void> {
    unbuilt();
  }
}

import { Family } from "../app/family.ts";
import { unbuilt } from "../app/unbuilt.ts";
import type { DeviceKeys } from "../crypto/device-trust.ts";
import type { KeyPair } from "../crypto/primitives.ts";
import type { Json } from "../records/message.ts";

/** The user's own devices, their certificates and the signed list of them. */
export class Devices extends Family {
  deviceId: string | undefined;
  /** The relay hands out signed device lists, and they are enforced. */
  deviceListsOn = false;
  sessionV2On = false;
  /** This account's own signed list, as the relay has it. */
  ownDeviceList: Json | undefined;

  /** Nothing for a device that isn't to be reached by a session of its own. */
  v2DeviceKeys(_peer: string, _device: string): DeviceKeys | undefined {
    return undefined;
  }
  /** Nothing on a device without a seed of its own. */
  async myV2Keys(): Promise<{ dik: KeyPair; dkemSecret: Uint8Array; dspk: KeyPair } | undefined> {
    return undefined;
  }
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

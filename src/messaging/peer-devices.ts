import { Family } from "../app/family.ts";
import { unbuilt } from "../app/unbuilt.ts";

/** Which devices a peer has, and whether the peer vouches for them. */
export class PeerDevices extends Family {
  /** Gives whether the peer's devices have changed. */
  async ensurePeerDeviceBundles(_peer: string): Promise<boolean> {
    unbuilt();
  }
  async adoptPeerDeviceSpk(
    _peer: string,
    _device: string,
    _spk: string,
    _signature?: string,
  ): Promise<boolean> {
    unbuilt();
  }
  dlAdmits(_peer: string, _device: string, _spk: string): boolean {
    unbuilt();
  }
  v2PeerWanted(_peer: string): boolean {
    unbuilt();
  }
  onPeerKeymapVersion(_peer: string, _version: unknown): void {
    unbuilt();
  }
  withDlHint(_peer: string, _body: Uint8Array, _skip: boolean): Uint8Array {
    unbuilt();
  }
  async onPeerDlHint(_peer: string, _dls: unknown, _dl: unknown): Promise<void> {
    unbuilt();
  }
  async dlRefusesSender(_peer: string, _device: string): Promise<boolean> {
    unbuilt();
  }
}

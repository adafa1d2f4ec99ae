import { Family } from "../app/family.ts";
import { unbuilt } from "../app/unbuilt.ts";
import type { DeviceKeys } from "../crypto/device-trust.ts";

/** A device of a peer for which sessions are made. */
export interface PeerDevice {
  readonly id: string;
  /** The account's identity key when this was noted; like all keys here in base64. */
  readonly pub?: string | undefined;
  readonly spk?: string | undefined;
}

/** Which devices a peer has, and whether the peer vouches for them. All is kept by account, then by device. */
export class PeerDevices extends Family {
  readonly peerDevices = new Map<string, readonly PeerDevice[]>();
  /** The signed prekeys in force. */
  readonly peerDeviceSpk = new Map<string, Map<string, string>>();
  /** The signed prekeys of the devices that the peer's own signed list vouches for. */
  readonly peerUsableDevices = new Map<string, Map<string, string>>();
  readonly peerDeviceKeys = new Map<string, Map<string, DeviceKeys>>();
  /** The text of each peer's signed list. */
  readonly peerDeviceLists = new Map<string, string>();
  /** When each peer's keys were last asked for. Without an entry they are asked for at once. */
  readonly bundleFetchAt = new Map<string, number>();
  /** Peers whom the relay no longer knows, until the next join. */
  readonly gonePeers = new Set<string>();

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
    return false;
  }
  onPeerKeymapVersion(_peer: string, _version: unknown): void {
    unbuilt();
  }
  withDlHint(_peer: string, body: Uint8Array, _skip: boolean): Uint8Array {
    return body;
  }
  async onPeerDlHint(_peer: string, _dls: unknown, _dl: unknown): Promise<void> {
    unbuilt();
  }
  async dlRefusesSender(_peer: string, _device: string): Promise<boolean> {
    unbuilt();
  }
  /** Keeps `peerDevices` and `peerDeviceSpk` as they are by now. */
  async savePeerDevices(): Promise<void> {
    unbuilt();
  }
}

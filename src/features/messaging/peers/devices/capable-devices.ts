import type { AppState } from "#core/hall.ts";
import { shortId } from "#platform/log-text.ts";
import { mostDevices } from "#records/wire-names.ts";

/** A preview beside the envelope, packed envelopes, sessions of their own, groups' chains; and where each is logged. */
const logged = { pv3: "push", sb2: "crypto", x3v2: "crypto", gk1: "crypto" } as const;
export type DeviceCap = keyof typeof logged;

/** Which devices of each peer have said that they can do one certain thing. */
export class CapableDevices {
  constructor(
    private readonly app: AppState,
    readonly cap: DeviceCap,
  ) {}

  get(peer: string): ReadonlySet<string> | undefined {
    return this.#rows.get(peer);
  }

  note(peer: string, device: string, can: boolean): void {
    const devices = new Set(this.get(peer));
    if (devices.has(device) === can) return;
    if (can) devices.add(device);
    else devices.delete(device);
    this.#rows.set(peer, new Set([...devices].slice(-mostDevices)));
    this.app.log(logged[this.cap], `${this.cap}_peer${can ? "" : "_off"}`, { peer: shortId(peer) });
  }

  get #rows() {
    return this.app.rows[`${this.cap}Devs`];
  }
}

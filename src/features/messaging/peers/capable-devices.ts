import type { AppState } from "#core/hall.ts";
import { shortId } from "#platform/log-text.ts";

/** A preview beside the envelope, packed envelopes, sessions of their own; and where each is logged. */
const logged = { pv3: "push", sb2: "crypto", x3v2: "crypto" } as const;
export type DeviceCap = keyof typeof logged;

/** Which devices of each peer have said that they can do one certain thing. */
export class CapableDevices {
  #devices = new Map<string, Set<string>>();

  constructor(
    private readonly app: AppState,
    readonly cap: DeviceCap,
  ) {}

  async load(): Promise<void> {
    this.#devices = await this.#kept.read();
  }

  get(peer: string): ReadonlySet<string> | undefined {
    return this.#devices.get(peer);
  }

  note(peer: string, device: string, can: boolean): void {
    const devices = this.#devices.get(peer) ?? new Set();
    if (devices.has(device) === can) return;
    if (can) devices.add(device);
    else devices.delete(device);
    this.#devices.set(peer, devices);
    this.app.log(logged[this.cap], `${this.cap}_peer${can ? "" : "_off"}`, { peer: shortId(peer) });
    this.app.aside("caps_save_fail", this.#kept.save(this.#devices));
  }

  get #kept() {
    return this.app.secureStore[`${this.cap}Devs`];
  }
}

import { asObject } from "#core/json.ts";

const version = 1;

/** What this build can do beyond the basics. A relay answers with what it can do. */
export const knownCaps = [
  "send_batch",
  "ephemeral",
  "wake_class",
  "routing",
  "lost",
  "board_gate",
  "presence_many",
  "chunked_media",
] as const;

/** Every request tells the relay what this build speaks. */
export const protocolHeader = `${version};caps=${knownCaps.join(",")}`;

/** What an account's relay can do, as it said when it last let this device in. */
export class RelayProtocol {
  #relayCaps: ReadonlySet<string> = new Set();

  /** Sent with every join: the same version and capabilities as in the header. */
  readonly joinPayload = { v: version, caps: [...knownCaps] };

  noteJoin(proto: unknown): void {
    const caps = asObject(proto)?.caps;
    if (Array.isArray(caps)) this.#relayCaps = new Set(caps.map(String));
  }

  has(cap: (typeof knownCaps)[number]): boolean {
    return this.#relayCaps.has(cap);
  }
}

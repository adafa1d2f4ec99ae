import { asObject, readJsonList, readJsonObject } from "#core/json.ts";

/** What is hidden from a person, as bits: being online, and with it the time last seen; or only that time. */
export const hidesOnline = 1;
export const hidesLastSeen = 2;

interface Viewer {
  /** What is hidden from them. */
  bits: number;
  blocked: boolean;
  /** They asked to write, and nobody has answered yet. */
  isRequest: boolean;
  /** Whether the user shares it with anybody. */
  sharePresence: boolean;
}

export function sharesOnline({ bits, blocked, isRequest, sharePresence }: Viewer): boolean {
  return sharePresence && !blocked && !isRequest && !(bits & hidesOnline);
}

export function sharesLastSeen(viewer: Viewer & { shareLastSeen: boolean }): boolean {
  return viewer.shareLastSeen && sharesOnline(viewer) && !(viewer.bits & hidesLastSeen);
}

export interface PresencePolicy {
  /** What is hidden from whom, by their account ids. */
  bits: ReadonlyMap<string, number>;
  /** When that was last changed. */
  at: number;
}

export function encodePolicy({ bits, at }: PresencePolicy): string {
  return JSON.stringify({ p: Object.fromEntries(bits), at });
}

/** What can't be read hides nothing. */
export function decodePolicy(text: string): PresencePolicy {
  const bits = new Map<string, number>();
  const stored = readJsonObject(text);
  const at = stored?.at ?? 0;
  if (typeof at !== "number") return { bits, at: 0 };
  for (const [id, value] of Object.entries(asObject(stored?.p) ?? {})) {
    if (typeof value !== "number" && value !== null) break;
    const known = Math.trunc(value ?? 0) & (hidesOnline | hidesLastSeen);
    if (known) bits.set(id, known);
  }
  return { bits, at: Math.trunc(at) };
}

/** From the time when there was only a list of people who don't see anything. */
export function migrateHidden(text = ""): Map<string, number> {
  return new Map(readJsonList(text)?.map((id) => [String(id), hidesOnline]));
}

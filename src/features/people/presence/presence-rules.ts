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

/** The control "pres_sync": what is hidden from whom, and whether anybody may know that the user is online, and when they were. */
export interface SharedPresence {
  readonly p: Readonly<Record<string, number | null>>;
  readonly s: boolean;
  readonly l: boolean;
}

/** Each thing that is hidden from somebody, by itself. Without a name, it is hidden from everybody. */
export function hiddenThings({ l, p, s }: SharedPresence): Set<string> {
  const bitsOf = { ...p, "": (s ? 0 : hidesOnline) | (l ? 0 : hidesLastSeen) };
  return new Set(
    Object.entries(bitsOf).flatMap(([account, bits]) =>
      [hidesOnline, hidesLastSeen].filter((bit) => (bits ?? 0) & bit).map((bit) => hiddenThing(bit, account)),
    ),
  );
}

export function hiddenThing(bit: number, account = ""): string {
  return `${bit}:${account}`;
}

export function presenceHiding(
  things: readonly string[],
): Pick<SharedPresence, "s" | "l"> & Pick<PresencePolicy, "bits"> {
  const bits = new Map<string, number>();
  for (const thing of things) {
    const [, bit, account = ""] = /^([12]):(.*)$/.exec(thing) ?? [];
    if (bit) bits.set(account, (bits.get(account) ?? 0) | Number(bit));
  }
  const fromAll = bits.get("") ?? 0;
  bits.delete("");
  return { bits, s: !(fromAll & hidesOnline), l: !(fromAll & hidesLastSeen) };
}

/** From the time when there was only a list of people who don't see anything. */
export function migrateHidden(text = ""): Map<string, number> {
  return new Map(readJsonList(text)?.map((id) => [String(id), hidesOnline]));
}

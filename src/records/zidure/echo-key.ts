import { asObject, asText } from "#core/json.ts";
import { orNone } from "#core/or-none.ts";
import { normalizeHandle } from "../group.ts";

/** What lets somebody follow a private Varo. Whoever holds it can ask the Conductor to be let in. */
export interface EchoKey {
  /** The group's id. */
  readonly g: string;
  /** The account of the Conductor. */
  readonly c: string;
  /** The secret that the Conductor compares. */
  readonly k: string;
  readonly hd: string;
  /** The group's name; may be empty. */
  readonly n: string;
}

/** How this device came to ask for a private Varo. */
export interface VaroVia {
  /** The group that was made to follow it. */
  readonly via: string;
  /** While the Conductor couldn't be asked yet. */
  readonly key?: Omit<EchoKey, "g"> | undefined;
}

export function varoViaFromJson(value: unknown): VaroVia | undefined {
  const json = asObject(value);
  const via = asText(json?.via);
  const { c, k, hd, n } = asObject(json?.key) ?? {};
  const key = [c, k, hd, n].every((part) => typeof part === "string")
    ? ({ c, k, hd, n } as EchoKey)
    : undefined;
  return via === undefined ? undefined : { via, key };
}

export const EchoKey = { toUri, shareText, tryParse };

const beginning = "velmura://echo?";
const longest = 64;

function toUri({ g, c, k, hd, n }: EchoKey): string {
  const parts = Object.entries({ g, c, k, h: hd, ...(n && { n }) });
  return beginning + parts.map(([name, value]) => `${name}=${encodeURIComponent(value)}`).join("&");
}

function shareText(key: EchoKey): string {
  return `Follow :::${key.hd} on Velmura — ${toUri(key)}`;
}

/** Finds it also inside a longer message. */
function tryParse(text: string): EchoKey | undefined {
  const start = text.indexOf(beginning);
  const link = start < 0 ? undefined : text.slice(start).match(/^[^\s<>"]+/)?.[0];
  const query = link && orNone(() => new URL(link).searchParams);
  if (!query) return undefined;
  const part = (name: string) => (query.get(name) ?? "").trim();
  const g = part("g");
  const c = part("c");
  const k = part("k");
  const hd = normalizeHandle(part("h"));
  const fits = [g, c, k].every((value) => value !== "" && value.length <= longest);
  return fits && hd ? { g, c, k, hd, n: part("n") } : undefined;
}

import type { Build } from "#build";
import { asText, readJsonObject } from "#core/json.ts";
import { acdEndpointFor } from "#net/api/cell-calls.ts";

/** The beginning by which a scanned text is known for a code of a new device, whatever else is wrong with it. */
export const linkMark = "velmura-link";

/** What a new device asks for with its code. */
export interface LinkRequest {
  readonly rid: string;
  /** The key to which the answer is sealed. */
  readonly key: string;
  /** Where the new device waits, as its code says. */
  readonly relay: string | undefined;
  readonly version: 1 | 2 | 3;
  /** The hash of the keys that the new device has left at the relay. */
  readonly ofp: string | undefined;
  /** A browser: it never gets the words. */
  readonly wordless: boolean;
}

const fingerprintLength = 64;
/** Beyond this it is no code that a screen could show. */
const longestCode = 4096;

/** Nothing for a text that is no code of a new device. */
export function parseLinkQr(text: string): LinkRequest | undefined {
  const code = text.length > longestCode ? undefined : readJsonObject(text);
  const rid = asText(code?.rid);
  if (!code || code.t !== linkMark || rid === undefined) return undefined;
  const given = asText(code.ofp);
  const ofp = given?.length === fingerprintLength ? given : undefined;
  const address = asText(code.r);
  const relay = address?.startsWith("https://") ? address : undefined;
  const [pk3, pk, k] = [code.pk3, code.pk, code.k].map(asText);
  if (pk3 !== undefined && !("pk" in code) && !("k" in code))
    return ofp === undefined ? undefined : { rid, key: pk3, relay, version: 3, ofp, wordless: true };
  if (pk !== undefined) return { rid, key: pk, relay, version: 2, ofp, wordless: false };
  return k === undefined ? undefined : { rid, key: k, relay, version: 1, ofp: undefined, wordless: false };
}

/** Six digits that both devices show, by which the user sees that the right code was scanned. */
export function codeFor(rid: string, key: string): string {
  let hash = 2_166_136_261n;
  const text = `${linkMark}|${rid}|${key}`;
  for (let at = 0; at < text.length; at++)
    hash = BigInt.asUintN(64, (hash ^ BigInt(text.charCodeAt(at))) * 16_777_619n);
  return String(BigInt.asUintN(63, hash) % 1_000_000n).padStart(6, "0");
}

/** Whether serving the request would hand over the words themselves, when the relay lets nobody in without them. */
export function takesWords({ ofp, wordless }: LinkRequest, linkV3: boolean): boolean {
  return !wordless && !(linkV3 && ofp !== undefined);
}

/**
 * Where to leave the answer when it isn't `own`, the account's relay. Only from one of Velmura's relays to another: the account's token
 * goes there, and anybody can print a code.
 */
export function relayToFollow({ relay }: LinkRequest, own: string, build: Build): string | undefined {
  if (relay === undefined || !URL.canParse(relay)) return undefined;
  return [own, relay].every((url) => isVelmuras(url, build)) ? new URL(relay).origin : undefined;
}

function isVelmuras(url: string, build: Build): boolean {
  const { host, origin } = new URL(url);
  const [cell] = /cell[1-9]\d{0,3}/.exec(host) ?? [];
  return (
    origin === new URL(build.relay).origin || (cell !== undefined && host === acdEndpointFor(build, cell))
  );
}

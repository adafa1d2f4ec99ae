import type { AppState } from "#core/hall.ts";
import { asMap, asObject, asText } from "#core/json.ts";
import { keyFingerprint } from "#crypto/discovery/blind-rsa.ts";
import { tagOf } from "#crypto/discovery/number-box.ts";
import { b64u } from "#crypto/primitives/encoding.ts";
import { DiscoveryBudget, DiscoveryError } from "#net/api/relay-errors.ts";
import type { Book } from "./book/address-book.ts";
import { batchSize, tokensFor } from "./tokens-for.ts";

const mostNumbers = 20_000;

/** What finds and opens the beacons of one number. */
export interface NumberKeys {
  readonly tag: string;
  readonly boxKey: string;
}

/** The keys of the address book's numbers, as far as they are known. Each has cost a signature of the day's budget. */
export async function readTokenCache({
  rows,
}: AppState): Promise<{ keyFp: unknown; keys: Map<string, NumberKeys> }> {
  const stored = asObject(await rows.discovery.read("tokens"));
  const boxKeys = asMap(stored?.b, asText);
  const keys = new Map<string, NumberKeys>();
  for (const [number, tag] of asMap(stored?.t, asText)) {
    const boxKey = boxKeys.get(number);
    if (boxKey) keys.set(number, { tag, boxKey });
  }
  return { keyFp: stored?.k, keys };
}

/**
 * Brings the cache in line with the book and the relay's key, and has at most so many further numbers signed. What was
 * signed is kept, also when a later batch fails.
 */
export async function fillTokenCache(app: AppState, book: Book, most = mostNumbers) {
  const key = await app.relay.discoveryKey();
  const k = keyFingerprint(key);
  const { keyFp, keys } = await readTokenCache(app);
  const stored = keys.size;
  for (const number of keys.keys()) if (keyFp !== k || !book.has(number)) keys.delete(number);
  const cached = keys.size;
  const lacking = [...book.keys()].filter((number) => !keys.has(number)).sort();
  const need = lacking.slice(0, Math.min(most, mostNumbers - cached));
  app.log("discovery", "lookup_start", { n: book.size, cached, need: need.length });

  let isSpent = false;
  try {
    for (let from = 0; from < need.length; from += batchSize) {
      // Nothing is asked of the relay behind the lock.
      if (!app.storeBoot.isOpen) throw new DiscoveryError("offline");
      const batch = need.slice(from, from + batchSize);
      const secrets = await tokensFor(app, key, batch);
      // Going on would spend the day's budget, and end as if nobody were findable.
      if (!secrets.some(Boolean)) throw new DiscoveryError("bad_signatures");
      for (const [at, secret] of secrets.entries())
        if (secret) keys.set(batch[at] as string, { tag: tagOf(secret.token), boxKey: b64u(secret.boxKey) });
    }
  } catch (error) {
    if (!(error instanceof DiscoveryBudget)) throw error;
    isSpent = true;
  } finally {
    const part = (name: keyof NumberKeys) =>
      Object.fromEntries(Array.from(keys, ([number, one]) => [number, one[name]]));
    if (cached !== stored || keys.size !== cached)
      app.rows.discovery.set("tokens", { k, t: part("tag"), b: part("boxKey") });
  }
  return { keys, isSpent, fresh: keys.size - cached, keyFp: k };
}

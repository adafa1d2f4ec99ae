import { ed25519Sign } from "#crypto/primitives/ed25519.ts";
import { utf8 } from "#crypto/primitives/encoding.ts";
import { concatBytes, type KeyPair } from "#crypto/primitives/primitives.ts";

/** A pack as the publisher makes it: a header, the files that it lists, and a signature over both. */
export function signedPack(header: object, files: Record<string, string>, publisher: KeyPair): Uint8Array {
  const bodies = Object.values(files).map((text) => utf8(text));
  let from = 0;
  const entries = Object.keys(files).map((n, index) => {
    const l = bodies[index]?.length ?? 0;
    from += l;
    return { n, o: from - l, l };
  });
  return signedPayload({ files: entries, ...header }, concatBytes(...bodies), publisher);
}

/** A signed pack whose header may be wrong. */
export function signedPayload(
  header: object | string,
  bodies: Uint8Array,
  publisher: KeyPair,
  headerLength?: number,
): Uint8Array {
  const text = utf8(typeof header === "string" ? header : JSON.stringify(header));
  const length = new Uint8Array(4);
  new DataView(length.buffer).setUint32(0, headerLength ?? text.length);
  const payload = concatBytes(length, text, bodies);
  return concatBytes(utf8("VLMPK1\n"), ed25519Sign(payload, publisher.secret), payload);
}

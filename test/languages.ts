import { ed25519Pair } from "#crypto/primitives/ed25519.ts";
import { toBase64, toHex } from "#crypto/primitives/encoding.ts";
import { sha256 } from "#crypto/primitives/primitives.ts";
import { signedPack } from "./pack.ts";
import { serve } from "./servers/server.ts";

export const publisher = ed25519Pair();

/** A pack for people who speak German, whatever its code says. */
export function languagePack(code: string, strings: Record<string, string>): Uint8Array {
  const content = JSON.stringify({ code, name: "Deutsch", english: "German", strings });
  return signedPack({ kind: "lang" }, { "strings.json": content }, publisher);
}

export const entryOf = (code: string, pack: Uint8Array) => ({
  code,
  name: "Deutsch",
  english: "German",
  file: `${code.toLowerCase()}.vlmpack`,
  bytes: pack.length,
  sha256: toHex(sha256(pack)),
});

/** The host of the downloads, with what it answers to each path. It stands in the place of the relay. */
export async function serveLanguages() {
  const answers = new Map<string, { status?: number; body: Uint8Array | string }>();
  const { url } = await serve((request, response) => {
    const answer = answers.get(request.url?.replace("/downloads/packs/lang/", "") ?? "");
    response.writeHead(answer?.status ?? (answer ? 200 : 404));
    response.end(answer?.body);
  });
  const publish = (code: string, listed: Uint8Array, sent = listed) => {
    answers.set("index.json", { body: JSON.stringify({ v: 1, langs: [entryOf(code, listed)] }) });
    answers.set(`${code}.vlmpack`, { body: sent });
  };
  return { answers, publish, build: { relay: url, publisherKey: toBase64(publisher.pub) } };
}

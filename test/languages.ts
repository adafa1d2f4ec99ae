import { build } from "#build";
import { toBase64, toHex } from "#crypto/primitives/encoding.ts";
import { ed25519Pair, sha256 } from "#crypto/primitives/primitives.ts";
import { signedPack } from "./pack.ts";
import { servePublic } from "./server.ts";

export const publisher = ed25519Pair();

/** A pack for people who speak German, whatever its code says. */
export function languagePack(code: string, strings: Record<string, string>): Uint8Array {
  const content = JSON.stringify({ code, name: "Deutsch", english: "German", strings });
  return signedPack({ kind: "lang" }, { "strings.json": content }, publisher);
}

export const entryOf = (code: string, pack: Uint8Array) => ({
  ...{ code, name: "Deutsch", english: "German", file: `${code.toLowerCase()}.vlmpack` },
  ...{ bytes: pack.length, sha256: toHex(sha256(pack)) },
});

/** The host of the downloads, with what it answers to each path. A program finds it when it is built for it. */
export async function serveLanguages() {
  const answers = new Map<string, { status?: number; body: Uint8Array | string }>();
  const { dialler } = await servePublic((request, response) => {
    const answer = answers.get(request.url?.replace("/downloads/packs/lang/", "") ?? "");
    response.writeHead(answer?.status ?? (answer ? 200 : 404));
    response.end(answer?.body);
  }, build.hosts.web);
  const publish = (code: string, listed: Uint8Array, sent = listed) => {
    answers.set("index.json", { body: JSON.stringify({ v: 1, langs: [entryOf(code, listed)] }) });
    answers.set(`${code}.vlmpack`, { body: sent });
  };
  return { answers, publish, build: { dialler, publisherKey: toBase64(publisher.pub) } };
}

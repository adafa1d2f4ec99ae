/*
 * Builds posts as a member could write them and checks what a reader gets after `sealedPostOf` and
 * `openPost`. `read` seals and signs the content itself, so a row in the table fails to open only
 * because of that content. The last test keeps the content good and changes what is sent beside
 * it.
 */
import { expect, test } from "vitest";
import { asObjects } from "#core/json.ts";
import { ed25519Pair } from "#crypto/primitives/ed25519.ts";
import { b64u } from "#crypto/primitives/encoding.ts";
import { communitySeal } from "#crypto/zidure/community-seal.ts";
import { communityStatements } from "#crypto/zidure/community-statements.ts";
import { EchoPublicCrypto } from "#crypto/zidure/public-statements.ts";
import { openPost, sealedPostOf } from "./opening.ts";

const key = communitySeal.newKey();
const place = { community: "c", post: "p", epoch: 3 };
const file = { id: "m", k: "key" };
const mark = ed25519Pair();

/** What a reader gets of a post with this content, which any member can write and sign. */
function read(
  content: Readonly<Record<string, unknown>>,
  { fc, ...sent }: { fc?: string; epoch?: number } = {},
) {
  const sealed = communitySeal.sealPost(key, place, { ...content });
  // The ids are derived just as `openPost` derives them from the opened content. Otherwise the
  // signature wouldn't match, and posts with files would stay sealed for the wrong reason.
  const media = asObjects(content.media).map(({ id }) => String(id));
  const sig = EchoPublicCrypto.sign(mark, communityStatements.sealedPostMessage(place, sealed, { media }));
  const posted = { id: "p", pn: b64u(mark.pub), epoch: 3, sealed: sealed.sealed64, sig };
  // `sent` comes last, so its epoch replaces the 3, while seal and signature still name 3.
  const found = sealedPostOf("c", { ...posted, fc: fc ?? b64u(sealed.fc), ...sent });
  // Both epochs hold the same key. With `epoch: 2` a key is found, so the post isn't refused
  // merely for lacking one.
  const claim = openPost(found.post, found, new Map([2, 3].map((epoch) => [epoch, key])));
  // The fields are copied only now, because `openPost` fills in the post itself.
  return { claim, ...found.post };
}

test.each<[what: string, content: Readonly<Record<string, unknown>>, shown: object]>([
  ["no words", {}, { text: "", title: undefined, media: [] }],
  ["words of another kind", { t: 5 }, { text: undefined, plain: undefined }],
  ["a title of another kind", { t: "x", title: [] }, { text: undefined }],
  [
    "files of any kind",
    { t: "x", media: [null, { id: 1 }, { id: "m" }, file] },
    { media: [{ ...file, kind: "image" }] },
  ],
  ["wishes that aren't exactly true", { t: "x", ns: 1, nsv: true }, { ns: false, nsv: true }],
  ["half a claim", { t: "x", as: { h: "ana", p: 7 } }, { text: "x", claim: undefined, asHandle: undefined }],
])("a post with %s harms nobody", (_, content, shown) => {
  expect(read(content)).toMatchObject(shown);
});

test("a post stays sealed when it isn't what its author is committed to, or was moved to another key", () => {
  // Shows that this content opens when nothing is changed, so each refusal below comes from its
  // one change.
  expect(read({ t: "x" }).text).toBe("x");
  expect(read({ t: "x" }, { fc: b64u(new Uint8Array(32)) }).text).toBeUndefined();
  expect(read({ t: "x" }, { epoch: 2 }).text).toBeUndefined();
});

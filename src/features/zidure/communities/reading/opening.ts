import { asObject, asObjects, asText } from "#core/json.ts";
import { orNone } from "#core/or-none.ts";
import { unb64u } from "#crypto/primitives/encoding.ts";
import { communitySeal } from "#crypto/zidure/community-seal.ts";
import { communityStatements } from "#crypto/zidure/community-statements.ts";
import { EchoPublicCrypto } from "#crypto/zidure/public-statements.ts";
import { change } from "#records/zidure/communities/changing-record.ts";
import { type CommunityPost, SealedFile } from "#records/zidure/communities/community-post.ts";
import { longestPost } from "#records/zidure/form-limits.ts";
import { PublicFields } from "#records/zidure/public-fields.ts";

/** A post as the service has it: what everybody may know, and the sealed words. */
export interface SealedPost {
  readonly post: CommunityPost;
  readonly sealed: string | undefined;
  /** The author's commitment to the words. */
  readonly fc: string | undefined;
  /** By the author's mark. */
  readonly sig: string | undefined;
}

/** The @handle under which the author says to have posted, with its key and signature. */
export interface HandleClaim {
  readonly handle: string;
  readonly key: string;
  readonly sig: string;
}

const mostFiles = 10;

/** Fails for whatever isn't one. */
export function sealedPostOf(community: string, value: unknown): SealedPost {
  const json = new PublicFields(value);
  const post: CommunityPost = {
    community,
    id: json.short("id") ?? json.text("id"),
    pn: json.short("pn") ?? "",
    parent: json.short("parent"),
    epoch: json.whole("epoch", 0),
    created: json.whole("created", 0),
    form: json.get("form") === "chapter" ? "chapter" : "clip",
    ...countsOf(json),
    liked: false,
    text: undefined,
    title: undefined,
    media: [],
    asHandle: undefined,
    asKey: undefined,
    asProfile: undefined,
    ns: false,
    nsv: false,
    plain: undefined,
    fk: undefined,
    rev: 0,
  };
  const [sealed, fc, sig] = ["sealed", "fc", "sig"].map((name) => asText(json.get(name)));
  return { post, sealed, fc, sig };
}

/** Takes over what others have done with a post since. One that was removed stays so, whatever a late answer says. */
export function recount(known: CommunityPost, { post }: SealedPost): void {
  const { amp, hype, resounds, reverbs } = post;
  change(known, { amp, hype, resounds, reverbs, removed: known.removed || post.removed });
}

/**
 * Opens the words in place, if its key is there. One that any member can write with odd content stays sealed, and harms no
 * other. Gives the @handle that the author claims, which isn't proven yet.
 */
export function openPost(
  post: CommunityPost,
  { fc, sealed, sig }: Omit<SealedPost, "post">,
  keys: ReadonlyMap<number, Uint8Array>,
): HandleClaim | undefined {
  const key = keys.get(post.epoch);
  if (sealed === undefined || sig === undefined || !key) return undefined;
  const place = { community: post.community, post: post.id, epoch: post.epoch };
  const opened = communitySeal.openPost(key, place, sealed, fc);
  const content = opened && orNone(() => contentOf(opened.content));
  if (!content) return undefined;
  // Whoever hands out the keys could seal words under one of their own. Only the author can sign them.
  if (!isSignedBy(post, { fc, sealed, sig }, opened.content.media)) return undefined;
  change(post, { ...content, plain: opened.plain });
  return claimOf(opened.content.as);
}

function isSignedBy(
  { community, epoch, id, parent, pn }: CommunityPost,
  { fc, sealed, sig }: { fc: string | undefined; sealed: string; sig: string },
  files: unknown,
): boolean {
  const media = asObjects(files).map((file) => String(file.id));
  const sealing = { sealed64: sealed, fc: orNone(() => unb64u(fc ?? "")) ?? new Uint8Array() };
  const place = { community, post: id, epoch };
  const text = communityStatements.sealedPostMessage(place, sealing, { parent: parent ?? "", media });
  return EchoPublicCrypto.signedBy(pn, sig, text);
}

function contentOf(value: unknown) {
  const json = new PublicFields(value);
  const media = (json.listOrNone("media") ?? []).slice(0, mostFiles);
  return {
    text: json.short("t", longestPost) ?? "",
    title: json.short("title")?.trim() || undefined,
    media: media.flatMap((file) => SealedFile.fromJson(file) ?? []),
    ns: json.flag("ns"),
    nsv: json.flag("nsv"),
    fk: json.short("fk"),
  };
}

function claimOf(value: unknown): HandleClaim | undefined {
  const { h, p, s } = asObject(value) ?? {};
  const handle = asText(h);
  const key = asText(p);
  const sig = asText(s);
  return handle && key && sig ? { handle, key, sig } : undefined;
}

function countsOf(json: PublicFields) {
  return {
    amp: json.whole("amp", 0),
    reverbs: json.whole("reverbs", 0),
    hype: json.whole("hype", 0),
    resounds: json.whole("resounds", 0),
    removed: json.flag("removed"),
  };
}

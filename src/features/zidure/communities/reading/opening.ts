import { asObject, asText } from "#core/json.ts";
import { orNone } from "#core/or-none.ts";
import { communitySeal } from "#crypto/zidure/community-seal.ts";
import { type CommunityPost, SealedFile } from "#records/zidure/communities/community-post.ts";
import { longestPost } from "#records/zidure/form-limits.ts";
import { PublicFields } from "#records/zidure/public-fields.ts";

/** A post as the service has it: what everybody may know, and the sealed words. */
export interface SealedPost {
  readonly post: CommunityPost;
  readonly sealed: string | undefined;
  /** The author's commitment to the words. */
  readonly fc: string | undefined;
}

/** Under which @handle the author says to have posted, with its key and signature. */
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
    ...{ community, id: json.short("id") ?? json.text("id"), pn: json.short("pn") ?? "" },
    parent: json.short("parent"),
    epoch: json.whole("epoch", 0),
    created: json.whole("created", 0),
    form: json.get("form") === "chapter" ? "chapter" : "clip",
    ...countsOf(json),
    ...{ liked: false, text: undefined, title: undefined, asHandle: undefined, media: [] },
    ...{ ns: false, nsv: false, plain: undefined, fk: undefined },
  };
  return { post, sealed: asText(json.get("sealed")), fc: asText(json.get("fc")) };
}

/** Takes over what others have done with a post since. One that was removed stays so, whatever a late answer says. */
export function recount(known: CommunityPost, { post }: SealedPost): void {
  const { amp, hype, resounds, reverbs } = post;
  Object.assign(known, { amp, hype, resounds, reverbs, removed: known.removed || post.removed });
}

/**
 * Opens the words in place, if this is the key. One that any member can write with odd content stays sealed, and harms no
 * other. Gives the @handle that the author claims, which isn't proven yet.
 */
export function openPost(
  post: CommunityPost,
  { fc, sealed }: Pick<SealedPost, "fc" | "sealed">,
  key: Uint8Array | undefined,
): HandleClaim | undefined {
  if (sealed === undefined || !key) return undefined;
  const place = { community: post.community, post: post.id, epoch: post.epoch };
  const opened = communitySeal.openPost(key, place, sealed, fc);
  const content = opened && orNone(() => contentOf(opened.content));
  if (!content) return undefined;
  Object.assign(post, { ...content, plain: opened.plain });
  return claimOf(opened.content.as);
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
  const [handle, key, sig] = [asText(h), asText(p), asText(s)];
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

import { Family } from "#core/family.ts";
import { unb64u } from "#crypto/primitives/encoding.ts";
import { shaHex } from "#crypto/primitives/primitives.ts";
import { originTag } from "#crypto/sessions/origin-tag.ts";
import { EchoPublicCrypto } from "#crypto/zidure/public-statements.ts";
import { fitsIn, type V4Form } from "#records/zidure/form-limits.ts";
import { EchoText } from "#records/zidure/post-text.ts";
import { EchoPost, type EchoRef } from "#records/zidure/public-post.ts";
import { EchoApiError } from "../service/echo-api-error.ts";
import {
  notOnline,
  noVoice,
  profileRefusals,
  refusalText,
  slowDown,
  switchedOff,
  unproved,
  usedUp,
  wrongDay,
} from "../service/refusal-texts.ts";
import type { Acting } from "../state/acting.ts";
import { EarlierTries } from "./earlier-tries.ts";

const mostMedia = 10;
const longestTitle = 120;
const longestBody = 20_000;

const tooLong = "Too long — 20,000 characters at most.";
const tooLongForForm = "This is longer than this kind of post holds. Shorten it and try again.";
export const alreadyReposted = "You have already reposted this.";
export const uncleanMedia = "One of the pictures did not upload cleanly — remove it and try again.";
const unsealed = "Could not seal this post’s origin tag — check your connection and try again.";

export interface PostOptions {
  /** The name of its draft, with what is attached there. By that, each further try is known for the same post, also after a restart. */
  readonly draft?: string | undefined;
  readonly title?: string;
  /** What was uploaded for it. */
  readonly media?: readonly string[];
  readonly form?: V4Form | undefined;
  /** The post that it replies to. */
  readonly parent?: string | undefined;
  readonly ref?: EchoRef | undefined;
  /** Under the user's @handle, in place of their mark. */
  readonly asVoice?: boolean;
  /** Gone after a day. */
  readonly flash?: boolean;
}

/** Puts posts on the public side. */
export class Posting extends Family {
  /** What the view says once after a post, such as that it waits. */
  afterPostNote: string | undefined;
  readonly #tries = new EarlierTries(this.app);

  override storeClosed(): void {
    this.afterPostNote = undefined;
  }

  /** Gives what went wrong, if anything did. */
  async postPublic(echo: string, text: string, options: PostOptions = {}): Promise<string | undefined> {
    const { access, moderation, profile } = this.app.zidure;
    const { asVoice = false, draft, form, parent, ref } = options;
    const body = text.trim();
    const title = parent ? "" : (options.title ?? "").trim();
    const media = parent ? [] : (options.media ?? []).slice(0, mostMedia);
    const flash = !parent && (options.flash ?? false);
    if (access.publicGate) return access.publicGate;
    if (!body && media.length === 0 && ref?.kind !== "resound") return undefined;
    if (ref && parent) return "A reply cannot carry another post.";
    if ([...title].length > longestTitle) return "The title is too long — 120 characters at most.";
    if (!fitsIn(body, longestBody)) return tooLong;
    if (form && !parent && !flash && !fitsIn(body, profile.echoFormLimits(form).chars)) return tooLongForForm;
    if (asVoice && !profile.myVoice) return noVoice;
    const name = this.app.zidure.as(echo, { voice: asVoice });
    if (!name) return notOnline;

    const content = {
      body,
      title,
      media,
      parent,
      ref,
      tags: EchoText.tagsOf(body),
      at: EchoText.mentionsOf(body),
      kind: flash ? "flash" : undefined,
      form: parent || flash ? undefined : form,
    };
    try {
      const post = await this.#send(echo, name, content, draft);
      // The @handle may have been deleted on another device. The words would then have no name, or that of the next one.
      const isNameless = asVoice && !post.voice && !(await profile.loadMyVoice({ force: true }));
      // What can't be taken back stands there, and the user may still delete it.
      if (isNameless && !(await moderation.removeOwnPublic(echo, post))) return noVoice;
      this.#placed(echo, post, content, asVoice);
      return undefined;
    } catch (error) {
      const duplicate = ref ? { duplicate: alreadyReposted } : {};
      const refusals = { ...postRefusals, ...duplicate };
      return refusalText(this.app, error, refusals, (code) => `Could not post (${code}).`);
    }
  }

  async #send(echo: string, name: Acting, content: Content, draft?: string): Promise<EchoPost> {
    const { at, body, form, kind, media, parent, ref, tags, title } = content;
    const { id, isRepeated } = draft
      ? { id: idOf(echo, name, content, draft), isRepeated: true }
      : this.#tries.idFor(shaHex(JSON.stringify([echo, name.pub, content])));
    const sig = EchoPublicCrypto.sign(name.pair, EchoPublicCrypto.postStatement({ echo, id, ...content }));
    const og = await this.echoOriginTag(originTag.echoPostHash(echo, id, unb64u(sig)));
    if (!og) throw new EchoApiError("untagged", 0);
    const post = {
      id,
      pn: name.pub,
      sig,
      body,
      ...(kind && { kind }),
      ...(form && { form }),
      og,
      ...(parent && { parent }),
      ...(title && { title }),
      ...(media.length > 0 && { media: [...media] }),
      ...(ref && { ref: { kind: ref.kind, echo: ref.echo, id: ref.id } }),
      ...(tags.length > 0 && { tags }),
      ...(at.length > 0 && { at }),
    };
    const made = await this.app.zidure.access
      .echoProved(
        (proof) =>
          name.ask((api, token) => api.createPost(echo, token, { ...post, ...(proof && { pow: proof }) })),
        name.api,
      )
      .catch((error) => this.#earlier(echo, name, id, error));
    // A refusal doesn't end it: an earlier try may have arrived, and this one been refused for coming too soon.
    this.#tries.forget(id);
    const isGone = made.removed || made.status === "rejected";
    // The earlier try had arrived, and was taken away again since. This one is a post of its own.
    return isRepeated && isGone ? this.#send(echo, name, content) : made;
  }

  /** An earlier try that had arrived, with uploads of its own. Fails with the refusal when there is none. */
  async #earlier(echo: string, name: Acting, id: string, refusal: unknown): Promise<EchoPost> {
    const isKnown = refusal instanceof EchoApiError && refusal.code === "duplicate";
    if (!isKnown) throw refusal;
    const { posts } = await name.ask((api, token) => api.posts(echo, token, { latest: 1, opened: [id] }));
    const post = posts.find((one) => one.id === id);
    if (!post) throw refusal;
    return post;
  }

  #placed(echo: string, post: EchoPost, { parent, ref }: Content, voice: boolean): void {
    const { flashes, pending, posts, reposts } = this.app.zidure;
    const waits = post.status === "pending";
    posts.add(echo, post);
    if (EchoPost.isFlash(post)) flashes.posted(post);
    if (ref && !waits) reposts.bumpResounds(ref.id);
    if (waits) pending.add(echo, post);
    else for (const one of posts.of(echo)) if (one.id === parent) one.reverbs++;
    this.app.log("echo", parent ? "public_reverb" : "public_resonance", { voice });
    this.afterPostNote = waits ? "Sent — waiting for the Conductor to review it." : undefined;
    this.app.changed();
  }

  /**
   * Names the account behind a post, sealed for the one who may have to answer a court. Nothing while a key for that is
   * missing.
   */
  async echoOriginTag(hash: string): Promise<string | undefined> {
    const { abuseKeys, clock, discovery, outgoing, relayAccountId: account } = this.app;
    if (!account) return undefined;
    const escrowPub = await discovery.verify.ensureEscrowPub({ again: true });
    if (!abuseKeys.current) await abuseKeys.ensureAbuseKey({ again: true });
    const bound = outgoing.stamps.frankBindKey();
    if (!escrowPub || !bound) return undefined;
    const maker = { account, bindKey: bound.key, abuseKeyId: bound.abuseKeyId, escrowPub };
    return originTag.makeForHash(hash, maker, clock.now());
  }
}

/** All that the signature covers, and the form. */
interface Content {
  readonly body: string;
  readonly title: string;
  readonly media: readonly string[];
  readonly parent: string | undefined;
  readonly ref: EchoRef | undefined;
  readonly tags: string[];
  readonly at: string[];
  readonly kind: string | undefined;
  readonly form: string | undefined;
}

/** Each try uploads anew what is attached, so the ids of that don't tell one post from another. */
function idOf(echo: string, { pair }: Acting, { media: _, ...content }: Content, draft: string): string {
  return EchoPublicCrypto.idFor(pair, JSON.stringify([echo, draft, content]));
}

const postRefusals = {
  muted: "The Conductor has muted you here.",
  closed: "This is closed to new posts.",
  ceiling: "This Varo has reached today's post ceiling.",
  rate_limited: slowDown,
  pow: unproved,
  echoes_closed: switchedOff,
  bad_parent: "That reply is still waiting for review — answer it once it is live.",
  link_blocked: "A link in this post points somewhere Velmura does not allow.",
  link_unverified: "Could not check a link in this post — try again in a moment, or post without it.",
  bad_media: uncleanMedia,
  bad_body: tooLong,
  too_long: tooLongForForm,
  forbidden: "Only this profile posts here. Open a post to reply.",
  no_ref: "That post is no longer available.",
  ...profileRefusals,
  bad_ref: "Repost the post itself, not a repost of it.",
  offline: notOnline,
  bad_token: wrongDay,
  attune_budget: usedUp,
  untagged: unsealed,
};

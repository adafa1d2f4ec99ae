import { Family } from "#core/family.ts";
import { asText } from "#core/json.ts";
import { b64u, toHex, unb64u } from "#crypto/primitives/encoding.ts";
import { sha256 } from "#crypto/primitives/primitives.ts";
import { originTag } from "#crypto/sessions/origin-tag.ts";
import { communitySeal } from "#crypto/zidure/community-seal.ts";
import { communityStatements } from "#crypto/zidure/community-statements.ts";
import { EchoPublicCrypto } from "#crypto/zidure/public-statements.ts";
import { change } from "#records/zidure/communities/changing-record.ts";
import { CommunityInfo } from "#records/zidure/communities/community-info.ts";
import { type CommunityPost, SealedFile } from "#records/zidure/communities/community-post.ts";
import { Membership } from "#records/zidure/communities/membership.ts";
import { fitsIn, type V4Form } from "#records/zidure/form-limits.ts";
import { codeOf } from "../keys/member-requests.ts";
import type { MemberKeys } from "../keys/my-marks.ts";

/** A file as it is, before it is sealed. */
export interface PlainFile {
  readonly bytes: Uint8Array;
  readonly kind: SealedFile["kind"];
  readonly ms?: number | undefined;
}

export interface CommunityPostOptions {
  /** The name of its draft. By that, each further try is known for the same post, also after a restart. */
  readonly draft?: string;
  readonly title?: string;
  readonly media?: readonly PlainFile[];
  readonly form?: V4Form | undefined;
  /** The post that it replies to. */
  readonly parent?: string | undefined;
  /** Under the user's @handle, and no longer as a mark that nobody knows. */
  readonly asVoice?: boolean;
  /** Others may save it, or take screenshots. */
  readonly saves?: boolean;
  readonly shots?: boolean;
  /** Only members could read there when the user pressed "Post". */
  readonly isExclusive?: boolean;
}

interface Content extends Omit<CommunityPostOptions, "draft" | "media"> {
  /** It stays with each further try, so that a post whose answer was lost doesn't come twice. */
  readonly id: string;
  /** The user's mark when they pressed "Post". */
  readonly mark: string | undefined;
  readonly body: string;
  readonly files: readonly SealedFile[];
}

const mostMedia = 10;
const mostPins = 50;
const longestBody = 20_000;
/** Two files of one length that begin with the same bytes are one. */
const enoughToTell = 65_536;

/** Puts posts into communities, sealed for those who may read there. Operations give what went wrong, if anything did. */
export class CommunityPosting extends Family {
  async postToCommunity(
    id: string,
    text: string,
    options: CommunityPostOptions = {},
  ): Promise<string | undefined> {
    const { marks, memberships, requests } = this.app.zidure.communities;
    const mark = marks.in(id);
    const info = memberships.mine.get(id)?.info;
    const wasExclusive = info !== undefined && CommunityInfo.isHidden(info);
    const {
      draft = EchoPublicCrypto.newId(),
      isExclusive = wasExclusive,
      media = [],
      parent,
      ...rest
    } = options;
    const body = text.trim();
    const title = parent ? "" : (options.title ?? "").trim();
    return requests.as("member", id, async (keys, membership) => {
      if (!body && !title && media.length === 0) return undefined;
      if (!fitsIn(text, longestBody)) return "Too long — 20,000 characters at most.";
      const sent = media.slice(0, mostMedia);
      const digests = sent.map(({ bytes }) => [bytes.length, toHex(sha256(bytes.subarray(0, enoughToTell)))]);
      const attempt = JSON.stringify([id, draft, parent, title, body, rest, digests]);
      const post = EchoPublicCrypto.idFor(keys.mark, attempt);
      const files: SealedFile[] = [];
      for (const file of sent) files.push(await this.#upload(id, keys, file));
      const content = { ...rest, id: post, mark, isExclusive, parent, title, body, files };
      return this.#sealAndSend(membership, content, { again: true });
    });
  }

  /** For the author of a post, and for the staff. */
  async removeCommunityPost(post: CommunityPost): Promise<string | undefined> {
    const { community } = post;
    const { requests } = this.app.zidure.communities;
    return requests.as("anybody", community, async (keys, membership) => {
      await requests.moderate({ community, keys }, "remove", post.id);
      change(post, { removed: true });
      for (const one of membership.posts)
        if (one.id === post.parent) change(one, { reverbs: one.reverbs - 1 });
      this.app.changed();
      return undefined;
    });
  }

  /**
   * Takes back whatever the user has said until then as an @handle with one of these keys, in all of their communities. What stands under
   * their marks stays.
   */
  async removeNamed(
    voices: ReadonlySet<string>,
    until = Number.POSITIVE_INFINITY,
  ): Promise<string | undefined> {
    const { memberships } = this.app.zidure.communities;
    for (const membership of [...memberships.mine.values()].filter(Membership.isActive)) {
      const refusal = await this.#removeNamedIn(membership, voices, until);
      // Whom the staff have put out can't look for them any more.
      if (refusal && Membership.isActive(membership)) return refusal;
    }
    return undefined;
  }

  #removeNamedIn(
    { id }: Membership,
    voices: ReadonlySet<string>,
    until: number,
  ): Promise<string | undefined> {
    const { reading, requests } = this.app.zidure.communities;
    return requests.as("member", id, async (_, membership) => {
      try {
        // Brings the keys of what another device has posted.
        const keys = await reading.readStanding(membership, { posts: false, byItself: true });
        for (const post of await reading.postsNaming(voices, membership, keys)) {
          if (post.created > until) continue;
          const refusal = await this.removeCommunityPost(post);
          if (refusal) return refusal;
        }
      } catch (error) {
        // The user has changed relays, and it was at the other one.
        if (codeOf(error) !== "no_echo") throw error;
      }
      return undefined;
    });
  }

  /** Puts a post above all others, or back among them. */
  async pin(id: string, post: string, isPinned: boolean): Promise<string | undefined> {
    const { memberships, reading, requests } = this.app.zidure.communities;
    return requests.as("staff", id, (keys, membership) =>
      // Others of the staff may have pinned something since.
      reading.changePresent(membership, async (basis) => {
        const others = membership.info.pins.filter((one) => one !== post);
        // The service keeps no more: the oldest goes.
        const posts = (isPinned ? [post, ...others] : others).slice(0, mostPins);
        await requests.post({
          community: id,
          to: "pin",
          keys,
          body: { pids: posts, ...basis },
          text: (caller) => communityStatements.pinMessage(caller, posts),
        });
        reading.describe(membership, { ...membership.info, pins: posts });
        memberships.keep();
      }),
    );
  }

  /** How many dislike or have reported a post of the user's own. Nothing when nobody can tell. */
  async countsOfMyCommunityPost({
    community,
    id,
    pn,
  }: CommunityPost): Promise<{ dislikes: number; reports: number } | undefined> {
    const { access, communities, v4 } = this.app.zidure;
    const keys = communities.marks.behind(community, pn);
    return keys && v4.myPostCounts(community, id, { api: access.echoApi, pair: keys.mark });
  }

  async #upload(id: string, { mark, mark64 }: MemberKeys, file: PlainFile): Promise<SealedFile> {
    const { access, tokens } = this.app.zidure;
    const { key, sealed } = await communitySeal.sealFile(file.bytes);
    const sig = EchoPublicCrypto.sign(mark, EchoPublicCrypto.mediaMessage(id, sealed));
    const kind = file.kind === "video" ? "video" : "image";
    const media = await tokens.withAttune(id, (token) =>
      access.echoApi.v4SealedMedia(id, token, sealed, kind, { pn: mark64, sig }),
    );
    if (!media) throw new Error("the service has given a file no id");
    return { id: media, k: b64u(key), kind: file.kind, ms: file.ms };
  }

  /** With `again`, it may fetch the community's key and try once more. */
  async #sealAndSend(
    membership: Membership,
    content: Content,
    { again }: { again: boolean },
  ): Promise<string | undefined> {
    const { marks, reading } = this.app.zidure.communities;
    if (content.isExclusive && !CommunityInfo.isHidden(membership.info))
      return "Anyone can read this community now. Press Post again to post it there.";
    const refresh = () => reading.refreshCommunity(membership.id, { anew: true });
    const isRekeyDue = () =>
      !CommunityInfo.isHidden(membership.info) && membership.info.rekey && Membership.isStaff(membership);
    if (isRekeyDue() && again) await refresh();
    if (isRekeyDue()) return "This community’s new key could not be published yet — try again in a moment.";
    const epoch = membership.info.keyEpoch;
    const key = membership.keys.get(epoch);
    const keys = marks.keysOf(membership.id, membership.r);
    if (!key || !keys) {
      if (!again) return "The community key is not on this device yet — try again in a moment.";
      await refresh();
      return this.#sealAndSend(membership, content, { again: false });
    }
    // The user has agreed that the members know whose the former mark was.
    if (content.asVoice && keys.mark64 !== content.mark)
      return "You have a new wave-mark here. Press Post again to post as your @handle.";
    try {
      return await this.#send(membership, content, { epoch, key, keys });
    } catch (error) {
      const code = codeOf(error);
      if (code === "duplicate") {
        const refusal = await refresh();
        const isThere = membership.posts.some(({ id, removed }) => id === content.id && !removed);
        if (refusal || isThere) return refusal;
        if (!again) throw error;
        // The post had arrived, and was taken away again since. This one is a post of its own.
        const next = { ...content, id: EchoPublicCrypto.idFor(keys.mark, content.id) };
        return this.#sealAndSend(membership, next, { again: false });
      }
      if (code !== "stale_epoch" || !again) throw error;
      await refresh();
      return this.#sealAndSend(membership, content, { again: false });
    }
  }

  async #send(
    membership: Membership,
    content: Content,
    { epoch, key, keys }: { epoch: number; key: Uint8Array; keys: MemberKeys },
  ): Promise<string | undefined> {
    const { memberships, reading, requests } = this.app.zidure.communities;
    const { asVoice = false, files, form, id, parent } = content;
    const community = membership.id;
    const claim = asVoice ? this.#claim(community, id, keys) : undefined;
    if (asVoice && !claim) return "Create your @handle first.";
    const place = { community, post: id, epoch };
    const post = communitySeal.sealPost(key, place, { ...wordsOf(content), ...(claim && { as: claim }) });
    const media = files.map((file) => file.id);
    const statement = communityStatements.sealedPostMessage(place, post, { parent: parent ?? "", media });
    const sig = EchoPublicCrypto.sign(keys.mark, statement);
    const og = await this.app.zidure.posting.echoOriginTag(
      originTag.echoPostHash(community, id, unb64u(sig)),
    );
    if (!og) return "Could not seal this post’s origin tag — check your connection and try again.";
    const body = {
      id,
      pn: keys.mark64,
      sig,
      sealed: post.sealed64,
      epoch,
      fc: b64u(post.fc),
      ...(parent && { parent }),
      ...(media.length > 0 && { media }),
      og,
      ...(form === "chapter" && { form }),
    };
    const answer = await requests.send(community, "posts", body, { proved: true });
    reading.addPost(membership, { ...body, created: this.app.clock.now(), ...answer });
    for (const one of membership.posts)
      if (parent && one.id === parent) change(one, { reverbs: one.reverbs + 1 });
    const event = parent ? "v4_community_comment" : "v4_community_post";
    this.app.log("echo", event, { as: asVoice, files: files.length, og: true });
    memberships.keep();
    return undefined;
  }

  /** Proves that the post is by the user's @handle. Nothing without one. */
  #claim(community: string, post: string, { mark64 }: MemberKeys) {
    const { keys, profile } = this.app.zidure;
    const { voice } = keys;
    const handle = asText(profile.myVoice?.handle);
    if (!voice || !handle) return undefined;
    const text = communityStatements.asMessage(community, post, mark64);
    return { h: handle, p: voice.pub, s: EchoPublicCrypto.sign(voice.pair, text) };
  }
}

function wordsOf({ body, files, saves = true, shots = true, title }: Content) {
  return {
    t: body,
    ...(title && { title }),
    ...(files.length > 0 && { media: files.map(SealedFile.toJson) }),
    ...(!shots && { ns: true }),
    ...(!saves && { nsv: true }),
  };
}

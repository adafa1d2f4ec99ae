import { CommunityInfo } from "#records/zidure/communities/community-info.ts";
import type { EchoFormLimits, V4Form } from "#records/zidure/form-limits.ts";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import type { MediaRules } from "../../composer/attachments.ts";
import { KeptDraft, type KeptDraftOptions } from "../../composer/kept-draft.ts";
import { homeOf } from "../../composer/publish.ts";
import { showCreateHandle } from "../../profiles/handle/show-create-handle.ts";
import type { EchoDraft } from "../../state/v4-records.ts";
import { confirmVoice } from "../../thread/confirm-voice.ts";
import type { PlainFile } from "../posts/community-posting.ts";

export interface CommunityDraftOptions extends KeptDraftOptions {
  /** Empty when the user has still to choose one. */
  readonly community: string;
  /** It goes there and nowhere else. */
  readonly isLocked: boolean;
  /** The post that it replies to. */
  readonly parent?: string | undefined;
}

const mediaRules: MediaRules = {
  gifs: false,
  clip: {
    smaller: true,
    status: "Preparing the clip…",
    slackMs: 1000,
    tooLong: "A clip is a minute at most.",
    unfit: "Could not prepare that clip.",
  },
};
const longestReply = 20_000;
/** Of voice notes and clips. */
const mostSeconds = 60;

/** A post or reply for a community that is being written, apart from how it is drawn. */
export class CommunityDraft extends KeptDraft {
  community: string;
  title: string;
  /** Under the user's @handle, and no longer as their mark. */
  asVoice: boolean;
  shots: boolean;
  saves: boolean;
  /** The mark of which the members may know that it is the user's. */
  #agreedFor: string | undefined;

  constructor(
    here: Place,
    readonly options: CommunityDraftOptions,
  ) {
    const { community, isLocked, parent = "" } = options;
    super(here, mediaRules, `${community}/${parent}`, options);
    const { postDefaults } = here.app.zidure.v4;
    const kept = this.before;
    this.community = isLocked || !kept ? community : kept.target.replace(/^c:/, "");
    this.title = kept?.title ?? "";
    this.asVoice = kept?.as === "voice";
    this.shots = kept?.shots ?? postDefaults.shots;
    this.saves = kept?.saves ?? postDefaults.saves;
    this.put({ text: kept?.text ?? "", cursor: kept?.text.length });
  }

  get isReply(): boolean {
    return this.options.parent !== undefined;
  }

  get form(): V4Form {
    return this.only ?? (this.chars > this.limitsOf("clip").chars ? "chapter" : "clip");
  }

  get limits(): EchoFormLimits {
    const chars = this.isReply ? longestReply : this.limitsOf(this.only ?? "chapter").chars;
    return { chars, voiceSeconds: mostSeconds, videoSeconds: mostSeconds };
  }

  get hasSections(): boolean {
    return !this.isReply && this.only !== "clip";
  }

  /** Only members will be able to read it. */
  get isExclusive(): boolean {
    const info = this.here.app.zidure.communities.memberships.mine.get(this.community)?.info;
    return info === undefined || CommunityInfo.isHidden(info);
  }

  get canPost(): boolean {
    const { memberships } = this.here.app.zidure.communities;
    if (this.isUnderWay || this.chars > this.limits.chars) return false;
    if (!memberships.mine.has(this.community)) return false;
    return this.isReply ? this.text.trim() !== "" || !this.media.isEmpty : this.title.trim() !== "";
  }

  /** Changes what is chosen beside the words. */
  choose(changes: Partial<Pick<CommunityDraft, "community" | "title" | "shots" | "saves">>): void {
    Object.assign(this, changes);
    this.changed();
  }

  /** Without an @handle, the user may make one first. */
  async postAs(voice: boolean): Promise<void> {
    this.asVoice = voice && (await showCreateHandle(this.here));
    this.changed();
  }

  /** True once it was posted. Otherwise the user was told why not, and everything stays. */
  async post(): Promise<boolean> {
    if (!this.canPost) return false;
    return this.during("", () => this.#send());
  }

  override toDraft(): EchoDraft {
    const { asVoice, before, community, isReply, place, saves, shots, title } = this;
    // From the drafts, a reply opens as a new post, and is still there for whoever answers after all.
    const answersAt = isReply ? place : before?.place?.match(/^[^/]+\/.+$/)?.[0];
    return {
      ...super.toDraft(),
      title,
      target: `c:${community}`,
      shots,
      saves,
      ...(asVoice && { as: "voice" }),
      ...(answersAt && { place: answersAt }),
    };
  }

  async #send(): Promise<boolean> {
    const { app } = this.here;
    const { posting } = app.zidure.communities;
    const { asVoice, community, form, isExclusive, saves, shots, text, title } = this;
    const words = [title.trim(), text.trim()].filter(Boolean).join("\n");
    if (!(await this.mayGo(words)) || (asVoice && !(await this.#mayBeKnown(community)))) return false;
    this.say("Sealing and sending…");
    const place = { draft: this.id, parent: this.options.parent, isExclusive };
    const options = { ...place, title, media: await this.#files(), form };
    const refusal = await posting.postToCommunity(community, text, { ...options, asVoice, saves, shots });
    if (refusal === undefined) {
      this.posted();
      return true;
    }
    // The user is told also when they have left the page and take it for posted.
    if (app.storeBoot.isOpen && !app.ended.aborted) showVelmuraSnack(this.here, refusal, { kind: "error" });
    return false;
  }

  /** The mark is the membership, so one post under the @handle names the author of all. */
  async #mayBeKnown(community: string): Promise<boolean> {
    if (!homeOf(this.here)) return false;
    const { communities, profile } = this.here.app.zidure;
    const mark = communities.marks.in(community);
    const named = communities.memberships.mine.get(community)?.named;
    const isKnown = this.#agreedFor === mark || named === profile.myVoice?.handle;
    const body = "All your posts here have the same mark. Whoever reads them will know that they are yours.";
    if (!isKnown && !(await confirmVoice(this.here, body))) return false;
    this.#agreedFor = mark;
    return true;
  }

  /** In the order in which the post shows them. */
  async #files(): Promise<PlainFile[]> {
    const { clip, note, pictures } = this.media;
    const { files } = this.here.app.program.platform;
    return [
      ...pictures.map(({ bytes }) => ({ bytes, kind: "image" as const })),
      ...(clip ? [{ bytes: await files.read(clip.path), kind: "video" as const, ms: clip.ms }] : []),
      ...(note ? [{ bytes: note.bytes, kind: "voice" as const, ms: note.seconds * 1000 }] : []),
    ];
  }
}

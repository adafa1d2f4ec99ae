import type { EchoFormLimits, V4Form } from "#records/zidure/form-limits.ts";
import type { WaveCard } from "#records/zidure/public-post.ts";
import type { Place } from "#ui/over/place.ts";
import type { MediaRules } from "./attachments.ts";
import { wordsOf } from "./drafts.ts";
import { KeptDraft, type KeptDraftOptions } from "./kept-draft.ts";
import { homeOf, publish } from "./publish.ts";

export interface PublicDraftOptions extends KeptDraftOptions {
  /** The post that it quotes. */
  readonly quote?: WaveCard | undefined;
}

const mediaRules: MediaRules = {
  gifs: true,
  clip: {
    // It is made smaller on its way out, which shows how far it is.
    smaller: false,
    status: "Checking the clip…",
    // Recorders stop a moment late.
    slackMs: 500,
    tooLong: "That video is too long for this kind of post. Trim it first.",
    unfit: "Could not open that clip.",
  },
};

/** A public post that is being written, apart from how it is drawn. */
export class PublicDraft extends KeptDraft {
  constructor(
    here: Place,
    readonly options: PublicDraftOptions,
  ) {
    const { form = "", quote } = options;
    super(here, mediaRules, quote ? `quote/${quote.echo.id}/${quote.post.id}` : `public/${form}`, options);
    const text = this.before ? wordsOf(this.before) : "";
    this.put({ text, cursor: text.length });
  }

  get form(): V4Form {
    if (this.only) return this.only;
    const { chars, videoSeconds, voiceSeconds } = this.limitsOf("clip");
    const { clip, note } = this.media;
    const isLong =
      this.chars > chars || (note?.seconds ?? 0) > voiceSeconds || (clip?.seconds ?? 0) > videoSeconds;
    return isLong ? "chapter" : "clip";
  }

  get limits(): EchoFormLimits {
    return this.limitsOf(this.only ?? "chapter");
  }

  get hasSections(): boolean {
    return this.only !== "clip";
  }

  get canPost(): boolean {
    return this.text.trim() !== "" && this.chars <= this.limits.chars && !this.isUnderWay;
  }

  /** True once it was posted. Otherwise the user was told why not, and everything stays. */
  async post(): Promise<boolean> {
    if (!this.canPost) return false;
    const home = homeOf(this.here);
    if (!home) return false;
    // What is typed from now on belongs to no post.
    const body = this.text.trim();
    const form = this.form;
    return this.during("", () => this.#send(home, body, form));
  }

  async #send(echo: string, body: string, form: V4Form): Promise<boolean> {
    const { quote } = this.options;
    if (!(await this.mayGo(body))) return false;
    const ref = quote && { kind: "quote" as const, echo: quote.echo.id, id: quote.post.id };
    const isPosted = await publish(this.here, this, { echo, body, form, ref });
    if (isPosted) this.posted();
    return isPosted;
  }
}

import type { EchoFormLimits, V4Form } from "#records/zidure/form-limits.ts";
import type { WaveCard } from "#records/zidure/public-post.ts";
import type { Place } from "#ui/over/place.ts";
import type { MediaRules } from "./attachments.ts";
import { PostDraft } from "./post-draft.ts";
import { homeOf, publish } from "./publish.ts";

export interface PublicDraftOptions {
  /** The one form that it may have. Otherwise it has the one that it fits. */
  readonly form?: V4Form | undefined;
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
export class PublicDraft extends PostDraft {
  /** By which its words wait for the user. */
  readonly #name: string;
  #isDone = false;

  constructor(
    here: Place,
    readonly options: PublicDraftOptions,
  ) {
    super(here, mediaRules);
    const { form = "", quote } = options;
    this.#name = quote ? `${quote.echo.id}/${quote.post.id}` : form;
    const text = here.app.zidure.front.unposted.of(this.#name).words;
    this.put({ text, cursor: text.length });
  }

  get form(): V4Form {
    if (this.options.form) return this.options.form;
    const { chars, videoSeconds, voiceSeconds } = this.limitsOf("clip");
    const { clip, note } = this.media;
    const isLong =
      this.chars > chars || (note?.seconds ?? 0) > voiceSeconds || (clip?.seconds ?? 0) > videoSeconds;
    return isLong ? "chapter" : "clip";
  }

  get limits(): EchoFormLimits {
    return this.limitsOf(this.options.form ?? "chapter");
  }

  get hasSections(): boolean {
    return this.options.form !== "clip";
  }

  get canPost(): boolean {
    const isWritten = this.text.trim() !== "" && this.chars <= this.limits.chars;
    return isWritten && !this.busy && !this.media.recording;
  }

  /** There is something that would be lost with it. */
  get isKept(): boolean {
    return this.busy || this.text.trim() !== "" || !this.media.isEmpty;
  }

  /** True once it was posted. Otherwise the user was told why not, and everything stays. */
  async post(): Promise<boolean> {
    if (!this.canPost) return false;
    const home = homeOf(this.here);
    if (!home) return false;
    // What is typed from now on belongs to no post.
    const [body, form] = [this.text.trim(), this.form];
    return this.during("", () => this.#send(home, body, form));
  }

  /** It is on the screen. No other draft begins with its words. */
  begin(): void {
    this.here.app.zidure.front.unposted.drop(this.#name, this.text);
  }

  /** The user has posted it, perhaps while the lock was closing it, or doesn't want it any more. */
  done(): void {
    this.#isDone = true;
    this.begin();
  }

  /** The user doesn't want to post it now. Its words are kept among their drafts. Gives whether it has any. */
  cancel(): boolean {
    const { clock, zidure } = this.here.app;
    const { drafts } = zidure.communities;
    this.done();
    if (!this.text.trim()) return false;
    drafts.putDraft({
      ...{ id: drafts.newId(), title: "", text: this.text },
      ...{ target: "public", at: clock.now() },
    });
    return true;
  }

  /** It leaves the screen. Words that the lock has taken away wait for the user, beside those from another tab. */
  end(): void {
    const { unposted } = this.here.app.zidure.front;
    if (!this.#isDone && this.text.trim())
      unposted.refused(this.#name, { words: this.text, asVoice: true, answers: undefined });
    this.media.end();
  }

  async #send(echo: string, body: string, form: V4Form): Promise<boolean> {
    const { quote } = this.options;
    if (!(await this.mayGo(body))) return false;
    const ref = quote && { kind: "quote" as const, echo: quote.echo.id, id: quote.post.id };
    return publish(this.here, this, { echo, body, form, ref });
  }
}

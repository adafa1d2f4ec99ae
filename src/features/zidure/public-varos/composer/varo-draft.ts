import type { Transferred } from "#features/media/composing/transferred.ts";
import type { EchoFormLimits } from "#records/zidure/form-limits.ts";
import type { Unposted } from "#records/zidure/unposted.ts";
import type { Place } from "#ui/over/place.ts";
import type { MediaRules } from "../../composer/attachments.ts";
import { PostDraft } from "../../composer/post-draft.ts";
import { publish } from "../../composer/publish.ts";
import type { UnpostedWords } from "../../front/unposted.ts";

export interface VaroDraftOptions {
  readonly echo: string;
  /** What the user has written so far. */
  readonly title: string;
  readonly text: string;
  /** For the user's own @handle: a few words, and pictures. */
  readonly short: boolean;
  /** Under their @handle, in place of their mark. */
  readonly asVoice: boolean;
  readonly canPostAs: boolean;
  /** Files that were dropped on the Varo or pasted there. */
  readonly brought?: Transferred | undefined;
}

const longestClip = 60;
const mediaRules: MediaRules = {
  gifs: false,
  clip: {
    // It is made smaller on its way out, which shows how far it is.
    smaller: false,
    status: "Checking the clip…",
    // Recorders stop a moment late.
    slackMs: 500,
    tooLong: `Clips are ${longestClip} seconds at most — trim it first.`,
    unfit: "Could not open that clip.",
  },
};
const longLimits: EchoFormLimits = { chars: 20_000, voiceSeconds: 120, videoSeconds: longestClip };
const shortLimits: EchoFormLimits = { ...longLimits, chars: 500 };

/** A post for a Varo that is being written, apart from how it is drawn. */
export class VaroDraft extends PostDraft {
  title: string;
  asVoice: boolean;
  readonly hasSections = false;

  constructor(
    here: Place,
    readonly options: VaroDraftOptions,
  ) {
    super(here, mediaRules);
    this.asVoice = options.canPostAs && options.asVoice;
    this.title = options.title;
    this.put({ text: options.text, cursor: options.text.length });
  }

  get limits(): EchoFormLimits {
    return this.options.short ? shortLimits : longLimits;
  }

  get canPost(): boolean {
    const hasContent = this.text.trim() !== "" || !this.media.isEmpty;
    return hasContent && this.chars <= this.limits.chars && !this.busy && !this.media.recording;
  }

  /** Whether the draft has something that would be lost with it. */
  get isKept(): boolean {
    return (
      this.busy || this.text !== this.options.text || this.title !== this.options.title || !this.media.isEmpty
    );
  }

  /** What is too long stays as it is, since it may have been written elsewhere. It can be posted once it fits. */
  override write(typed: string): void {
    this.put({ text: typed, cursor: undefined });
    this.#keepWords();
  }

  /** Only its words outlive it. */
  async keep(): Promise<void> {}

  entitle(title: string): void {
    this.title = title;
    this.#keepWords();
  }

  postAs(asVoice: boolean): void {
    this.asVoice = asVoice;
    this.#keepWords();
  }

  /** The user leaves it, or the lock closes it. */
  end(): void {
    this.media.end();
  }

  /** True once it was posted. Otherwise the user was told why not, and everything stays. */
  async post(): Promise<boolean> {
    if (!this.canPost) return false;
    const body = this.text.trim();
    const title = this.title.trim();
    const asVoice = this.asVoice;
    const written = this.#written;
    return this.during("", async () => {
      if (!(await this.mayGo([title, body].filter(Boolean).join("\n")))) return false;
      const isPosted = await publish(this.here, this, { echo: this.options.echo, body, title, asVoice });
      if (isPosted) this.#unposted.posted(this.options.echo, written);
      if (isPosted && this.here.gone) this.#unposted.left(this.options.echo);
      return isPosted;
    });
  }

  /** Keeps the words in the field from which the draft was opened, where they wait until they are posted. */
  #keepWords(): void {
    this.#unposted.write(this.options.echo, this.#written);
    this.changed();
  }

  get #unposted(): UnpostedWords {
    return this.here.app.zidure.front.unposted;
  }

  get #written(): Unposted {
    const words = [this.title, this.text].filter((part) => part.trim()).join("\n\n");
    return { words, title: this.title, asVoice: this.asVoice, answers: undefined };
  }
}

import { ChangeNotifier } from "#core/change-notifier.ts";
import type { EchoFormLimits, V4Form } from "#records/zidure/form-limits.ts";
import type { WaveCard } from "#records/zidure/public-post.ts";
import type { Place } from "#ui/over/place.ts";
import { showVelmuraSnack } from "#ui/over/snacks.ts";
import { thinkTwice } from "#ui/over/think-twice.ts";
import { insertSection, type Selection } from "../chapters/sections.ts";
import { CharacterCount, withRoom } from "./character-count.ts";

export interface PublicDraftOptions {
  /** The one form that it may have. Otherwise it has the one that it fits. */
  readonly form?: V4Form | undefined;
  /** The post that it quotes. */
  readonly quote?: WaveCard | undefined;
}

/** A public post that is being written, apart from how it is drawn. */
export class PublicDraft extends ChangeNotifier {
  text = "";
  /** As people count characters. */
  chars = 0;
  /** Where the cursor is to be after a change that the user didn't type. */
  cursor: number | undefined;
  /** From the press on Post until it is over, and while something is being attached. */
  busy = false;
  status = "";
  readonly #counter = new CharacterCount();
  /** The last text that had room. */
  #fitting = "";

  constructor(
    private readonly here: Place,
    readonly options: PublicDraftOptions,
  ) {
    super();
  }

  /** The form that it will be posted in. */
  get form(): V4Form {
    if (this.options.form) return this.options.form;
    const { chars } = this.#limitsOf("clip");
    return this.chars > chars ? "chapter" : "clip";
  }

  get limits(): EchoFormLimits {
    return this.#limitsOf(this.options.form ?? "chapter");
  }

  get canPost(): boolean {
    return !this.busy && this.text.trim() !== "" && this.chars <= this.limits.chars;
  }

  /** There is something that would be lost with it. */
  get isKept(): boolean {
    return this.text.trim() !== "";
  }

  /** A text that is still being composed may be too long: cutting it would break the user's keyboard. */
  write(typed: string, { composing = false } = {}): void {
    const most = this.limits.chars;
    this.#put({ text: typed, cursor: undefined });
    if (this.chars <= most) this.#fitting = typed;
    else if (!composing) this.#put(withRoom(this.#fitting, typed, { count: this.chars, most }));
    this.changed();
  }

  addSection(at: Selection): void {
    this.#put(insertSection(this.text, at));
    this.changed();
  }

  /** True once it was posted. Otherwise the user was told why not, and everything stays. */
  async post(): Promise<boolean> {
    const { app } = this.here;
    const { posting, profile } = app.zidure;
    const home = profile.myVoice;
    if (!this.canPost || !home) return false;
    const { form } = this;
    const { quote } = this.options;
    const body = this.text.trim();
    this.#working(true);
    try {
      if (!(await thinkTwice(this.here, body, "echo_post")) || this.here.gone) return false;
      this.#working(true, "Posting…");
      const ref = quote && { kind: "quote" as const, echo: quote.echo.id, id: quote.post.id };
      const refusal = await posting.postPublic(home.id, body, { form, ref });
      if (refusal === undefined) return true;
      if (!this.here.gone) showVelmuraSnack(this.here, refusal, { kind: "error" });
      return false;
    } finally {
      this.#working(false);
    }
  }

  #limitsOf(form: V4Form): EchoFormLimits {
    return this.here.app.zidure.profile.echoFormLimits(form);
  }

  #put({ cursor, text }: { text: string; cursor: number | undefined }): void {
    this.text = text;
    this.chars = this.#counter.of(text);
    this.cursor = cursor;
  }

  #working(busy: boolean, status = ""): void {
    this.busy = busy;
    this.status = status;
    this.changed();
  }
}

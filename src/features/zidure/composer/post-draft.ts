import { ChangeNotifier } from "#core/change-notifier.ts";
import type { EchoFormLimits, V4Form } from "#records/zidure/form-limits.ts";
import { thinkTwice, thinkTwiceMedia } from "#ui/over/dialogs/think-twice.ts";
import type { Place } from "#ui/over/place.ts";
import { CharacterCount, withRoom } from "#ui/text/character-count.ts";
import { insertSection, type Selection } from "../chapters/sections.ts";
import { type Attached, Attachments, type MediaRules } from "./attachments.ts";
import { PostTries } from "./post-tries.ts";

/** A post that is being written, apart from how it is drawn and where it goes. */
export abstract class PostDraft extends ChangeNotifier {
  text = "";
  /** As people count characters. */
  chars = 0;
  /** Where the cursor is to be after a change that the user didn't type. */
  cursor: number | undefined;
  /** From the press on Post until it is over, and while something is being attached. */
  busy = false;
  status = "";
  readonly media: Attachments;
  readonly tries: PostTries;
  readonly #counter = new CharacterCount();
  /** The last text that had room. */
  #fitting = "";

  constructor(
    protected readonly here: Place,
    rules: MediaRules,
    /** What tells it from all others. */
    name?: string,
  ) {
    super();
    this.tries = new PostTries(name);
    this.media = new Attachments(here, this, rules);
  }

  /** The most that it may hold. */
  abstract get limits(): EchoFormLimits;

  /** Sections can be told apart in it. */
  abstract get hasSections(): boolean;

  /** Makes what is about to be attached outlive the composer, if the whole draft does. */
  abstract keep(one: Attached): Promise<void>;

  /** A text that is still being composed may be too long: cutting it would break the user's keyboard. */
  write(typed: string, { composing = false } = {}): void {
    this.put({ text: typed, cursor: undefined });
    const most = this.limits.chars;
    if (this.chars > most && !composing)
      this.put({ text: withRoom(this.#fitting, typed, most), cursor: undefined });
    this.changed();
  }

  addSection(at: Selection): void {
    this.put(insertSection(this.text, at));
    this.changed();
  }

  /** Does one thing at a time, holds everything else still meanwhile, and says what is being done. */
  async during<T>(status: string, work: () => Promise<T>): Promise<T> {
    while (this.busy) await this.until(() => !this.busy);
    this.busy = true;
    this.say(status);
    try {
      return await work();
    } finally {
      this.busy = false;
      this.say("");
    }
  }

  say(status: string): void {
    this.status = status;
    this.changed();
  }

  protected put({ cursor, text }: { text: string; cursor: number | undefined }): void {
    this.text = text;
    this.chars = this.#counter.of(text);
    this.cursor = cursor;
    if (this.chars <= this.limits.chars) this.#fitting = text;
  }

  protected limitsOf(form: V4Form): EchoFormLimits {
    return this.here.app.zidure.profile.echoFormLimits(form);
  }

  /** Asks before hurtful words or explicit pictures go out. False when they are to stay. */
  protected async mayGo(words: string): Promise<boolean> {
    return (!words || (await thinkTwice(this.here, words, "echo_post"))) && (await this.#mayShow());
  }

  /** Asks once, at the first picture that is judged explicit. */
  async #mayShow(): Promise<boolean> {
    const { uploads } = this.here.app.zidure;
    for (const { bytes } of this.media.pictures) {
      const isExplicit = await uploads.publicPhotoLooksExplicit(bytes);
      if (this.here.gone) return false;
      if (isExplicit) return thinkTwiceMedia(this.here);
    }
    return !this.here.gone;
  }
}

import { ChangeNotifier } from "#core/change-notifier.ts";
import type { EchoFormLimits, V4Form } from "#records/zidure/form-limits.ts";
import type { WaveCard } from "#records/zidure/public-post.ts";
import type { Place } from "#ui/over/place.ts";
import { showVelmuraSnack } from "#ui/over/snacks.ts";
import { thinkTwice, thinkTwiceMedia } from "#ui/over/think-twice.ts";
import { insertSection, type Selection } from "../chapters/sections.ts";
import { isGifBytes } from "../media/gifs.ts";
import type { Uploaded } from "../media/uploads.ts";
import { Attachments } from "./attachments.ts";
import { CharacterCount, withRoom } from "./character-count.ts";

export interface PublicDraftOptions {
  /** The one form that it may have. Otherwise it has the one that it fits. */
  readonly form?: V4Form | undefined;
  /** The post that it quotes. */
  readonly quote?: WaveCard | undefined;
}

/** A public post that is being written, apart from how it is drawn. */
export class PublicDraft extends ChangeNotifier {
  text: string;
  /** As people count characters. */
  chars = 0;
  /** Where the cursor is to be after a change that the user didn't type. */
  cursor: number | undefined;
  /** From the press on Post until it is over, and while something is being attached. */
  busy = false;
  status = "";
  readonly media: Attachments;
  readonly #counter = new CharacterCount();
  /** The last text that had room. */
  #fitting = "";
  /** By which its words wait for the user. */
  readonly #name: string;
  #isDone = false;

  constructor(
    private readonly here: Place,
    readonly options: PublicDraftOptions,
  ) {
    super();
    const { form = "", quote } = options;
    this.#name = quote ? `${quote.echo.id}/${quote.post.id}` : form;
    this.media = new Attachments(here, this);
    this.text = here.app.zidure.front.unposted.get(this.#name) ?? "";
    this.#put({ text: this.text, cursor: this.text.length });
  }

  /** The form that it will be posted in. */
  get form(): V4Form {
    if (this.options.form) return this.options.form;
    const { chars, videoSeconds, voiceSeconds } = this.#limitsOf("clip");
    const { clip, note } = this.media;
    const isLong =
      this.chars > chars || (note?.seconds ?? 0) > voiceSeconds || (clip?.seconds ?? 0) > videoSeconds;
    return isLong ? "chapter" : "clip";
  }

  get limits(): EchoFormLimits {
    return this.#limitsOf(this.options.form ?? "chapter");
  }

  get canPost(): boolean {
    const isWritten = this.text.trim() !== "" && this.chars <= this.limits.chars;
    return isWritten && !this.busy && !this.media.recording;
  }

  /** There is something that would be lost with it. */
  get isKept(): boolean {
    return this.busy || this.text.trim() !== "" || !this.media.isEmpty;
  }

  /** A text that is still being composed may be too long: cutting it would break the user's keyboard. */
  write(typed: string, { composing = false } = {}): void {
    const most = this.limits.chars;
    this.#put({ text: typed, cursor: undefined });
    if (this.chars > most && !composing)
      this.#put(withRoom(this.#fitting, typed, { count: this.chars, most }));
    this.changed();
  }

  addSection(at: Selection): void {
    this.#put(insertSection(this.text, at));
    this.changed();
  }

  /** Does one thing at a time, holds everything else still meanwhile, and says what is being done. */
  async during<T>(status: string, work: () => Promise<T>): Promise<T> {
    while (this.busy) await this.until(() => !this.busy);
    this.busy = true;
    this.#say(status);
    try {
      return await work();
    } finally {
      this.busy = false;
      this.#say("");
    }
  }

  /** True once it was posted. Otherwise the user was told why not, and everything stays. */
  async post(): Promise<boolean> {
    const home = this.here.app.zidure.profile.myVoice?.id;
    if (!this.canPost || !home) return false;
    // What is typed from now on belongs to no post.
    const [body, form] = [this.text.trim(), this.form];
    return this.during("", () => this.#send(home, body, form));
  }

  /** It is on the screen. No other draft begins with its words. */
  begin(): void {
    this.here.app.zidure.front.unposted.delete(this.#name);
  }

  /** The user has posted it, perhaps while the lock was closing it, or doesn't want it any more. */
  done(): void {
    this.#isDone = true;
    this.begin();
  }

  /** It leaves the screen. Words that the lock has taken away wait for the user. */
  end(): void {
    if (!this.#isDone && this.text.trim()) this.here.app.zidure.front.unposted.set(this.#name, this.text);
    this.media.end();
  }

  async #send(home: string, body: string, form: V4Form): Promise<boolean> {
    const { posting } = this.here.app.zidure;
    const { quote } = this.options;
    if (!(await thinkTwice(this.here, body, "echo_post")) || !(await this.#mayShow())) return false;
    this.#say("Posting…");
    const media: string[] = [];
    for (const upload of this.#uploadsTo(home)) {
      if (this.here.gone) return false;
      const uploaded = await upload();
      if (!("id" in uploaded)) return this.#refuse(uploaded.err || "Could not upload.");
      media.push(uploaded.id);
    }
    if (this.here.gone) return false;
    this.#say("Posting…");
    const ref = quote && { kind: "quote" as const, echo: quote.echo.id, id: quote.post.id };
    const refusal = await posting.postPublic(home, body, { form, media, ref });
    return refusal === undefined || this.#refuse(refusal);
  }

  /** Asks once, at the first picture that is judged explicit. */
  async #mayShow(): Promise<boolean> {
    const { uploads } = this.here.app.zidure;
    for (const { bytes } of this.media.pictures) {
      const frames = isGifBytes(bytes) ? await uploads.gifCheckFrames(bytes) : [bytes];
      for (const frame of frames) {
        const isExplicit = await uploads.publicPhotoLooksExplicit(frame);
        if (this.here.gone) return false;
        if (isExplicit) return thinkTwiceMedia(this.here);
      }
    }
    return !this.here.gone;
  }

  /** In the order in which the post names them. */
  #uploadsTo(home: string): (() => Promise<Uploaded>)[] {
    const { uploads } = this.here.app.zidure;
    const { clip, note, pictures } = this.media;
    return [
      ...(clip ? [() => uploads.uploadPublicVideo(home, clip.path, (status) => this.#say(status))] : []),
      ...(note
        ? [
            () => {
              this.#say("Uploading the voice note…");
              return uploads.uploadPublicAudio(home, note.bytes);
            },
          ]
        : []),
      ...pictures.map(({ bytes }, index) => () => {
        this.#say(`Uploading picture ${index + 1} of ${pictures.length}…`);
        return uploads.uploadPublicMedia(home, bytes);
      }),
    ];
  }

  #refuse(why: string): false {
    if (!this.here.gone) showVelmuraSnack(this.here, why, { kind: "error" });
    return false;
  }

  #limitsOf(form: V4Form): EchoFormLimits {
    return this.here.app.zidure.profile.echoFormLimits(form);
  }

  #put({ cursor, text }: { text: string; cursor: number | undefined }): void {
    this.text = text;
    this.chars = this.#counter.of(text);
    this.cursor = cursor;
    if (this.chars <= this.limits.chars) this.#fitting = text;
  }

  #say(status: string): void {
    this.status = status;
    this.changed();
  }
}

import { admitPicture } from "#records/media/picture.ts";
import type { V4Form } from "#records/zidure/form-limits.ts";
import { attempt } from "#ui/attempt.ts";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import type { DraftFile, EchoDraft } from "../state/v4-records.ts";
import type { Attached, MediaRules } from "./attachments.ts";
import { isBlank } from "./drafts.ts";
import { PostDraft } from "./post-draft.ts";

export interface KeptDraftOptions {
  /** The one form that it may have. Otherwise it has the one that it fits. */
  readonly form?: V4Form | undefined;
  /** The id of what the user has kept, and writes on at. */
  readonly draft?: string | undefined;
}

/** A post that is among the user's drafts until it is posted, with all that is attached. */
export abstract class KeptDraft extends PostDraft {
  /** The one form that it may have, if it was begun for one. */
  readonly only: V4Form | undefined;
  protected readonly id: string;
  /** What there was of it already. */
  protected readonly before: EchoDraft | undefined;
  /** The kept files by what is attached. */
  readonly #files = new Map<string, DraftFile>();
  /** What is still to be attached again, or couldn't be. */
  #unopened: readonly DraftFile[];
  #isPosted = false;
  #close = () => {};

  constructor(
    here: Place,
    rules: MediaRules,
    /** Where its composer is opened. The next one there goes on with what the lock or the end of the program has closed. */
    protected readonly place: string,
    { draft, form }: KeptDraftOptions,
  ) {
    const { drafts } = here.app.zidure;
    const before = draft === undefined ? drafts.begunAt(place) : drafts.get(draft);
    const id = before?.id ?? drafts.newId();
    super(here, rules, id);
    this.before = before;
    this.id = id;
    this.only = form ?? before?.form;
    this.#unopened = before?.media ?? [];
  }

  /** The end of the window would cut something off. */
  get isUnderWay(): boolean {
    return this.busy || this.media.recording;
  }

  toDraft(): EchoDraft {
    const attached = this.media.all.flatMap(({ id }) => this.#files.get(id) ?? []);
    return {
      id: this.id,
      title: "",
      text: this.text,
      target: "public",
      at: this.here.app.clock.now(),
      ...(this.only && { form: this.only }),
      media: [...attached, ...this.#unopened],
    };
  }

  async keep(one: Attached): Promise<void> {
    const { draftFiles } = this.here.app.zidure;
    const { id, kind } = one;
    const key = await (kind === "video" ? draftFiles.addCopyOf(one.path, id) : draftFiles.add(one.bytes, id));
    const ms = kind === "video" ? one.ms : kind === "voice" ? one.seconds * 1000 : 0;
    this.#files.set(id, { id, kind, key, ms });
    await attempt(this.here, () => draftFiles.saved());
  }

  /** The draft is on the screen, and keeps itself from now on. */
  begin(): void {
    const { app } = this.here;
    const { drafts } = app.zidure;
    const close = drafts.open(this.id);
    const unfollow = this.listen(() => {
      if (!this.#isPosted) drafts.putDraft({ place: this.place, ...this.toDraft() });
    });
    this.#close = () => {
      unfollow();
      close();
    };
    if (this.#unopened.length > 0)
      app.aside(
        "draft_open_fail",
        this.during("Preparing…", () => this.#open()),
      );
  }

  /** The draft leaves the screen: the user has left it, unless the lock or an update has taken it away. */
  end(): void {
    const { appLock, ended, program, storeBoot, zidure } = this.here.app;
    const isTakenAway =
      ended.aborted || appLock.locked || !storeBoot.isOpen || program.updates.attempt.isInstalling;
    const draft = this.toDraft();
    this.#close();
    if (!this.#isPosted && !isTakenAway) {
      zidure.drafts.putDraft(draft);
      if (!isBlank(draft)) void this.#tellKept();
    }
    this.media.end();
  }

  /** The draft was posted. Called also when the user, or the lock, has closed it meanwhile. */
  protected posted(): void {
    this.#isPosted = true;
    this.here.app.zidure.drafts.dropDraft(this.id);
  }

  #tellKept(): Promise<boolean> {
    return attempt(this.here, async () => {
      await this.here.app.zidure.drafts.saved();
      showVelmuraSnack(this.here, "Kept in Drafts");
    });
  }

  async #open(): Promise<void> {
    for (const file of this.#unopened) {
      if (this.here.gone) return;
      await attempt(this.here, async () => {
        const one = await this.#opened(file);
        if (this.here.gone)
          return this.here.app.storage.disposeTmp(one?.kind === "video" ? one.path : undefined);
        if (!one) return;
        this.#unopened = this.#unopened.filter((other) => other !== file);
        this.#files.set(file.id, file);
        this.media.put(one);
      });
    }
  }

  /** Nothing when it can't be had just now, or isn't there any more. */
  async #opened(file: DraftFile): Promise<Attached | undefined> {
    const { draftFiles } = this.here.app.zidure;
    const { id, kind, ms } = file;
    if (kind === "video") {
      const path = await draftFiles.copyOf(file);
      return path === undefined ? undefined : this.media.clipOf(path, ms, id);
    }
    const bytes = await draftFiles.read(file);
    if (kind === "voice") return bytes && { kind, id, bytes, seconds: Math.round(ms / 1000) };
    const picture = admitPicture(bytes, "chosen");
    return picture && { kind, id, bytes: picture };
  }
}

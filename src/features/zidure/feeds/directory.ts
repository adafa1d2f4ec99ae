/*
 * Keeps the public list of echoes in the stored document, with the time it was loaded. A refresh
 * replaces the whole list, while the other methods change single entries between two refreshes.
 */
import { asInteger } from "#core/json.ts";
import { errorText } from "#platform/log-text.ts";
import { PublicEcho } from "#records/zidure/public-echo.ts";
import { noAnswer } from "../service/refusal-texts.ts";
import { Keeper } from "../state/kept-document.ts";
import { listOf, optional } from "../state/kept-forms.ts";

/** The echoes that the service lists for everybody. */
export class EchoDirectory extends Keeper {
  readonly #echoes = this.document.keep("dir", listOf(PublicEcho.fromJson, PublicEcho.toJson));
  readonly #loadedAt = this.document.keep("dir_at", optional(asInteger));

  get echoDirectory(): readonly PublicEcho[] {
    return this.#echoes.value;
  }

  /** Gives what went wrong, if anything did. */
  async refreshEchoDirectory(): Promise<string | undefined> {
    const { access, follows } = this.app.zidure;
    if (access.publicGate) return access.publicGate;
    try {
      // Assigned only once the answer is there, so a failed call leaves the earlier list as it
      // was.
      this.#echoes.value = await access.echoApi.directory();
      this.#loadedAt.value = this.app.clock.now();
      // Followed echoes are kept by `follows` as well, so what is new about them is passed on.
      for (const echo of this.#echoes.value) if (follows.attuned.has(echo.id)) follows.recordChanged(echo);
      this.document.save();
      this.app.changed();
      return undefined;
    } catch (error) {
      // Once the app has ended, a failure isn't logged.
      if (!this.app.ended.aborted) this.app.log("echo", "directory_fail", { err: errorText(error) });
      return noAnswer;
    }
  }

  /** The user's own profile is shown there at once. */
  add(echo: PublicEcho): void {
    // An echo that is already listed moves to the front and isn't there twice.
    this.#echoes.value = [echo, ...this.#echoes.value.filter(({ id }) => id !== echo.id)];
    this.document.save();
  }

  recordChanged(echo: PublicEcho): void {
    // Keeps its place in the list; an echo that isn't listed is not added.
    const at = this.#echoes.value.findIndex(({ id }) => id === echo.id);
    if (at >= 0) this.#echoes.value[at] = echo;
  }

  forget(echo: string): void {
    this.#echoes.value = this.#echoes.value.filter(({ id }) => id !== echo);
    this.document.save();
  }
}

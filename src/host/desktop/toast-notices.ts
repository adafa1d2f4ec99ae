import { createHash } from "node:crypto";
import { minute } from "#core/durations.ts";
import { logError } from "#platform/log-error.ts";
import type { Desktop } from "#platform/node/desktop/desktop.ts";
import type { Notice, Platform } from "#platform/platform.ts";
import { newSecret } from "../door.ts";
import { HostNotices, type Ring } from "./host-notices.ts";
import { soundPath } from "./own-sounds.ts";

const link = "velmura://notice?";
/** Some programs add a slash to it on the way. */
const opened = /^velmura:\/\/notice\/?\?([^.]*)\.?(.*)/i;
/** For so long a notice counts as shown where the system doesn't tell. */
const seenAfter = minute;

/**
 * Notices by the system itself, as on macOS and Windows. A tap has it start Velmura, with a link where it can. Any web page can
 * open links, so those of a notice carry a secret.
 */
export class ToastNotices extends HostNotices {
  readonly #shown = new Map<string, { notice: Notice; secret: string; since: number }>();

  constructor(
    private readonly desktop: Desktop,
    private readonly log: Platform["log"],
    /** Whether the system starts this Velmura for a tap, and not another one of this user's. */
    private readonly isReachable: boolean,
    reveal: () => boolean,
    ring: Ring,
  ) {
    super(reveal, ring);
  }

  async isServed(): Promise<boolean> {
    return this.isReachable;
  }

  show(notice: Notice): Promise<void> {
    const { id, title, body, kind, sound, silent = false, stays = false, actions = [] } = notice;
    return this.turns.run(async () => {
      const secret = newSecret();
      await this.desktop.showToast({
        tag: tagOf(id),
        title,
        body,
        stays,
        silent: silent || sound !== undefined,
        link: link + secret,
        buttons: actions.map(({ id, title }) => ({ title, link: `${link}${secret}.${id}` })),
      });
      // A map keeps the place of an id that it has, and the newest notice has to stand last.
      this.#shown.delete(id);
      this.#shown.set(id, { notice, secret, since: Date.now() });
      this.startRinging(notice);
      if (kind !== "call" && !silent && sound && "asset" in sound) this.#playOnce(sound.asset);
    });
  }

  cancel(id: string): Promise<void> {
    return this.turns.run(() => this.desktop.withdrawToasts(this.#forget([id])));
  }

  cancelAll(): Promise<void> {
    return this.turns.run(() => this.desktop.withdrawToasts(this.#forget([...this.#shown.keys()])));
  }

  async isShown(id: string): Promise<boolean> {
    const shown = this.#shown.get(id);
    if (!shown) return false;
    const left = await this.desktop.toastsLeft();
    return left ? left.includes(tagOf(id)) : Date.now() - shown.since < seenAfter;
  }

  override takesLink(text: string): boolean {
    const [isOurs, secret, action] = opened.exec(text) ?? [];
    const chosen = [...this.#shown.values()].find((shown) => shown.secret === secret);
    if (chosen) this.#take(chosen.notice, action);
    return isOurs !== undefined;
  }

  /** Where a tap comes without a link, the newest notice is the one that the user has most likely tapped. */
  override noteStart(): void {
    const newest = [...this.#shown.values()].at(-1);
    if (newest && !this.desktop.toastsOpenLinks) this.#take(newest.notice);
  }

  #take(notice: Notice, action?: string): void {
    const tags = this.#forget([notice.id]);
    void this.turns.run(() => this.desktop.withdrawToasts(tags)).catch(() => {});
    this.choose(notice, action);
  }

  /** At once, so that a second tap finds nothing. Gives the tags of those that were there. */
  #forget(ids: readonly string[]): string[] {
    const shown = ids.filter((id) => this.#shown.delete(id));
    for (const id of shown) this.stopRinging(id);
    return shown.map(tagOf);
  }

  #playOnce(asset: string): void {
    this.desktop
      .play(soundPath(asset), new AbortController().signal)
      .catch((error) => logError(this.log, "sound", error));
  }
}

/** Windows takes short ones alone. */
function tagOf(id: string): string {
  return createHash("sha256").update(id).digest("hex").slice(0, 16);
}

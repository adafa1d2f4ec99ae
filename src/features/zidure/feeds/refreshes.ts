import { minute } from "#core/durations.ts";
import { Family } from "#core/family.ts";
import type { Timer } from "#platform/clock.ts";
import { noAnswer } from "../service/refusal-texts.ts";

const pause = minute;
/** For one pull at the home feed. */
const mostAtOnce = 12;
const firstAfter = 8000;
const every = 3 * minute;

/** Keeps what the user follows up to date, and so learns of replies and likes. */
export class Refreshes extends Family {
  #refreshedAt: number | undefined;
  #running = 0;

  override storeClosed(): void {
    this.#refreshedAt = undefined;
  }

  /** Refreshes for as long as the home is there. Returns a function that ends it. */
  follow(): () => void {
    const { clock, lifecycle } = this.app;
    const refresh = () => this.app.aside("zidure_refresh_fail", this.refreshAttunedPublic());
    const timers: Timer[] = [
      clock.after(firstAfter, refresh),
      clock.every(every, () => (lifecycle.inBackground ? undefined : refresh())),
    ];
    return () => {
      for (const timer of timers) timer.stop();
    };
  }

  /** One echo after the other, once a minute at most unless it is forced. */
  async refreshAttunedPublic({ force = false } = {}): Promise<void> {
    const { access, follows, inbox, posts } = this.app.zidure;
    const now = this.app.clock.now();
    const since = now - (this.#refreshedAt ?? Number.NEGATIVE_INFINITY);
    if (follows.attuned.size === 0 || !access.publicEchoesAvailable || !this.app.identity) return;
    // On a slow line, whoever follows many isn't done when the next one is due.
    if (!force && (this.#running > 0 || (since >= 0 && since < pause))) return;
    this.#refreshedAt = now;
    this.#running++;
    try {
      this.app.aside("zidure_inbox_fail", inbox.fetchVoiceRequests());
      for (const id of [...follows.attuned.keys()]) {
        if (!this.app.identity) return;
        if (follows.attuned.has(id)) await posts.refreshOnePublic(id);
      }
      this.app.changed();
    } finally {
      this.#running--;
    }
  }

  /** For the user who looks at the home feed. Gives what went wrong, if anything did. */
  async refreshHome(): Promise<string | undefined> {
    const { access, follows, inbox, posts, profile } = this.app.zidure;
    if (access.publicGate) return access.publicGate;
    // A profile may take days to arrive under new words, and the window may be open all the while.
    const force = profile.myVoice !== undefined || profile.voiceMove !== undefined;
    this.app.aside("zidure_profile_fail", profile.loadMyVoice({ force }));
    this.app.aside("zidure_inbox_fail", inbox.fetchVoiceRequests({ force: true }));
    this.app.aside("zidure_follows_fail", follows.syncFollows());
    // Answers to the user are in their own each time.
    const ageOf = (id: string) => (id === profile.myVoice?.id ? -1 : posts.fetchedAt(id));
    const oldest = [...follows.attuned.keys()]
      .sort((one, other) => ageOf(one) - ageOf(other))
      .slice(0, mostAtOnce);
    if (oldest.length === 0) return undefined;
    let refreshed = 0;
    for (const id of oldest) if (await posts.refreshOnePublic(id)) refreshed++;
    this.app.changed();
    return refreshed > 0 ? undefined : noAnswer;
  }
}

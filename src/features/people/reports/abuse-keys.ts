import { minute } from "#core/durations.ts";
import { Family } from "#core/family.ts";
import { OncePer } from "#core/once-per.ts";
import { readBase64, toBase64 } from "#crypto/primitives/encoding.ts";
import type { AbuseKey } from "#net/api/board-api.ts";
import { errorText } from "#platform/log-text.ts";

const retryPause = 10 * minute;

/**
 * Holds the support board's key, without which nothing that the user sends can be proved. The last one is stored, so that
 * what is written right after a start, or offline, has its proof too.
 */
export class AbuseKeys extends Family {
  #known: { readonly origin: string; readonly key: AbuseKey } | undefined;
  #fetching: Promise<void> | undefined;
  readonly #tries = new OncePer(this.app.clock, retryPause);

  override async load(): Promise<void> {
    const stored = await this.app.secureStore.abuseKey.read();
    const origin = stored.get("origin");
    const kid = stored.get("kid");
    const pub = readBase64(stored.get("pub"));
    if (origin && kid && pub) this.#known = { origin, key: { kid, pub } };
  }

  /** The network is there now, whatever became of earlier tries, and the board may have another key. */
  override joined(): void {
    this.#fetch();
  }

  /** The key with which reports are sealed. None before the board that serves this account has answered once. */
  get current(): AbuseKey | undefined {
    return this.#known?.origin === this.app.board.origin ? this.#known.key : undefined;
  }

  /** Ends when the key is known or the try is over. It never fails. With `again`, earlier tries don't count. */
  async ensureAbuseKey({ again = false } = {}): Promise<void> {
    if (this.current) return;
    if (again) this.#tries.forget(this.app.board.origin);
    if (!this.#fetching && this.#tries.isDue(this.app.board.origin)) this.#fetch();
    await this.#fetching;
  }

  #fetch(): void {
    const { board, ended, log } = this.app;
    this.#tries.note(board.origin);
    const fetching: Promise<void> = this.#askAndKeep(board.origin)
      .catch((error) => {
        if (!ended.aborted) log("trust", "abuse_key_fail", { err: errorText(error) });
      })
      .finally(() => {
        if (this.#fetching === fetching) this.#fetching = undefined;
      });
    this.#fetching = fetching;
  }

  async #askAndKeep(origin: string): Promise<void> {
    const key = await this.app.board.abuseKey();
    if (!key) return;
    this.#tries.forget(origin);
    const pub = toBase64(key.pub);
    const held = this.current;
    if (held?.kid === key.kid && toBase64(held.pub) === pub) return;
    this.#known = { origin, key };
    await this.app.secureStore.abuseKey.save(new Map(Object.entries({ origin, kid: key.kid, pub })));
  }
}

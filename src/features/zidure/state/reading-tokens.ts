import { asObject, asText } from "#core/json.ts";
import { EchoPublicCrypto } from "#crypto/zidure/public-statements.ts";
import { EchoApiError } from "../service/echo-api-error.ts";
import { mintAttune } from "../service/minting.ts";
import { Keeper } from "./kept-document.ts";
import { mapOf } from "./kept-forms.ts";

interface DayToken {
  readonly day: string;
  readonly token: string;
}

export interface TokenUse {
  /** For acting as the @handle. One token for both would tell that the user's mark there is theirs. */
  readonly voice?: boolean;
}

const dayTokens = mapOf<DayToken>(
  (stored) => {
    const { d, t } = asObject(stored) ?? {};
    return asText(d) && asText(t) ? { day: d as string, token: t as string } : undefined;
  },
  ({ day, token }) => ({ d: day, t: token }),
);

/** The anonymous tokens without which nobody reads or acts in an echo. Each is for one echo and one day. */
export class ReadingTokens extends Keeper {
  readonly #followed = this.document.keep("tokens", dayTokens);
  readonly #asVoice = this.document.keep("voice_tokens", dayTokens);
  /** The tokens of echoes that the user only looks at. They aren't kept. */
  #looked = new Map<string, DayToken>();
  readonly #minting = new Map<string, Promise<string>>();

  override storeClosed(): void {
    this.#looked = new Map();
  }

  override accountForgotten(): void {
    this.#looked = new Map();
  }

  /**
   * Makes a request with the day's token of the echo. When the service refuses that token, it is made once more with a
   * fresh one.
   */
  async withAttune<Result>(
    echo: string,
    request: (token: string) => Promise<Result>,
    use: TokenUse = {},
  ): Promise<Result> {
    const token = await this.attuneToken(echo, use);
    try {
      return await request(token);
    } catch (error) {
      if (!(error instanceof EchoApiError && error.status === 401)) throw error;
      return request(await this.attuneToken(echo, { ...use, refused: token }));
    }
  }

  /** The token of today. `refused` is one that no longer holds. */
  attuneToken(
    echo: string,
    { refused, voice = false }: TokenUse & { readonly refused?: string } = {},
  ): Promise<string> {
    const known = this.#known(echo, voice);
    if (known && known !== refused) return Promise.resolve(known);
    const name = `${voice} ${echo}`;
    const minting =
      this.#minting.get(name) ?? this.#mint(echo, voice).finally(() => this.#minting.delete(name));
    this.#minting.set(name, minting);
    return minting;
  }

  /** Whether there is a token of today for reading this echo. */
  holds(echo: string): boolean {
    return this.#known(echo, false) !== undefined;
  }

  /** The user has begun to follow the echo: its token is kept from now on. */
  followed(echo: string): void {
    const looked = this.#looked.get(echo);
    if (looked) this.#followed.value.set(echo, looked);
    this.#looked.delete(echo);
  }

  forget(echo: string): void {
    this.#followed.value.delete(echo);
    this.#asVoice.value.delete(echo);
  }

  #known(echo: string, asVoice: boolean): string | undefined {
    const found = asVoice
      ? this.#asVoice.value.get(echo)
      : (this.#followed.value.get(echo) ?? this.#looked.get(echo));
    return found?.day === this.#today ? found.token : undefined;
  }

  async #mint(echo: string, asVoice: boolean): Promise<string> {
    const { log, zidure } = this.app;
    const day = this.#today;
    const token = await mintAttune(zidure.access.echoSignApi, echo, day);
    if (asVoice) this.#asVoice.value.set(echo, { day, token });
    else if (zidure.follows.attuned.has(echo) || zidure.communities.memberships.mine.has(echo))
      this.#followed.value.set(echo, { day, token });
    else this.#looked.set(echo, { day, token });
    this.#dropOld(day);
    this.document.save();
    log("echo", "attune_token", asVoice ? { voice: true } : {});
    return token;
  }

  #dropOld(today: string): void {
    for (const tokens of [this.#followed.value, this.#asVoice.value, this.#looked])
      for (const [echo, { day }] of tokens) if (day !== today) tokens.delete(echo);
  }

  get #today(): string {
    return EchoPublicCrypto.utcDay(this.app.connection.toldByRelay);
  }
}

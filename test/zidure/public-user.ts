/*
 * Speaks to a relay as one public person, who signs with a single pair and whose requests leave
 * out the account of the device that carries them. Only `mint` uses that account: it has blinded
 * texts signed and turns the results into tokens, so the signer can't link a token to the account
 * that asked. `in` shows such a token with each call about a scope, from its cache or through
 * `attune`. The other calls go straight through `call`.
 */
import { RsaBssaBlinding } from "#crypto/discovery/blind-rsa.ts";
import { voiceId } from "#crypto/identity/identity-codes.ts";
import { ed25519Pair } from "#crypto/primitives/ed25519.ts";
import { b64u, unb64u, utf8 } from "#crypto/primitives/encoding.ts";
import { type KeyPair, x25519Pair } from "#crypto/primitives/primitives.ts";
import { EchoPublicCrypto as echo } from "#crypto/zidure/public-statements.ts";
import type { Fields } from "#relay/server/requests/calls.ts";
import type { PlainDevice, Reply } from "../plain/plain-device.ts";

type Draft = { body?: string; id?: string; title?: string; media?: string[]; parent?: string } & Fields;

/** Somebody on the public side who does nothing but speak to a relay. One key serves for the profile and all else. */
export class PublicUser {
  readonly pub: string;
  readonly id: string;
  /**
   * By scope and day, so the first call of a new day fetches a new token.
   */
  #tokens = new Map<string, string>();

  constructor(
    /** Signed in, for the tokens. Nothing else is asked with its account. */
    private readonly device: PlainDevice,
    private readonly now: () => number,
    readonly pair: KeyPair = ed25519Pair(),
  ) {
    this.pub = echo.pubB64(pair);
    // Follows from the public key, so another pair means another profile.
    this.id = voiceId(pair.pub);
  }

  /** This person after a change of keys. */
  withNewWords(): PublicUser {
    // A fresh pair gives a new id and an empty token cache, with the same device and clock.
    return new PublicUser(this.device, this.now);
  }

  get day(): string {
    return echo.utcDay(this.now());
  }

  sign(text: string): string {
    return echo.sign(this.pair, text);
  }

  /** Asks without the account. */
  async call(
    route: string,
    body?: Fields | Uint8Array,
    headers: Record<string, string> = {},
  ): Promise<Reply> {
    // `headers` come last, so a caller can replace even the two blank ones.
    return await this.device.call(route, body, { authorization: "", "x-velmura-device": "", ...headers });
  }

  /** Asks without the account, with a token for that echo. */
  async in(scope: string, route: string, body?: Fields | Uint8Array, headers = {}): Promise<Reply> {
    // Expects one space: "GET /posts?since=0" gives the path "/posts?since=0", which is put behind
    // the scope.
    const [method, path] = route.split(" ");
    // A token is fetched even if `headers` bring another, which then wins.
    const token = this.#tokens.get(scope + this.day) ?? (await this.attune(scope));
    this.#tokens.set(scope + this.day, token);
    return await this.call(`${method} /api/echo/${scope}${path}`, body, {
      "x-velmura-attune": token,
      ...headers,
    });
  }

  async attune(scope: string, day = this.day): Promise<string> {
    const [token = ""] = await this.mint("attune", [`velmura-echo-attune-v1:${scope}:${day}`]);
    return token;
  }

  async mint(kind: "attune" | "hype", texts: string[]): Promise<string[]> {
    const { body: key } = await this.device.call(`GET /api/echo_${kind}/key`);
    // The modulus comes as base64url and goes through hex into a number: "AQAB" would be 0x010001,
    // or 65537.
    const n = BigInt(`0x${Buffer.from(key.n, "base64url").toString("hex")}`);
    const blinded = texts.map((text) => RsaBssaBlinding.blind({ n, e: BigInt(key.e) }, utf8(text)));
    const asked = { blinded: blinded.map(({ blindedB64 }) => blindedB64) };
    const { body, status } = await this.device.call(`POST /api/echo_${kind}/sign`, asked);
    if (status !== 200) throw new Error(`${status} ${body.error}`);
    // Each signature is unblinded with the context of the text at the same index, so the relay has
    // to answer in the order asked. One that doesn't finalize leaves the token's second half empty
    // instead of throwing.
    return blinded.map(({ ctx }, index) => {
      const signature = ctx.finalize(body.sigs[index]) ?? new Uint8Array();
      return `${b64u(utf8(texts[index] ?? ""))}.${b64u(signature)}`;
    });
  }

  async create(
    handle: string,
    { title = handle, ...more }: { title?: string } & Fields = {},
  ): Promise<Reply> {
    // The private half of this box is dropped at once, so this user can't open what is sealed to
    // it.
    const look = { title, blurb: "", box: echo.pubB64(x25519Pair()), pav: "paw:0" };
    return await this.call("POST /api/echo", {
      kind: "voice",
      id: this.id,
      handle,
      conductor_pub: this.pub,
      ...look,
      sig: this.sign(echo.voiceCreateMessage(this.id, handle, look)),
      box_sig: this.sign(echo.voiceBoxMessage(this.id, look.box)),
      ...more,
    });
  }

  async post(
    scope: string,
    { body = "", id = echo.newId(), tags, at, ...draft }: Draft,
    token?: string,
  ): Promise<Reply> {
    // Tags and `at` are left out of both the statement and the request when they aren't given, so
    // that the two agree.
    const listed = { ...(tags && { tags }), ...(at && { at }) };
    const statement = { ...draft, ...listed, echo: scope, id, body } as Parameters<
      typeof echo.postStatement
    >[0];
    const sig = this.sign(echo.postStatement(statement));
    const post = { id, pn: this.pub, sig, body, og: "tag", ...listed, ...draft };
    // A token given here takes the place of the cached one, which lets a test show one of another
    // day or scope.
    return await this.in(scope, "POST /posts", post, token ? { "x-velmura-attune": token } : {});
  }

  async moderate(scope: string, op: string, target?: string): Promise<Reply> {
    const sig = this.sign(echo.modMessage(scope, op, target));
    return await this.call(`POST /api/echo/${scope}/mod`, {
      op,
      by: this.pub,
      sig,
      ...(target && { target }),
    });
  }

  async upload(scope: string, picture: Uint8Array): Promise<Reply> {
    const sig = this.sign(echo.mediaMessage(scope, picture));
    return await this.in(scope, "POST /media", { b64: b64u(picture), pn: this.pub, sig });
  }

  async thread(scope: string): Promise<Fields[]> {
    return (await this.in(scope, "GET /posts?since=0")).body.posts;
  }

  async notices(): Promise<Fields[]> {
    const sig = this.sign(echo.inboxMessage(this.id, this.day));
    return (await this.call(`GET /api/echo/${this.id}/inbox?day=${this.day}&sig=${sig}`)).body.notices;
  }
}

/** The two halves of a weekly ticket. */
export function ticketOf(token: string): { msg: string; sig: string } {
  // A missing half becomes an empty string.
  const [msg = "", sig = ""] = token.split(".");
  return { msg, sig };
}

/** The token, written in another way. */
export function rewritten(token: string): string {
  // Decodes to the same bytes as before, but differs as text through the "=" after each half.
  return token
    .split(".")
    .map((part) => `${b64u(unb64u(part))}=`)
    .join(".");
}

/*
 * Lets a key set its photo and avatar code within one echo, and gives back that photo and a
 * summary of what the key has done there. Both writes first build the statement that has to be
 * signed, then hand it to one shared check, which yields the echo's id and the key once everything
 * has passed. Only then is the row in members written, so a refused request leaves it as it was.
 * The summary asks for a token of the echo, as the writes do.
 */
import { day } from "#core/durations.ts";
import { toHex } from "#crypto/primitives/encoding.ts";
import { sha256 } from "#crypto/primitives/primitives.ts";
import { EchoPublicCrypto } from "#crypto/zidure/public-statements.ts";
import { AvatarPack } from "#records/zidure/avatar-pack.ts";
import type { Call, Calls } from "../../server/requests/calls.ts";
import { Refusal } from "../../server/requests/refusal.ts";
import { pictureAnswer } from "../answers.ts";
import { pictureIn } from "../media-types.ts";
import { badgeOf } from "../shown.ts";
import type { Zidure } from "../zidure.ts";

/** How somebody looks in one echo, and what they have done there. */
export class Members {
  constructor(private readonly zidure: Zidure) {}

  readonly calls: Calls = {
    "POST /api/echo/{echo}/me/photo": (call) => {
      const given = call.body.textOrEmpty("b64");
      // An empty b64 takes the photo away: the statement then covers zero bytes, and both columns
      // become null.
      const bytes = given ? pictureIn(given).bytes : new Uint8Array();
      const [echo, pn] = this.#member(call, EchoPublicCrypto.pnPhotoMessage(call.part(0), bytes));
      // The hash is stored beside the bytes and later serves as the etag, so the two have to
      // change together.
      const photo = given ? toHex(sha256(bytes)) : null;
      this.zidure.shelf.setMember(echo, pn, "pph = ?, photo = ?", photo, given ? bytes : null);
      return { photo };
    },

    "POST /api/echo/{echo}/me/avatar": (call) => {
      const code = call.body.textOrEmpty("code");
      if (code && !AvatarPack.parse(code)) throw new Refusal(400, "bad_code");
      const [echo, pn] = this.#member(call, EchoPublicCrypto.pnAvatarMessage(call.part(0), code));
      this.zidure.shelf.setMember(echo, pn, "pav = ?", code || null);
      return { avatar: code || null };
    },

    "GET /api/echo/{echo}/pn/{pn}/photo": ({ parts: [echo = "", pn = ""] }) => {
      const member = this.zidure.store.get<{ photo: Uint8Array; pph: string }>(
        "SELECT photo, pph FROM members WHERE echo = ? AND pn = ? AND photo IS NOT NULL",
        echo,
        pn,
      );
      if (!member) throw new Refusal(404, "not_found");
      return pictureAnswer(member.photo, { etag: `"${member.pph}"` });
    },

    "GET /api/echo/{echo}/standing/{pn}": (call) => {
      const { now, shelf, store } = this.zidure;
      const { id } = this.zidure.echo(call.part(0));
      this.zidure.tokens.expectAttune(call.headers, id);
      const pn = call.part(1);
      // A key without a row here gets zeros and a null avatar, not a 404.
      const { amps = 0, pav = null, posts = 0, reverbs = 0 } = shelf.member(id, pn) ?? {};
      const lately = `SELECT count(*) AS n FROM posts WHERE pn = ? AND created > ? AND echo = ? AND status = 'live'`;
      // Counts live posts of the last seven days in this echo, replies included.
      const velocity = store.get<{ n: number }>(lately, pn, now - 7 * day, id)?.n ?? 0;
      return { badge: badgeOf(posts) ?? null, posts, amps, reverbs, velocity, avatar: pav };
    },
  };

  /** Whoever signed this, if they may still act here. */
  #member(call: Call, statement: string): [echo: string, pn: string] {
    const { marks, relay, shelf, store, tokens } = this.zidure;
    const { id } = this.zidure.echo(call.part(0));
    const token = tokens.expectAttune(call.headers, id);
    this.zidure.limitWrites(token);
    const pn = call.body.textOrEmpty("pn");
    // The signature comes before the mark further down, so a request with a bad one doesn't use up
    // the token's single face.
    this.zidure.expectSigned(pn, call.body.textOrEmpty("sig"), statement);
    if (store.get("SELECT 1 FROM retired_keys WHERE old = ?", pn)) throw new Refusal(403, "retired");
    if (shelf.member(id, pn)?.muted) throw new Refusal(403, "muted");
    // Keys cost nothing and photos stay, so a token gives a face to one key. With new words, people get another token.
    if (!marks.once(token, "face", pn)) throw new Refusal(401, "bad_token");
    relay.disk.takeBody(call);
    return [id, pn];
  }
}

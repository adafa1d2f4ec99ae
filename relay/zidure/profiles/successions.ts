import { hour } from "#core/durations.ts";
import { EchoPublicCrypto } from "#crypto/zidure/public-statements.ts";
import { Answer, type Calls } from "../../server/requests/calls.ts";
import { Refusal } from "../../server/requests/refusal.ts";
import { isKey } from "../ids.ts";
import type { EchoRow } from "../shelf.ts";
import type { Zidure } from "../zidure.ts";

/** Time in which somebody notices that another person has their words. */
const beforeMove = 72 * hour;
const longestLine = 32;

/** Whoever has new words has new keys. This passes on what the old ones had, good and bad. */
export class Successions {
  constructor(private readonly zidure: Zidure) {}

  readonly calls: Calls = {
    "POST /api/echo/{echo}/succession": (call) => {
      const { body } = call;
      const { shelf, store, tokens } = this.zidure;
      const echo = this.zidure.echo(call.part(0));
      tokens.expectAttune(call.headers, echo.id);
      const link = {
        old: body.textOrEmpty("old"),
        new: body.textOrEmpty("new"),
        sig_old: body.textOrEmpty("sig_old"),
        sig_new: body.textOrEmpty("sig_new"),
      };
      if (!isKey(link.old) || !isKey(link.new) || link.old === link.new)
        throw new Refusal(400, "bad_request");
      const statement = EchoPublicCrypto.successionMessage(echo.id, link.old, link.new);
      this.zidure.expectSigned(link.old, link.sig_old, statement);
      this.zidure.expectSigned(link.new, link.sig_new, statement);
      // Nobody comes back to a key: whoever had seen the first change could repeat it.
      if (store.get("SELECT 1 FROM retired_keys WHERE old IN (?, ?)", link.old, link.new))
        throw new Refusal(409, "moved");
      if (echo.kind === "voice" && link.old === echo.conductor) {
        const box = body.textOrEmpty("box");
        const boxSig = body.textOrEmpty("box_sig");
        return this.#announce(echo, link, box, boxSig);
      }
      // A profile's key moves with the profile, and not at once.
      if (shelf.voiceOf(link.old)) throw new Refusal(403, "forbidden");
      // Somebody has new words again before their profile has come to the last ones. They ask until it has.
      if (store.get("SELECT 1 FROM moves WHERE echo = ? AND new = ?", echo.id, link.old))
        throw new Refusal(425, "moving");
      if (!shelf.member(echo.id, link.old)) throw new Refusal(404, "no_key");
      if (link.old === echo.conductor)
        store.run("UPDATE echoes SET conductor = ? WHERE id = ?", link.new, echo.id);
      this.#pass(link.old, link.new);
      return {};
    },
  };

  /** Hands over the profiles whose time has come. */
  settle(): void {
    const { now, shelf, store } = this.zidure;
    const due = store.all<{ echo: string; link: string; new: string; box: string; box_sig: string }>(
      "SELECT echo, link, new, box, box_sig FROM moves WHERE due <= ?",
      now,
    );
    for (const move of due) {
      store.run("DELETE FROM moves WHERE echo = ?", move.echo);
      const echo = shelf.echo(move.echo);
      if (!echo || shelf.voiceOf(move.new)) continue;
      const line = JSON.stringify([...JSON.parse(echo.line), JSON.parse(move.link)]);
      store.run(
        "UPDATE echoes SET conductor = ?, box = ?, box_sig = ?, line = ? WHERE id = ?",
        move.new,
        move.box,
        move.box_sig,
        line,
        echo.id,
      );
      this.#pass(echo.conductor, move.new);
    }
  }

  #announce(echo: EchoRow, link: { new: string }, box: string, boxSig: string): Answer {
    const { now, shelf, store } = this.zidure;
    if (!isKey(box)) throw new Refusal(400, "bad_box");
    this.zidure.expectSigned(link.new, boxSig, EchoPublicCrypto.voiceBoxMessage(echo.id, box));
    if (shelf.voiceOf(link.new)) throw new Refusal(409, "taken");
    if (JSON.parse(echo.line).length >= longestLine) throw new Refusal(409, "too_many");
    const known = store.get<{ new: string }>("SELECT new FROM moves WHERE echo = ?", echo.id);
    // The first one counts: with stolen words, nobody can push out whoever was quicker.
    if (known && known.new !== link.new) throw new Refusal(409, "moving");
    if (!known)
      store.run(
        "INSERT INTO moves (echo, link, new, box, box_sig, due) VALUES (?, ?, ?, ?, ?, ?)",
        echo.id,
        JSON.stringify(link),
        link.new,
        box,
        boxSig,
        now + beforeMove,
      );
    return new Answer(202);
  }

  /** Posts, roles and mutes go to the new key. It may have some of its own already. */
  #pass(old: string, next: string): void {
    const { store } = this.zidure;
    store.run(
      `INSERT INTO members (echo, pn, mod, muted, posts, amps, reverbs, pav, pph, photo)
        SELECT echo, ?, mod, muted, posts, amps, reverbs, pav, pph, photo FROM members WHERE pn = ?
        ON CONFLICT (echo, pn) DO UPDATE SET mod = max(mod, excluded.mod), muted = max(muted, excluded.muted),
          posts = posts + excluded.posts, amps = amps + excluded.amps, reverbs = reverbs + excluded.reverbs,
          pav = coalesce(pav, excluded.pav), photo = iif(pph IS NULL, excluded.photo, photo),
          pph = coalesce(pph, excluded.pph)`,
      next,
      old,
    );
    store.run("DELETE FROM members WHERE pn = ?", old);
    // In communities, people change their marks in another way.
    store.run("UPDATE posts SET pn = ? WHERE pn = ? AND kind <> 'sealed'", next, old);
    store.run("UPDATE media SET pn = ? WHERE pn = ?", next, old);
    store.run("INSERT INTO retired_keys (old, new) VALUES (?, ?)", old, next);
  }
}

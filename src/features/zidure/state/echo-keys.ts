import { Family } from "#core/family.ts";
import { RecentMap } from "#core/recent-map.ts";
import type { VelmuraIdentity } from "#crypto/identity/identity.ts";
import { echoTagFromPub, voiceId } from "#crypto/identity/identity-codes.ts";
import { b64u, fromBase64 } from "#crypto/primitives/encoding.ts";
import type { KeyPair } from "#crypto/primitives/primitives.ts";
import { echoPseudonymPair, voiceBoxKeyPair, voiceKeyPair } from "#crypto/zidure/zidure-keys.ts";

/** A key pair with its public key as it travels. */
export interface PublicKey {
  readonly pair: KeyPair;
  readonly pub: string;
}

interface Ring {
  readonly secret: Uint8Array;
  readonly voice: PublicKey & { readonly id: string };
  /** The public half of the key to which requests to the @handle are sealed. */
  readonly box: string;
  readonly marks: RecentMap<PublicKey>;
}

/** How many marks are remembered. Others decide which echoes there are, and there may be any number. */
const mostMarks = 2000;

/**
 * The keys under which the user acts in public: those of their @handle, and in each echo a mark of their own, so that nobody can
 * tell that two of them belong together. The identity goes with the lock, and takes them along.
 */
export class EchoKeys extends Family {
  readonly #rings = new WeakMap<VelmuraIdentity, Ring>();

  /** The keys of the user's @handle, whether or not they have taken one. Nothing without an identity. */
  get voice(): Ring["voice"] | undefined {
    return this.#ring?.voice;
  }

  get voiceBox(): string | undefined {
    return this.#ring?.box;
  }

  /** The secret from which all keys of the public side are derived. */
  get echoSecret(): Uint8Array | undefined {
    return this.#ring?.secret;
  }

  /** The user's mark in an echo. In the profile of their own @handle, that is the @handle itself. */
  in(echo: string): PublicKey | undefined {
    const ring = this.#ring;
    if (!ring || echo === this.app.zidure.profile.myVoiceId) return ring?.voice;
    const known = ring.marks.get(echo);
    if (known) return known;
    const mark = publicKey(echoPseudonymPair(ring.secret, echo));
    ring.marks.set(echo, mark);
    return mark;
  }

  /** The user's marks in an echo from before their moves to new words. */
  formerIn(echo: string): KeyPair[] {
    return this.app.formerKeys.all.map((former) => echoPseudonymPair(fromBase64(former.echo), echo));
  }

  /** The user's short tag in an echo: four letters and a digit. */
  myTagIn(echo: string): string | undefined {
    const mark = this.in(echo);
    return mark && echoTagFromPub(mark.pair.pub);
  }

  /** Whether a post in this echo is the user's, by the key that has posted it. */
  isMine(echo: string, pn: string): boolean {
    return pn !== "" && (pn === this.in(echo)?.pub || this.isVoices(pn));
  }

  /** Whether the user has posted it as their @handle, which may be on its way to new words now. */
  isVoices(pn: string): boolean {
    return this.isMyVoiceKey(pn) || this.app.zidure.profile.isMovingKey(pn);
  }

  isMyVoiceKey(key: string): boolean {
    return key === this.voice?.pub;
  }

  get #ring(): Ring | undefined {
    const { identity } = this.app;
    if (!identity) return undefined;
    const known = this.#rings.get(identity);
    if (known) return known;
    const secret = identity.echoKey();
    const pair = voiceKeyPair(secret);
    const ring = {
      secret,
      voice: { ...publicKey(pair), id: voiceId(pair.pub) },
      box: b64u(voiceBoxKeyPair(secret).pub),
      marks: new RecentMap<PublicKey>(mostMarks),
    };
    this.#rings.set(identity, ring);
    return ring;
  }
}

function publicKey(pair: KeyPair): PublicKey {
  return { pair, pub: b64u(pair.pub) };
}

import type { AppState } from "#core/hall.ts";
import { asObject, asText, readJsonObject } from "#core/json.ts";
import type { VelmuraIdentity } from "#crypto/identity/identity.ts";
import { fromUtf8, toBase64 } from "#crypto/primitives/encoding.ts";
import { hmacSha256, randomBytes } from "#crypto/primitives/primitives.ts";
import { frank } from "#crypto/sessions/frank.ts";
import { originTag } from "#crypto/sessions/origin-tag.ts";
import type { AbuseKey } from "#net/api/board-api.ts";
import { logError } from "#platform/log-error.ts";
import { forwardHopsOfWire } from "#records/forward-hops.ts";
import { groupConversationId } from "#records/group.ts";
import { byUser, type Json } from "#records/message.ts";
import { bodyBytes } from "./wire-body.ts";

const mostOrigins = 2000;

/** What binds a body to both sides, so that its reader can report it. */
interface Binding {
  readonly key: Uint8Array;
  readonly abuseKeyId: string;
  readonly from: string;
  readonly to: string;
}

/**
 * Stamps a body each time it is encrypted: with a sealed note of who first sent its content, and with a tag by which
 * its reader, and nobody else, can prove what was sent.
 */
export class EnvelopeStamps {
  /** For notes of origin, which are made when the relay asks for them. */
  escrowPub: Uint8Array | undefined;
  originTagsOn = false;
  /** These keys go with the identity, which the lock takes out of memory. */
  readonly #bindKeys = new WeakMap<VelmuraIdentity, { desk: AbuseKey; key: Uint8Array }>();
  /** By wire id, since all copies of a message carry the same note. */
  #origins = new Map<string, string>();

  constructor(private readonly app: AppState) {}

  /** Where a relay demands verified numbers, what the user writes carries its origin, sealed to this key. */
  tagOrigins(on: boolean, escrowPub: Uint8Array | undefined): void {
    this.originTagsOn = on;
    this.escrowPub = escrowPub;
  }

  /** What can't be stamped goes as it is. */
  async stamp(body: Uint8Array, peer: string): Promise<Uint8Array> {
    try {
      const fields = readJsonObject(fromUtf8(body));
      if (!fields || "v" in fields) return body;
      const binding = this.#bindingTo(peer);
      const og = await this.#originFor(fields, peer, binding);
      const isNew = og !== undefined && og !== fields.og;
      return isNew ? franked({ ...fields, og }, binding) : franked(fields, binding, body);
    } catch (error) {
      logError(this.app.log, "stamp_fail", error);
      return body;
    }
  }

  /** Binds what this account writes to the support board's key. Nothing while there is no board to report to. */
  frankBindKey(): Pick<Binding, "abuseKeyId" | "key"> | undefined {
    const { abuseKeys, identity } = this.app;
    const desk = abuseKeys.current;
    if (!identity || !desk) return undefined;
    const { kid, pub } = desk;
    const known = this.#bindKeys.get(identity);
    const bind =
      known?.desk === desk ? known : { desk, key: frank.bindKey(identity.identityKeyPair(), pub, kid) };
    this.#bindKeys.set(identity, bind);
    return { key: bind.key, abuseKeyId: kid };
  }

  /** Nothing while there is no desk to report to, or nobody to report. */
  #bindingTo(to: string): Binding | undefined {
    const { abuseKeys, identity, relayAccountId: from } = this.app;
    if (!identity || !from || !this.#isSomebodyElse(to)) return undefined;
    if (!abuseKeys.current) return void abuseKeys.ensureAbuseKey();
    const bind = this.frankBindKey();
    return bind && { ...bind, from, to };
  }

  async #originFor(body: Json, peer: string, binding: Binding | undefined): Promise<string | undefined> {
    const wire = asText(body.mid);
    if (wire === undefined || !originTag.carries(body) || !this.#isSomebodyElse(peer)) return undefined;
    const og =
      originTag.of(body) ?? this.#origins.get(wire) ?? (await this.#newOrigin(wire, body, peer, binding));
    if (og === undefined) return undefined;
    if (this.#origins.size > mostOrigins) this.#origins.clear();
    this.#origins.set(wire, og);
    return og;
  }

  /** What was forwarded keeps the note that it came with. If it has none, a new one would name the user for somebody else's words. */
  async #newOrigin(
    wire: string,
    body: Json,
    peer: string,
    binding: Binding | undefined,
  ): Promise<string | undefined> {
    const { clock, conversations, messageStore } = this.app;
    const group = asText(asObject(body.grp)?.id);
    const chat = group ? conversations.byId(groupConversationId(group)) : conversations.byAccount(peer);
    if (forwardHopsOfWire(asObject(body.media) ?? body) > 0) {
      const stored = chat && (await messageStore.originOf(chat.contact.id, wire, byUser));
      return stored?.h === originTag.contentHash(body) ? stored.og : undefined;
    }
    if (!this.originTagsOn || !binding) return undefined;
    // The relay may not have answered before.
    this.escrowPub ??= await this.app.discovery.verify.ensureEscrowPub();
    if (!this.escrowPub) return undefined;
    const { abuseKeyId, from: account, key: bindKey } = binding;
    return originTag.make(body, { account, bindKey, abuseKeyId, escrowPub: this.escrowPub }, clock.now());
  }

  #isSomebodyElse(peer: string): boolean {
    const { contacts, relayAccountId } = this.app;
    return relayAccountId !== undefined && peer !== relayAccountId && !contacts.isOfficial(peer);
  }
}

/** Each copy has a key of its own. `bytes` are the body as it was written. */
function franked(body: Json, binding: Binding | undefined, bytes = bodyBytes(body)): Uint8Array {
  const key = randomBytes(32);
  const commitment = hmacSha256(key, bytes);
  const fr = {
    k: toBase64(key),
    t: toBase64(commitment),
    ...(binding && {
      b: binding.abuseKeyId,
      s: toBase64(frank.bindTag(binding.key, binding, commitment)),
    }),
  };
  return bodyBytes({ ...body, v: 1, fr });
}

/*
 * Stores the public keys of each account and hands them to whoever wants to write to it. What
 * comes in passes through the read functions, which check lengths and signatures before anything
 * reaches the `keys` table. Later changes of a single column go through `#set`, which raises the
 * account's version when the stored value really differs, and `replace` raises it by itself.
 * `#bundle` puts the row, a one-time prekey and the devices together for others, along with that
 * version as `keymap_v`.
 */
import { pqAuth } from "#crypto/identity/pq-auth.ts";
import { pqPrekey } from "#crypto/identity/pq-prekeys.ts";
import { readBase64 } from "#crypto/primitives/encoding.ts";
import { mlKem768, mlKem1024, pqSignatureBytes, pqSigningKeyBytes } from "#crypto/primitives/post-quantum.ts";
import { pqSignedBy, signedBy } from "#crypto/primitives/signed-by.ts";
import type { Relay } from "../relay.ts";
import type { Calls, Fields } from "../server/requests/calls.ts";
import type { Given } from "../server/requests/given.ts";
import { Refusal } from "../server/requests/refusal.ts";

/**
 * Base64 text, compared and stored as it stands. An account without a post-quantum key has
 * `pqSigningKey` undefined here and NULL in its row.
 */
export interface AccountKeys {
  identityKey: string;
  signingKey: string;
  pqSigningKey: string | undefined;
}

export interface Prekeys {
  signedPrekey: Fields;
  pqSignedPrekey: Fields | undefined;
}

/** What an account registers with, checked. */
export interface Bundle extends AccountKeys, Prekeys {
  registrationId: number;
  oneTimePrekeys: { keyId: number; publicKey: string }[];
}

/** Hands out what others need to write to an account. */
export class Keys {
  constructor(private readonly relay: Relay) {}

  readonly calls: Calls = {
    "GET /api/keys/{account}": (call) =>
      this.#bundle(call.part(0).toLowerCase(), { oneTime: call.query.get("one_time") !== "0" }),

    "POST /api/keys/pq": (call) => {
      const { account } = this.relay.tokens.caller(call);
      // The prekey is checked with the keys that are stored, not with any from the request.
      const keys = this.of(account);
      const prekey = readPqPrekey(call.body, keys);
      if (!isKnown(prekey, this.#row(account)?.pq_signed_prekey, keys))
        this.#set(account, "pq_signed_prekey", prekey);
      return {};
    },

    "DELETE /api/keys/pq": (call) => {
      // NULL empties the column. A second call finds it empty already, so the version stays.
      this.#set(this.relay.tokens.caller(call).account, "pq_signed_prekey", null);
      return {};
    },

    "POST /api/keys/pqauth": (call) => {
      const { devices, tokens } = this.relay;
      const { account, device } = tokens.caller(call);
      const key = call.body.key("pq_signing_key", pqSigningKeyBytes);
      const signature = call.body.key("spk_pq_signature", pqSignatureBytes);
      const signedPrekey = this.#signedPrekey(account);
      // This shows only that the caller holds the private half of the key it sends. Whether it may
      // set that key for the account is decided by the role below.
      if (!pqSignedBy(key, signature, bytesOf(signedPrekey.public_key), pqAuth.ctxSpk)) throw badSignature();
      // As with the prekey, another signature of the same key is no news.
      const { pqSigningKey } = this.of(account);
      // The same key goes on when the stored prekey has no second signature yet, so that one can
      // still be added.
      if (key === pqSigningKey && signedPrekey.pq_signature) return {};
      // This key comes from the words, which a linked device doesn't have. Whoever first hears of the account with another key refuses all
      // that is signed with the true one, for good.
      if (key !== pqSigningKey && devices.find(account, device)?.role === "linked") throw badSignature();
      // The signature is kept inside the prekey's JSON, the key in a column of its own. When both
      // are new the version rises twice, say from 4 to 6.
      this.#set(account, "signed_prekey", { ...signedPrekey, pq_signature: signature });
      this.#set(account, "pq_signing_key", key);
      return {};
    },

    "POST /api/keys/caps": (call) => {
      const { account } = this.relay.tokens.caller(call);
      const caps = call.body.texts("caps", 20);
      this.#set(account, "caps", caps);
      return {};
    },
  };

  /**
   * Reads and checks without storing. The account's keys are read first, since the prekeys from
   * the same body must be signed by them.
   */
  readBundle(body: Given): Bundle {
    const signingKey = body.key("signing_key", 32);
    const pqSigningKey = body.maybeKey("pq_signing_key", pqSigningKeyBytes);
    const keys = { identityKey: body.key("identity_key", 32), signingKey, pqSigningKey };
    return {
      ...keys,
      registrationId: body.whole("registration_id"),
      ...this.readPrekeys(body, keys),
      oneTimePrekeys: body
        .objects("one_time_prekeys", 200)
        .map((prekey) => ({ keyId: prekey.whole("key_id"), publicKey: prekey.key("public_key", 32) })),
    };
  }

  readPrekeys(body: Given, keys: AccountKeys): Prekeys {
    const pqPrekey = body.maybeObject("pq_signed_prekey");
    return {
      signedPrekey: readSignedPrekey(body.object("signed_prekey"), keys),
      pqSignedPrekey: pqPrekey && readPqPrekey(pqPrekey, keys),
    };
  }

  /**
   * One match of either key is enough: a known signing key with a fresh identity key counts as
   * taken.
   */
  taken({ identityKey, signingKey }: Pick<AccountKeys, "identityKey" | "signingKey">): boolean {
    const { store } = this.relay;
    const sql = "SELECT 1 FROM keys WHERE identity_key = ? OR signing_key = ?";
    return store.get(sql, identityKey, signingKey) !== undefined;
  }

  /**
   * Leaves out `caps` and `version`, which begin with the table's defaults. It doesn't ask `taken`
   * itself.
   */
  add(account: string, bundle: Bundle): void {
    const { store } = this.relay;
    store.run(
      `INSERT INTO keys (account, identity_key, signing_key, registration_id, signed_prekey, pq_signing_key, pq_signed_prekey)
        VALUES (@account, @identity_key, @signing_key, @registration_id, @signed_prekey, @pq_signing_key, @pq_signed_prekey)`,
      {
        account,
        identity_key: bundle.identityKey,
        signing_key: bundle.signingKey,
        registration_id: bundle.registrationId,
        signed_prekey: JSON.stringify(bundle.signedPrekey),
        pq_signing_key: bundle.pqSigningKey ?? null,
        pq_signed_prekey: bundle.pqSignedPrekey ? JSON.stringify(bundle.pqSignedPrekey) : null,
      },
    );
    // One-time prekeys have rows of their own, so that each can be deleted when it is handed out.
    for (const { keyId, publicKey } of bundle.oneTimePrekeys) {
      store.run(
        "INSERT OR REPLACE INTO one_time_prekeys (account, key_id, public_key) VALUES (?, ?, ?)",
        account,
        keyId,
        publicKey,
      );
    }
  }

  /** The account has other keys from now on. What others have of the old ones opens nothing any more. */
  replace(account: string, bundle: AccountKeys & Prekeys): void {
    const { store } = this.relay;
    // Those prekeys belong to the old keys. No new ones are stored here, so bundles go out without
    // one until the account has some again.
    store.run("DELETE FROM one_time_prekeys WHERE account = ?", account);
    store.run(
      `UPDATE keys SET identity_key = ?, signing_key = ?, signed_prekey = ?, pq_signing_key = ?,
       pq_signed_prekey = ? WHERE account = ?`,
      bundle.identityKey,
      bundle.signingKey,
      JSON.stringify(bundle.signedPrekey),
      bundle.pqSigningKey ?? null,
      bundle.pqSignedPrekey ? JSON.stringify(bundle.pqSignedPrekey) : null,
      account,
    );
    // Raised even if the same keys were given, unlike in `#set`.
    this.changed(account);
  }

  accountOf(identityKey: string): string | undefined {
    const sql = "SELECT account FROM keys WHERE identity_key = ?";
    return this.relay.store.get<{ account: string }>(sql, identityKey)?.account;
  }

  of(account: string): AccountKeys {
    const row = this.#row(account);
    if (!row) throw new Refusal(404, "account_not_found");
    return {
      identityKey: row.identity_key,
      signingKey: row.signing_key,
      pqSigningKey: row.pq_signing_key ?? undefined,
    };
  }

  /** Contacts who see a higher version fetch the account's keys and devices again. */
  version(account: string): number | undefined {
    return this.#row(account)?.version;
  }

  changed(account: string): void {
    this.relay.store.run("UPDATE keys SET version = version + 1 WHERE account = ?", account);
  }

  /** Whoever only looks takes no one-time prekey: the account itself can count them, and would see that somebody has looked. */
  #bundle(account: string, { oneTime }: { oneTime: boolean }): Fields {
    // An unknown account is refused before any prekey is taken.
    const row = this.#row(account);
    if (!row) throw new Refusal(404, "account_not_found");
    const { devices, deviceLists } = this.relay;
    // This uses the prekey up. With none left, or when the caller only looks, the field is missing
    // from the answer and the rest is given all the same.
    const prekey = oneTime && this.#takeOneTimePrekey(account);
    const list = deviceLists.of(account);
    return {
      identity_key: row.identity_key,
      signing_key: row.signing_key,
      signed_prekey: JSON.parse(row.signed_prekey),
      ...(prekey && { one_time_prekey: prekey }),
      ...(row.pq_signing_key && { pq_signing_key: row.pq_signing_key }),
      ...(row.pq_signed_prekey && { pq_signed_prekey: JSON.parse(row.pq_signed_prekey) }),
      ...(row.caps && { caps: JSON.parse(row.caps) }),
      keymap_v: row.version,
      devices: devices.shownToOthers(account),
      ...(list && { device_list: list }),
    };
  }

  /**
   * Deletes and returns in one statement, so no prekey is given twice. The lowest id goes first:
   * of 3, 5 and 9, the next caller gets 3 and the one after it 5. Without any rows `min` gives
   * NULL, which matches nothing, and the result is undefined.
   */
  #takeOneTimePrekey(account: string): Fields | undefined {
    return this.relay.store.get<Fields>(
      `DELETE FROM one_time_prekeys WHERE (account, key_id) IN
       (SELECT account, min(key_id) FROM one_time_prekeys WHERE account = ?) RETURNING key_id, public_key`,
      account,
    );
  }

  #signedPrekey(account: string): Fields {
    return JSON.parse(this.#row(account)?.signed_prekey ?? "{}");
  }

  /**
   * The column's name is put into the SQL text, as it can't be a bound value. The type of `field`
   * keeps it to these four, so don't widen it to `string`.
   */
  #set(
    account: string,
    field: "signed_prekey" | "pq_signing_key" | "pq_signed_prekey" | "caps",
    to: unknown,
  ): void {
    // Text and null are stored as they are, anything else as JSON. The comparison below is thus
    // one of text: the same fields in another order count as a change.
    const value = to === null || typeof to === "string" ? to : JSON.stringify(to);
    // `IS NOT` also compares NULL. With `<>` an empty column could never be filled, since NULL <>
    // 'x' is NULL and the row would be passed over.
    const { changes } = this.relay.store.run(
      `UPDATE keys SET ${field} = ? WHERE account = ? AND ${field} IS NOT ?`,
      value,
      account,
      value,
    );
    if (changes > 0) this.changed(account);
  }

  #row(account: string) {
    return this.relay.store.get<{
      identity_key: string;
      signing_key: string;
      signed_prekey: string;
      pq_signing_key: string | null;
      pq_signed_prekey: string | null;
      caps: string | null;
      version: number;
    }>("SELECT * FROM keys WHERE account = ?", account);
  }
}

/**
 * What is signed is the bare public key, under the same context as in the call for `pqauth`. That
 * is why a signature sent there later fits into this prekey.
 */
function readSignedPrekey(given: Given, keys: AccountKeys): Fields {
  const publicKey = given.key("public_key", 32);
  return {
    key_id: given.whole("key_id"),
    public_key: publicKey,
    ...readSignatures(given, keys, bytesOf(publicKey), pqAuth.ctxSpk),
  };
}

function readPqPrekey(given: Given, keys: AccountKeys): Fields {
  const keyId = given.whole("key_id");
  // The key id chooses the parameter set and so the length: id 1 must bring an ML-KEM-768 key of
  // 1184 bytes, any other id an ML-KEM-1024 key of 1568.
  const publicKey = given.key("public_key", keyId === 1 ? mlKem768.params.ekBytes : mlKem1024.params.ekBytes);
  const message = pqPrekey.signedMessage(keyId, bytesOf(publicKey));
  return {
    key_id: keyId,
    alg: given.text("alg"),
    public_key: publicKey,
    ...readSignatures(given, keys, message, pqAuth.ctxPqSpk),
  };
}

/**
 * Whether a prekey is the one that is stored. Devices publish it anew with each start, and the second signature is another each time.
 * Nobody is to see by that when somebody's program starts.
 */
function isKnown(
  prekey: Fields,
  stored: string | null | undefined,
  { pqSigningKey = "" }: AccountKeys,
): boolean {
  // With nothing stored, `known` is empty and its missing signature differs from the new one, so
  // the prekey gets stored.
  const known = JSON.parse(stored ?? "{}");
  // A stored prekey that lacks the second signature doesn't count as known, so that a device which
  // can make it may still add it.
  if (known.signature !== prekey.signature || !known.pq_signature) return false;
  const message = pqPrekey.signedMessage(known.key_id, bytesOf(known.public_key));
  // Checked again with the present key. Once the account has another signing key, the stored
  // signature fails and the newly published one takes its place.
  return pqSignedBy(pqSigningKey, known.pq_signature, message, pqAuth.ctxPqSpk);
}

/** How the account vouches for a prekey. Not every device can make the second signature. */
function readSignatures(given: Given, keys: AccountKeys, message: Uint8Array, context: string): Fields {
  // The first signature is required, the second is checked only if it was sent. A wrong second one
  // refuses the whole prekey, even when the first is right.
  const signature = given.key("signature", 64);
  const pqSignature = given.maybeKey("pq_signature", pqSignatureBytes);
  if (!signedBy(keys.signingKey, signature, message)) throw badSignature();
  if (pqSignature && !pqSignedBy(keys.pqSigningKey ?? "", pqSignature, message, context)) {
    throw badSignature();
  }
  return { signature, ...(pqSignature && { pq_signature: pqSignature }) };
}

function bytesOf(base64: unknown): Uint8Array {
  return readBase64(base64) ?? new Uint8Array();
}

function badSignature(): Refusal {
  return new Refusal(422, "bad_signature");
}

import { asInteger, asObject, asObjects, asText, asTexts } from "#core/json.ts";
import type { JsonObject } from "#core/json-object.ts";
import type { SignedText } from "#crypto/devices/device-trust.ts";
import type { PqProof, PqSignedPreKey } from "#crypto/identity/identity.ts";
import { fromBase64 } from "#crypto/primitives/encoding.ts";
import { pathOf } from "../address.ts";
import { anonymously, call, isDone, type Operation, orElse } from "./call.ts";
import { failedSaying, notByRelay, on } from "./refusals.ts";
import { AccountGoneException } from "./relay-errors.ts";

/**
 * The keys and devices of an account, as its relay hands them out. Nothing of it is proven yet, and anything may be
 * missing. Keys are base64.
 */
export type KeyBundle = ReturnType<typeof readBundle>;

/** What accounts publish of their keys, and what they learn of each other's. */
export const keyCalls = {
  /** Without a one-time prekey: its owner can count those that are left, and would see each question. */
  fetchBundle: (accountId: string) => anonymously(askKeys(accountId, "0", readBundle)),
  /** For one session with the account that has this identity key. Nothing when none is left. */
  takeOneTimePrekey: (accountId: string, identityKey: string) =>
    anonymously(askKeys(accountId, "1", (fields) => readOneTimePrekey(fields, identityKey))),

  putPqPrekey: (prekey: PqSignedPreKey) => publish("POST /api/keys/pq", prekey),
  deletePqPrekey: () => publish("DELETE /api/keys/pq"),
  putPqAuth: (proof: PqProof) => publish("POST /api/keys/pqauth", proof),
  /** Tells peers that this account opens envelopes that don't show their sender, and that its devices have sessions of their own. */
  putCaps: () => publish("POST /api/keys/caps", { caps: ["sealed", "x3v2"] }),
};

function askKeys<T>(accountId: string, one_time: "0" | "1", read: (fields: JsonObject) => T): Operation<T> {
  return call({
    to: pathOf`GET /api/keys/${accountId}`,
    query: { one_time },
    limit: 10_000,
    isLong: true,
    read: ({ fields }) => read(fields),
    errors: [notByRelay, on(404, AccountGoneException), failedSaying("fetchBundle")],
  });
}

/** Gives whether the relay took it. */
function publish(to: string, body?: object): Operation<boolean> {
  return orElse(call({ to, as: "account", body, limit: 10_000, read: isDone }), false);
}

function readOneTimePrekey(fields: JsonObject, identityKey: string) {
  const oneTime = fields.objectOrNone("one_time_prekey");
  if (!oneTime || fields.textOrNone("identity_key") !== identityKey) return undefined;
  return { id: oneTime.integer("key_id"), pub: fromBase64(oneTime.text("public_key")) };
}

function readBundle(fields: JsonObject) {
  const signed = fields.objectOrNone("signed_prekey");
  return {
    identity_key: fields.textOrNone("identity_key"),
    signing_key: fields.textOrNone("signing_key"),
    pq_signing_key: fields.textOrNone("pq_signing_key"),
    signed_prekey: signed && {
      public_key: signed.textOrNone("public_key"),
      signature: signed.textOrNone("signature"),
      pq_signature: signed.textOrNone("pq_signature"),
    },
    pq_signed_prekey: fields.objectOrNone("pq_signed_prekey")?.fields,
    caps: asTexts(fields.get("caps")),
    /** Rises with every change of the account's keys and devices. */
    keymap_v: asInteger(fields.get("keymap_v")),
    devices: asObjects(fields.get("devices")).map((row) => ({
      device_id: asText(row.device_id),
      spk: asText(row.spk),
      spk_sig: asText(row.spk_sig),
      cert: asObject(row.cert),
    })),
    device_list: asObject(fields.get("device_list")) satisfies SignedText | undefined,
  };
}

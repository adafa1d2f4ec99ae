import { asObject, asObjects, readTime } from "#core/json.ts";
import { pathOf } from "../address.ts";
import type { Reply } from "../exchange.ts";
import { anonymously, call } from "./call.ts";
import { pinError } from "./pin-errors.ts";
import { errorCode, failed, notByRelay, on } from "./refusals.ts";
import { RelayRotationRefused, RelayUnauthorized } from "./relay-errors.ts";

/** What shows a device that an order to erase itself comes from the account's owner. */
export interface Proofs {
  readonly proof?: string | undefined;
  /** For devices that still have the keys of former words. */
  readonly former?: readonly string[];
}

/** Guards an account whose devices or recovery words were lost. Each `pin` here is the verifier made from the PIN. */
export const safetyCalls = {
  putLostVerifier: (verifier: string) =>
    call({
      to: "PUT /api/lost/verifier",
      as: "account",
      body: { verifier },
      limit: 12_000,
      errors: [failed("lost verifier")],
    }),

  /** Whether somebody reported this device lost. */
  lostCheck: (deviceId: string) =>
    call({
      to: pathOf`GET /api/lost/check/${deviceId}`,
      as: "account",
      limit: 10_000,
      read: ({ fields }) => {
        const pending = asObject(fields.get("pending"));
        return {
          /** There while the report can still be taken back. */
          pending: pending && { eraseAt: readTime(pending.erase_at) },
          /** The order to erase itself, with its proof. */
          flag: asObject(fields.get("flag")),
        };
      },
      errors: [failed("lost check")],
    }),

  confirmLostErased: (deviceId: string) =>
    call({ to: "POST /api/lost/erased", as: "account", body: { device: deviceId }, limit: 8000 }),

  /** The other devices check the proofs before they act on the report. */
  reportOtherDevicesLost: (deviceId: string, proofs?: Proofs) =>
    call({
      to: "POST /api/lost/report",
      as: "device",
      body: { device: deviceId, ...proofs },
      limit: 12_000,
      read: ({ fields }) => ({
        devices: Math.trunc(fields.numberOrNone("devices") ?? 0),
        lane: fields.textOrNone("lane") ?? "fast",
        eraseAt: readTime(fields.get("erase_at")),
      }),
      errors: [pinError, notByRelay, failed("lost report")],
    }),

  cancelLostReport: (pin?: string) =>
    call({
      to: "DELETE /api/lost/report",
      as: "account",
      body: { pin },
      limit: 15_000,
      errors: [pinError, failed("lost cancel")],
    }),

  /** The statements by which an account moved from words to words, the oldest first. None is proven yet. */
  rotationChain: (accountId: string) =>
    anonymously(
      call({
        to: pathOf`GET /api/keys/${accountId}/rotations`,
        limit: 10_000,
        isLong: true,
        read: ({ fields }) => asObjects(fields.get("rotations")),
        errors: [failed("rotation chain")],
      }),
    ),

  rotationStatus: () =>
    call({
      to: "GET /api/rotation",
      as: "account",
      limit: 10_000,
      read: ({ fields }) => fields.fields,
      errors: [on(401, RelayUnauthorized), failed("rotation status")],
    }),

  /** Gives the move as the relay has it now. It waits before it is done, so that others can stop it. */
  rotationRequest: (request: object) =>
    call({
      to: "POST /api/rotation",
      as: "device",
      body: request,
      limit: 30_000,
      ok: 202,
      read: ({ fields }) => fields.fields,
      errors: [pinError, notByRelay, rotationRefused],
    }),

  /** Stops the move, and gives why the relay let this device do it. */
  rotationVeto: ({ pin }: { pin?: string | undefined } = {}) =>
    call({
      to: "POST /api/rotation/veto",
      as: "device",
      body: { pin },
      limit: 15_000,
      read: ({ fields }) => String(fields.get("why") ?? ""),
      errors: [pinError, notByRelay, rotationRefused],
    }),
};

function rotationRefused(reply: Reply): RelayRotationRefused {
  const code = errorCode(reply);
  if (code === undefined) return new RelayRotationRefused(`http_${reply.status}`, undefined);
  return new RelayRotationRefused(code, readTime(reply.json?.until));
}

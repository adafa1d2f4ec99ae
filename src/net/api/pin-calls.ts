import { asObject, asObjects, asText, asTexts, readTime } from "#core/json.ts";
import { pathOf } from "../address.ts";
import type { Reply } from "../exchange.ts";
import { call, doneOrMissing, ifThere } from "./call.ts";
import { pinError } from "./pin-errors.ts";
import { failed, faulty, notByRelay, on } from "./refusals.ts";
import { RelayOldBackupsNotYet, RelayUnauthorized } from "./relay-errors.ts";
import type { Proofs } from "./safety-calls.ts";

/** A security event of the account, shown so that the user notices what somebody else did. */
export interface SecurityNotice {
  /** Rises with time. */
  id: number | undefined;
  kind: string;
  at: number | undefined;
  detail: Readonly<Record<string, unknown>>;
}

/** What opens the account's backups: the share with which new ones are sealed, and those of before, the latest first. */
export interface BackupShares {
  share: string;
  former: readonly string[];
}

/**
 * The account's PIN, the ways around it, and what the relay tells of both. The relay never gets the PIN, only the
 * verifier made from it; it guards a share of the key that opens the account's backups.
 */
export const pinCalls = {
  /**
   * Gives the shares. With the `old` verifier, only that one is replaced. `shareId` is that of the share that this device has: a
   * device without the one in force gets a new one. `moved` is the same PIN with the words that this device's move is to bring; without it,
   * the move ends.
   */
  putPin: (
    pin: string,
    shareId: string,
    { moved, old }: { moved?: string | undefined; old?: string | undefined } = {},
  ) =>
    call({
      to: "PUT /api/pin",
      as: "device",
      body: { pin, share_id: shareId, old, moved_pin: moved },
      limit: 15_000,
      read: sharesIn,
      errors: [pinError, notByRelay, failed("pin set")],
    }),

  /** Gives the shares, when the relay hands them out here. */
  checkPin: (pin: string) =>
    call({
      to: "POST /api/pin/check",
      as: "device",
      body: { pin },
      limit: 15_000,
      read: (reply) => (asText(reply.json?.share) ? sharesIn(reply) : undefined),
      errors: [pinError, failed("pin check")],
    }),

  /** The shares that open earlier backups. Those from before a reset are held back for a while. */
  previousShare: () =>
    call({
      to: "GET /api/pin/previous-share",
      as: "account",
      limit: 12_000,
      ...ifThere(sharesIn),
      errors: [heldBack, failed("previous share")],
    }),

  cancelPreviousShare: () =>
    call({
      to: "DELETE /api/pin/previous-share",
      as: "device",
      limit: 12_000,
      errors: [pinError, failed("cancel")],
    }),

  putPinRecovery: (recovery: string) =>
    call({
      to: "PUT /api/pin/recovery",
      as: "device",
      body: { recovery },
      limit: 12_000,
      errors: [pinError, failed("recovery")],
    }),

  deletePinRecovery: () =>
    call({
      to: "DELETE /api/pin/recovery",
      as: "device",
      limit: 12_000,
      errors: [pinError, failed("recovery delete")],
    }),

  cancelPinReset: () =>
    call({
      to: "DELETE /api/pin/reset",
      as: "device",
      limit: 12_000,
      errors: [pinError, failed("reset cancel")],
    }),

  /** Leaves recovery words that are sealed to a passkey. Only who knows the tag can replace them. */
  putRecoveryBlob: (key: string, tag: string, blob: string) =>
    call({
      to: pathOf`PUT /api/recovery/${key}`,
      body: { tag, blob },
      limit: 8000,
      errors: [notByRelay, on(403, "recovery slot is owned by another passkey"), faulty("recovery")],
    }),

  getRecoveryBlob: (key: string) =>
    call({
      to: pathOf`GET /api/recovery/${key}`,
      limit: 8000,
      ...ifThere(({ fields }) => fields.textOrNone("blob")),
      errors: [faulty("recovery")],
    }),

  deleteRecoveryBlob: (key: string, tag: string) =>
    call({
      to: pathOf`DELETE /api/recovery/${key}`,
      body: { tag },
      limit: 8000,
      ok: doneOrMissing,
      errors: [faulty("recovery")],
    }),

  securityNotices: () =>
    call({
      to: "GET /api/security/notices?after=0",
      as: "device",
      limit: 12_000,
      read: ({ fields }) => ({
        notices: asObjects(fields.listOrNone("notices")).map(readNotice),
        pinSet: fields.get("pin_set") === true,
        /** Of the share that the PIN guards now. Earlier relays don't tell. */
        shareId: asText(fields.get("share_id")),
        recoverySet: fields.get("recovery_set") === true,
        resetDueAt: readTime(fields.get("reset_due_at")),
        /** When backups from before a reset can be opened again. */
        oldBackupsAt: readTime(fields.get("old_backups_at")),
      }),
      errors: [failed("notices")],
    }),

  /** Turns away a device that isn't the user's. This one gets new tokens, and the account a new PIN. */
  notMe: ({ deviceId, pin, newPin, moved, proofs }: NotMe) =>
    call({
      to: "POST /api/security/not-me",
      as: "device",
      body: { device_id: deviceId, pin, new_pin: newPin, moved_pin: moved, ...proofs },
      limit: 20_000,
      read: ({ fields }) => ({
        token: fields.text("token"),
        deviceToken: fields.text("device_token"),
        shares: sharesIn({ fields }),
        blockedUntil: readTime(fields.get("blocked_until")),
      }),
      errors: [pinError, on(401, RelayUnauthorized), notByRelay, failed("not me")],
    }),
};

interface NotMe {
  deviceId: string;
  pin: string;
  newPin: string;
  /** As in `putPin`. */
  moved?: string | undefined;
  /** The other device checks them before it erases itself. */
  proofs?: Proofs;
}

function sharesIn({ fields }: Pick<Reply, "fields">): BackupShares {
  return { share: fields.text("share"), former: asTexts(fields.get("former")) };
}

function heldBack({ status, json }: Reply): RelayOldBackupsNotYet | undefined {
  return status === 425 ? new RelayOldBackupsNotYet(readTime(json?.available_at)) : undefined;
}

function readNotice({ id, kind, at, detail }: Record<string, unknown>): SecurityNotice {
  return {
    id: typeof id === "number" ? id : undefined,
    kind: asText(kind) ?? "",
    at: readTime(at),
    detail: asObject(detail) ?? {},
  };
}

import { asInteger, asText, asTexts, readTime } from "#core/json.ts";
import type { RegistrationBundle } from "#crypto/identity/identity.ts";
import { utf8 } from "#crypto/primitives/encoding.ts";
import type { Reply } from "../exchange.ts";
import type { PowSolution } from "../pow-solver.ts";
import { ask, call, type Operation, type Reading, resultOf } from "./call.ts";
import { pinError } from "./pin-errors.ts";
import { errorCode, failed, failedSaying, notByRelay, on, refused } from "./refusals.ts";
import {
  RelayAccountGone,
  RelayAccountMoved,
  RelayAlreadyRegistered,
  RelayBetaFull,
  RelayDesktopSignupClosed,
  RelayDeviceRemoved,
  RelayDeviceUnlisted,
  type RelayException,
  RelayIdentityRotated,
  RelayNoSigningKey,
  RelayNotRegistered,
  RelayRegionUnavailable,
} from "./relay-errors.ts";
import type { Proofs } from "./safety-calls.ts";

/** How an account is known at its relay from now on. */
export interface RelayLogin {
  accountId: string;
  token: string;
}

/** Which device signs in: its public key, and its signature of the challenge. */
export interface SignedDevice {
  pub: string;
  signature: string;
}

/** What a sign-in offers for the account's PIN: the PIN itself, a reset, or a recovery code. */
export interface PinAnswer {
  pin?: string | undefined;
  reset?: "start" | "complete" | undefined;
  /** Needs `newPin` too. */
  recovery?: string | undefined;
  newPin?: string | undefined;
}

const deletedNothing =
  "The relay could not delete the account just now. Nothing was changed; try again in a moment.";

/** What an account signs to come in: the challenge and the nonce that it was given. */
export function loginMessageV2(challenge: string, nonce: string): Uint8Array {
  return utf8(`velmura.login.v2|${challenge}|${nonce}`);
}

/** Registering, signing in and deleting an account. Each `pin` here is the verifier made from the PIN. */
export const accountCalls = {
  register,

  loginChallenge: (identityKey: string) =>
    call({
      to: "POST /api/login/challenge",
      body: { identity_key: identityKey },
      limit: 12_000,
      read: ({ fields }) => ({
        accountId: fields.text("account_id"),
        challenge: fields.text("challenge"),
        nonce: fields.text("nonce"),
      }),
      errors: [
        notByRelay,
        on(409, RelayNoSigningKey),
        ({ status, json }) => (status === 404 ? new RelayNotRegistered(readTime(json?.opens_at)) : undefined),
        on(410, RelayIdentityRotated),
        accountMoved,
        failedSaying("loginChallenge"),
      ],
    }),

  /** Gives the shares of the backups' keys too, when a PIN guards them. */
  loginVerify: (
    challenge: string,
    signature: string,
    device: SignedDevice,
    { pin, reset, recovery, newPin }: PinAnswer = {},
  ) =>
    call({
      to: "POST /api/login/verify",
      body: {
        challenge,
        signature,
        device_pub: device.pub,
        device_sig: device.signature,
        pin,
        reset,
        recovery,
        new_pin: newPin,
      },
      limit: 20_000,
      read: (reply) => ({
        ...deviceLoginIn(reply),
        share: asText(reply.json?.share) || undefined,
        former: asTexts(reply.json?.former),
      }),
      errors: [pinError, notByRelay, failedSaying("loginVerify")],
    }),

  /** What somebody with the words may know before they have the PIN. */
  pinStatus: (challenge: string, signature: string) =>
    call({
      to: "POST /api/login/verify",
      body: { challenge, signature, reset: "status" },
      limit: 15_000,
      read: ({ fields }) => ({
        recoverySet: fields.get("recovery_set") === true,
        resetDueAt: readTime(fields.get("reset_due_at")),
        /** The last one was completed. An older relay doesn't say. */
        resetDone: fields.get("reset_done") === true,
      }),
      errors: [pinError, failed("status")],
    }),

  loginDeviceChallenge: (accountId: string, deviceId: string) =>
    call({
      to: "POST /api/login/device/challenge",
      body: { account_id: accountId, device_id: deviceId },
      limit: 12_000,
      read: ({ fields }) => ({ challenge: fields.text("challenge"), nonce: fields.text("nonce") }),
      errors: [refused("login_device")],
    }),

  loginDeviceVerify: (challenge: string, signature: string) =>
    call({
      to: "POST /api/login/device/verify",
      body: { challenge, sig: signature },
      limit: 20_000,
      read: deviceLoginIn,
      errors: [deviceUnlisted, refused("login_device")],
    }),

  /** Gives the account that the token belongs to. */
  me: () =>
    call({
      to: "GET /api/me",
      as: "account",
      limit: 10_000,
      read: ({ fields }) => fields.text("account_id"),
      errors: [accountGone, accountMoved, deviceRemoved, failedSaying("me")],
    }),

  /** When the relay has made the account. */
  madeAt: () =>
    call({
      to: "GET /api/me",
      as: "account",
      limit: 10_000,
      read: ({ json }) => readTime(json?.made_at),
      errors: [failedSaying("me")],
    }),

  /** The account's other devices check the proof before they erase themselves. `leave` takes a work account out of its organisation. */
  deleteAccount: (pin?: string, proofs?: Proofs, leave?: object) =>
    call({
      to: "DELETE /api/account",
      as: "device",
      body: { pin, ...proofs, ...leave },
      limit: 15_000,
      ok: 204,
      errors: [pinError, notByRelay, on(503, deletedNothing), failed("delete account")],
    }),
};

const registration: Reading<RelayLogin> = {
  ok: 201,
  read: loginIn,
  errors: [registrationRefused, accountMoved, failedSaying("register")],
};

/**
 * Registers an account with these keys, with a proof of work when the relay asks for one. `device_pub` is that of the device that does so,
 * and the token is for it alone.
 */
function register(
  bundle: RegistrationBundle & { platform?: string; device_pub: string },
): Operation<RelayLogin> {
  return async (relay) => {
    const { client, ended: signal, powSolver } = relay;
    const solve = () => powSolver.fetchAndSolve(relay.relayUrl(), client, { signal });
    const send = (pow: PowSolution | undefined) =>
      ask(relay, { to: "POST /api/register", body: { ...bundle, pow }, limit: 12_000 });
    const reply = await send(await solve());
    const again = reply.status === 428 ? await solve() : undefined;
    return resultOf(again ? await send(again) : reply, registration);
  };
}

function registrationRefused(reply: Reply): RelayException | undefined {
  const { status, text, json } = reply;
  if (status === 422 && text.includes("has already been taken")) return new RelayAlreadyRegistered();
  if (status === 410) return new RelayIdentityRotated();
  switch (`${status} ${errorCode(reply)}`) {
    case "403 beta_full":
      return new RelayBetaFull(asInteger(json?.cap) ?? 0);
    case "403 desktop_signup_closed":
      return new RelayDesktopSignupClosed();
    case "451 region_unavailable":
      return new RelayRegionUnavailable();
    default:
      return undefined;
  }
}

function accountMoved(reply: Reply): RelayAccountMoved | undefined {
  if (reply.status !== 421 || errorCode(reply) !== "account_moved") return undefined;
  const endpoint = asText(reply.json?.endpoint)?.trim();
  return endpoint ? new RelayAccountMoved(endpoint) : undefined;
}

function accountGone(reply: Reply): RelayAccountGone | undefined {
  if (reply.status !== 401 || errorCode(reply) !== "account_gone") return undefined;
  return new RelayAccountGone([reply.json?.proof, ...asTexts(reply.json?.former)]);
}

function deviceRemoved(reply: Reply): RelayDeviceRemoved | undefined {
  return errorCode(reply) === "device_removed" ? new RelayDeviceRemoved() : undefined;
}

function deviceUnlisted(reply: Reply): RelayDeviceUnlisted | undefined {
  return reply.status === 401 ? new RelayDeviceUnlisted(errorCode(reply)) : undefined;
}

function loginIn({ fields }: Reply): RelayLogin {
  return { accountId: fields.text("account_id"), token: fields.text("token") };
}

/** The device gets a token of its own beside that of the account. */
function deviceLoginIn(reply: Reply): RelayLogin & { deviceToken: string | undefined } {
  return { ...loginIn(reply), deviceToken: asText(reply.json?.device_token) };
}

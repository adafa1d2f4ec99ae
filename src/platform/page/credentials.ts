/*
 * Asks the browser for WebAuthn credentials, for passkeys and for a lock that share the same
 * helpers. A passkey's result carries its id and the PRF output for the caller's salt. The lock
 * keeps nothing here: enrolling packs all that a later check needs into one string, which the
 * caller stores and passes back to have a new signature verified. In both uses a prompt that the
 * user closes is thrown as "aborted".
 */
import { b64u, fromUtf8, unb64u } from "#crypto/primitives/encoding.ts";
import type { Biometrics, PasskeyResult, Passkeys } from "../credentials.ts";
import { PlatformError } from "../platform.ts";

/** COSE numbers of the signature algorithms. Some systems know only the second. */
const es256 = -7;
const rs256 = -257;
/** Flags of the authenticator data: the user was present, and was verified. */
const presentAndVerified = 0b101;
/** The flag of a passkey that is kept elsewhere, too. */
const backedUp = 0b10000;

export const pagePasskeys: Passkeys = {
  supported: async () => "PublicKeyCredential" in window,

  // The authenticator itself has to store the passkey, or a later request that names no id
  // couldn't find it.
  async create(salt, userName) {
    const selection = { residentKey: "required" } as const;
    return passkeyOf(await create(userName, selection, prfOf(salt)));
  },

  // The same passkey and salt give the same PRF output each time. Without `allow`, the browser
  // offers the passkeys it finds for this host.
  async assertion(salt, allow) {
    return passkeyOf(await get(random(32), allow, prfOf(salt)));
  },
};

export const browserCheck: Biometrics = {
  possible: async () =>
    "PublicKeyCredential" in window && PublicKeyCredential.isUserVerifyingPlatformAuthenticatorAvailable(),

  // This credential needn't be discoverable, as `verify` names its id.
  async enrol() {
    const selection = { authenticatorAttachment: "platform", residentKey: "discouraged" } as const;
    const credential = await create("Velmura lock", selection, {});
    const response = credential.response as AuthenticatorAttestationResponse;
    const publicKey = response.getPublicKey();
    if (!publicKey) throw new PlatformError("failed", "the credential has no public key");
    // Neither base64url nor a number contains a dot, so `verify` can split the three parts again,
    // as in "id.-7.key".
    return [credential.id, response.getPublicKeyAlgorithm(), b64u(new Uint8Array(publicKey))].join(".");
  },

  // A wrong challenge, a missing flag or a bad signature gives false, but a closed prompt throws.
  async verify(key) {
    const [id = "", algorithm, publicKey = ""] = key.split(".");
    const challenge = random(32);
    const credential = await get(challenge, unb64u(id), {});
    const response = credential.response as AuthenticatorAssertionResponse;
    const client = JSON.parse(fromUtf8(new Uint8Array(response.clientDataJSON)));
    // Both bits must be set: 0b11101 passes, while 0b00001, present but not verified, fails.
    const isVerified = (flagsOf(credential) & presentAndVerified) === presentAndVerified;
    // The browser puts the challenge into the signed client data as base64url, so a match ties the
    // answer to this very request.
    if (client.challenge !== b64u(challenge) || !isVerified) return false;
    return isSigned(response, Number(algorithm), unb64u(publicKey));
  },
};

/** The relying party is the page's own host, "localhost": a browser allows no other. */
function create(
  name: string,
  selection: AuthenticatorSelectionCriteria,
  extensions: AuthenticationExtensionsClientInputs,
): Promise<PublicKeyCredential> {
  // The random user id keeps a new passkey from replacing an earlier one on the same
  // authenticator. The algorithms stand in order of preference.
  const publicKey: PublicKeyCredentialCreationOptions = {
    rp: { name: "Velmura" },
    user: { id: random(16), name, displayName: name },
    challenge: random(32),
    pubKeyCredParams: [es256, rs256].map((alg) => ({ type: "public-key", alg })),
    authenticatorSelection: { ...selection, userVerification: "required" },
    extensions,
  };
  return answerOf(navigator.credentials.create({ publicKey }));
}

function get(
  challenge: Uint8Array<ArrayBuffer>,
  allow: Uint8Array | undefined,
  extensions: AuthenticationExtensionsClientInputs,
): Promise<PublicKeyCredential> {
  const publicKey: PublicKeyCredentialRequestOptions = {
    challenge,
    allowCredentials: allow ? [{ type: "public-key", id: allow.slice() }] : [],
    userVerification: "required",
    extensions,
  };
  return answerOf(navigator.credentials.get({ publicKey }));
}

async function answerOf(prompt: Promise<Credential | null>): Promise<PublicKeyCredential> {
  const credential = await prompt.catch((error: Error) => {
    // Browsers report a closed prompt and one that timed out alike, as NotAllowedError.
    const closed = error.name === "NotAllowedError" || error.name === "AbortError";
    throw closed ? new PlatformError("aborted", "cancelled") : new PlatformError("failed", error.message);
  });
  if (!credential) throw new PlatformError("failed", "the browser gave no credential");
  return credential as PublicKeyCredential;
}

function prfOf(salt: Uint8Array): AuthenticationExtensionsClientInputs {
  return { prf: { eval: { first: salt.slice() } } };
}

/**
 * `prf` stays undefined where the authenticator gave no output, which some do only when asked for
 * an assertion.
 */
function passkeyOf(credential: PublicKeyCredential): PasskeyResult {
  const prf = credential.getClientExtensionResults().prf?.results?.first as ArrayBuffer | undefined;
  // A passkey on a security key or a phone isn't here.
  const isHere = credential.authenticatorAttachment === "platform";
  return {
    credId: new Uint8Array(credential.rawId),
    prf: prf && new Uint8Array(prf),
    isOnlyHere: isHere && (flagsOf(credential) & backedUp) === 0,
  };
}

function flagsOf({ response }: PublicKeyCredential): number {
  const answer = response as AuthenticatorAttestationResponse | AuthenticatorAssertionResponse;
  const data = "authenticatorData" in answer ? answer.authenticatorData : answer.getAuthenticatorData();
  // The flags follow the 32-byte hash of the relying party's id. If the byte is missing, 0 counts
  // as not verified.
  return new Uint8Array(data)[32] ?? 0;
}

async function isSigned(
  { authenticatorData, clientDataJSON, signature }: AuthenticatorAssertionResponse,
  algorithm: number,
  publicKey: Uint8Array,
): Promise<boolean> {
  const { subtle } = crypto;
  const isCurve = algorithm === es256;
  // One object serves both the import and the check, since WebCrypto ignores the members an
  // algorithm doesn't use.
  const how = { name: isCurve ? "ECDSA" : "RSASSA-PKCS1-v1_5", namedCurve: "P-256", hash: "SHA-256" };
  const key = await subtle.importKey("spki", publicKey.slice(), how, false, ["verify"]);
  const clientHash = await subtle.digest("SHA-256", clientDataJSON);
  // An authenticator signs its own data followed by the hash of the client data, in this order.
  const signed = Uint8Array.of(...new Uint8Array(authenticatorData), ...new Uint8Array(clientHash));
  return subtle.verify(how, key, isCurve ? fromDer(new Uint8Array(signature)) : signature, signed);
}

/** An authenticator writes the two numbers of a signature in DER, and WebCrypto wants 32 bytes of each. */
function fromDer(der: Uint8Array): Uint8Array<ArrayBuffer> {
  // Byte 3 holds the length of r, which starts at byte 4. With 33 bytes, r ends before byte 37,
  // and s starts at 39, after its own tag and length.
  const rEnd = 4 + (der[3] ?? 0);
  // DER puts a zero before a number whose top bit is set, making 33 bytes. The last 32 are the
  // number.
  const r = der.subarray(4, rEnd).subarray(-32);
  const s = der.subarray(rEnd + 2).subarray(-32);
  const both = new Uint8Array(64);
  // DER also drops leading zeros, so a short number is moved right: an s of 31 bytes goes to 33,
  // not 32.
  both.set(r, 32 - r.length);
  both.set(s, 64 - s.length);
  return both;
}

function random(length: number): Uint8Array<ArrayBuffer> {
  return crypto.getRandomValues(new Uint8Array(length));
}

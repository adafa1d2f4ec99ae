import { orNone } from "#core/or-none.ts";
import { codeAlphabet } from "../identity/invite-code.ts";
import { aesBox } from "../primitives/aes-box.ts";
import { b64u, fromUtf8, unb64u, utf8 } from "../primitives/encoding.ts";
import { keyBox } from "../primitives/key-box.ts";
import {
  concatBytes,
  hkdf,
  type KeyPair,
  randomBytes,
  sha256,
  shaHex,
  x25519Pair,
  x25519Shared,
} from "../primitives/primitives.ts";

const keySize = 32;
const keyBoxLabel = "velmura-org-keybox-v1";
const restoreLabel = "velmura-org-restore-v1";
const portalLabel = "velmura-org-portal-v1";
const portalLetters = new RegExp(`^[${codeAlphabet}]{10}$`);

/** What a sealed text of the directory is for. It opens nowhere else. */
type DirectorySlot = "label" | "entry" | "backup";

/** What an X25519 box of an organisation carries. */
export const orgLabels = {
  /** The organisation's backup key, to an administrator. */
  backupKey: "velmura-org-bkey-wrap-v1",
  /** A member's archive key, to the organisation's backup key. */
  escrow: "velmura-org-escrow-v1",
} as const;
type OrgLabel = (typeof orgLabels)[keyof typeof orgLabels];

/** Keeps an organisation's directory and backups from the server that stores them. */
export const orgSeal = {
  newDirectoryKey,
  backupPair,
  seal,
  open,
  entryJson,
  sealX,
  openX,
  codeHex,
  wrapKey,
  unwrapKey,
  wrapRestore,
  unwrapRestore,
  portalCode,
  portalCodeOf,
  sealToPage,
  openOnPage,
};

function newDirectoryKey(): Uint8Array {
  return randomBytes(keySize);
}

function backupPair(secret: Uint8Array): KeyPair {
  return x25519Pair(secret);
}

function seal(directoryKey: Uint8Array, org: string, slot: DirectorySlot, text: string): string {
  return b64u(aesBox.seal(directoryKey, utf8(text), slotAad(org, slot)));
}

function open(
  directoryKey: Uint8Array,
  org: string,
  slot: DirectorySlot,
  box: string | undefined,
): string | undefined {
  return opened(box, (bytes) => fromUtf8(aesBox.open(directoryKey, bytes, slotAad(org, slot))));
}

/** How a member stands in the directory. */
function entryJson(mark: string, { handle, account }: { handle?: string; account?: string }): string {
  return JSON.stringify({ ...(handle && { h: handle }), ...(account && { a: account }), m: mark });
}

function sealX(plain: Uint8Array, to: Uint8Array, label: OrgLabel): string {
  return b64u(keyBox.seal(plain, to, label));
}

function openX(box: string | undefined, pair: KeyPair, label: OrgLabel): Uint8Array | undefined {
  const plain = opened(box, (bytes) => keyBox.open(bytes, pair, label));
  return plain?.length ? plain : undefined;
}

/** The hash under which the server looks up a code without learning it. */
function codeHex(code: string): string {
  return shaHex(`velmura-org-code-v1|${code.trim()}`);
}

/** Seals the directory key for whoever joins with this code. */
function wrapKey(directoryKey: Uint8Array, code: string, org: string): string {
  return b64u(aesBox.seal(codeKey(code, org), directoryKey, aad(keyBoxLabel, org)));
}

/** Opens the directory key with the invite code of a member who is joining. */
function unwrapKey(box: string, code: string, org: string): Uint8Array | undefined {
  const key = opened(box, (bytes) => aesBox.open(codeKey(code, org), bytes, aad(keyBoxLabel, org)));
  return key?.length === keySize ? key : undefined;
}

/** Lets a member back in who lost everything, with the key of their backups. */
function wrapRestore(directoryKey: Uint8Array, archiveKey: Uint8Array, code: string, org: string): string {
  return b64u(aesBox.seal(codeKey(code, org), concatBytes(directoryKey, archiveKey), aad(restoreLabel, org)));
}

function unwrapRestore(
  box: string,
  code: string,
  org: string,
): { archiveKey: Uint8Array; directoryKey: Uint8Array } | undefined {
  const keys = opened(box, (bytes) => aesBox.open(codeKey(code, org), bytes, aad(restoreLabel, org)));
  if (keys?.length !== 2 * keySize) return undefined;
  return { directoryKey: keys.slice(0, keySize), archiveKey: keys.slice(keySize) };
}

/** What an administrator's browser shows, so that its key can be told from any other. */
function portalCode(pagePub: Uint8Array): string {
  const digest = sha256(utf8("velmura-org-portal-code-v1|"), pagePub).subarray(0, 10);
  return grouped(Array.from(digest, (byte) => codeAlphabet[byte % codeAlphabet.length]).join(""));
}

/** What somebody typed, as the portal code that it means. */
function portalCodeOf(text: string): string | undefined {
  const letters = text.toUpperCase().replace(/[^A-Z0-9]/g, "");
  return portalLetters.test(letters) ? grouped(letters) : undefined;
}

function sealToPage(
  directoryKey: Uint8Array,
  pagePub: Uint8Array,
  org: string,
  code: string,
): { box: string; eph: string } {
  const ephemeral = x25519Pair();
  const key = pageKey(x25519Shared(ephemeral.secret, pagePub), org, code);
  const box = aesBox.seal(key, directoryKey, aad(portalLabel, org, code));
  return { box: b64u(box), eph: b64u(ephemeral.pub) };
}

/** Opens on the page what an administrator has sealed to it. */
function openOnPage(
  { box, eph }: { box: string; eph: string },
  pageSecret: Uint8Array,
  org: string,
  code: string,
): Uint8Array | undefined {
  const key = opened(box, (bytes) =>
    aesBox.open(
      pageKey(x25519Shared(pageSecret, unb64u(eph)), org, code),
      bytes,
      aad(portalLabel, org, code),
    ),
  );
  return key?.length === keySize ? key : undefined;
}

function pageKey(shared: Uint8Array, org: string, code: string): Uint8Array {
  return hkdf(shared, `${org}|${code}`, keySize, utf8(portalLabel));
}

function codeKey(code: string, org: string): Uint8Array {
  return hkdf(utf8(code.trim()), org, keySize, utf8(keyBoxLabel));
}

function slotAad(org: string, slot: DirectorySlot): Uint8Array {
  return aad("velmura-org-box-v1", org, slot);
}

function aad(...fields: string[]): Uint8Array {
  return utf8(fields.join("|"));
}

function grouped(code: string): string {
  return `${code.slice(0, 5)}-${code.slice(5)}`;
}

/** Undefined if there is no box or it doesn't open. */
function opened<T>(box: string | undefined, open: (bytes: Uint8Array) => T): T | undefined {
  return box ? orNone(() => open(unb64u(box))) : undefined;
}

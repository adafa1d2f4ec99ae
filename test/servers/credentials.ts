import type { Page } from "playwright-core";
import { b64u } from "#crypto/primitives/encoding.ts";
import { hmacSha256, randomBytes } from "#crypto/primitives/primitives.ts";
import type { Biometrics, Passkeys, Vault } from "#platform/credentials.ts";
import { PlatformError } from "#platform/platform.ts";

/** A user with their passkey manager, their finger and their key ring. Phones that are given `parts` share them. */
export class Credentials {
  /** The user closes every prompt. */
  refuses = false;
  prompts = 0;
  /** How many bytes of PRF the provider gives, when it creates a passkey and when it is asked for one. */
  prfLength = { create: 32, assertion: 32 };
  readonly inVault = new Map<string, string>();
  /** The key ring is locked, and the user doesn't open it. */
  ringIsClosed = false;
  #newest: Uint8Array | undefined;

  readonly parts: { passkeys: Passkeys; biometrics: Biometrics; vault: Vault } = {
    passkeys: {
      supported: async () => true,
      create: async (salt) => {
        this.#prompt();
        this.#newest = randomBytes(16);
        return resultOf(this.#newest, salt, this.prfLength.create);
      },
      assertion: async (salt, credId = this.#newest) => {
        this.#prompt();
        if (!credId) throw new PlatformError("aborted", "cancelled");
        return resultOf(credId, salt, this.prfLength.assertion);
      },
    },
    biometrics: {
      possible: async () => true,
      enrol: async () => this.#prompt() && b64u(randomBytes(16)),
      verify: async () => this.#prompt(),
    },
    vault: {
      put: async (name, text) => {
        this.#useRing();
        this.inVault.set(name, text);
        return true;
      },
      all: async () => {
        this.#useRing();
        return [...this.inVault.values()];
      },
      remove: async (name) => {
        this.#useRing();
        this.inVault.delete(name);
      },
    },
  };

  #useRing(): void {
    if (this.ringIsClosed) throw new PlatformError("denied", "the key ring is closed");
  }

  #prompt(): true {
    this.prompts++;
    if (this.refuses) throw new PlatformError("aborted", "cancelled");
    return true;
  }
}

function resultOf(credId: Uint8Array, salt: Uint8Array, length: number) {
  const prf = length > 0 ? hmacSha256(credId, salt).subarray(0, length) : undefined;
  return { credId, prf, isOnlyHere: false };
}

interface Authenticator {
  /** Whether its user passes the check. */
  passes(isUserVerified: boolean): Promise<unknown>;
  unplug(): Promise<unknown>;
}

/**
 * Gives a window a built-in authenticator with PRF, whose user passes its check until told otherwise. A passkey manager has copies of what
 * it makes, unless told otherwise.
 */
export async function addAuthenticator(page: Page, { isSynced = true } = {}): Promise<Authenticator> {
  const session = await page.context().newCDPSession(page);
  await session.send("WebAuthn.enable");
  const { authenticatorId } = await session.send("WebAuthn.addVirtualAuthenticator", {
    options: {
      protocol: "ctap2",
      ctap2Version: "ctap2_1",
      transport: "internal",
      hasResidentKey: true,
      hasUserVerification: true,
      isUserVerified: true,
      hasPrf: true,
      defaultBackupEligibility: isSynced,
      defaultBackupState: isSynced,
    },
  });
  // Only the answer's flag: a check that really fails uses up the authenticator's tries for good.
  return {
    passes: (passes) =>
      session.send("WebAuthn.setResponseOverrideBits", { authenticatorId, isBadUV: !passes }),
    unplug: () => session.send("WebAuthn.removeVirtualAuthenticator", { authenticatorId }),
  };
}

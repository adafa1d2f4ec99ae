/**
 * Passkeys with the PRF extension, which gives the same secret for the same salt. A prompt that the user closes fails
 * with "aborted", and so does one that finds no passkey: a browser doesn't tell the two apart.
 */
export interface Passkeys {
  supported(): Promise<boolean>;
  create(salt: Uint8Array, userName: string): Promise<PasskeyResult>;
  /** Any passkey of this application, unless `allow` names one. */
  assertion(salt: Uint8Array, allow?: Uint8Array): Promise<PasskeyResult>;
}

export interface PasskeyResult {
  readonly credId: Uint8Array;
  /** Some providers give none, and some only on an assertion. */
  readonly prf: Uint8Array | undefined;
  /** No passkey manager has a copy elsewhere. */
  readonly isOnlyHere: boolean;
}

/** The computer's own check of its user. The system decides whether that is a face, a finger or its passcode. */
export interface Biometrics {
  possible(): Promise<boolean>;
  /** Checks the user, and gives the key by which `verify` knows this computer's check again. Empty when it isn't them. */
  enrol(prompt: OwnPrompt): Promise<string>;
  /** Checks the user. Fails with "aborted" when they close the prompt. */
  verify(key: string, prompt: OwnPrompt): Promise<boolean>;
}

/** What the window asks for where the system has no prompt of its own. */
export interface OwnPrompt {
  readonly cancelled: AbortSignal;
  /** Shows that a finger is waited for. */
  show(): void;
  /** It was somebody else's, and another one is waited for. */
  missed(): void;
}

/** Texts in the system's key ring, where they outlive Velmura's folder. Whoever uses this computer as the same user shares them. */
export interface Vault {
  /** False where there is no key ring. */
  put(name: string, text: string): Promise<boolean>;
  all(): Promise<readonly string[]>;
  /** Succeeds also when there is none of this name. */
  remove(name: string): Promise<void>;
}

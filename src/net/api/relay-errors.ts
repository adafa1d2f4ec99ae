/** What the relay refused. Callers log the message, and match some of them. */
export class RelayException extends Error {
  override readonly name: string = "RelayException";
}

/** The relay is in trouble, or has too much to do. That says nothing about what was asked. */
export class RelayBusy extends RelayException {}

/** It has no room left, and takes files again once whoever runs it has made some. */
export class RelayFull extends RelayBusy {}

/** Whether the relay has said no. Neither a lost answer nor a relay in trouble does. */
export function isRefusal(error: unknown): error is RelayException {
  return error instanceof RelayException && !(error instanceof RelayBusy);
}

/** The relay says that the account was deleted. */
export class RelayAccountGone extends RelayException {
  override message = "account_gone";

  constructor(
    /** By one of these, the device that did it is to be known. */
    readonly proofs: readonly unknown[] = [],
  ) {
    super();
  }
}

/** A peer's account that isn't there, or no longer. */
export class AccountGoneException extends RelayException {
  override message = 'fetchBundle failed (404): {"error":"account_not_found"}';
}

/** Another relay has the account now. */
export class RelayAccountMoved extends RelayException {
  constructor(readonly endpoint: string) {
    super(`account_moved:${endpoint}`);
  }
}

export class RelayAlreadyRegistered extends RelayException {
  override message = "identity already registered";
}

export class RelayBetaFull extends RelayException {
  override message = "beta_full";

  constructor(
    /** How many accounts the relay takes. */
    readonly cap: number,
  ) {
    super();
  }
}

export class RelayDesktopSignupClosed extends RelayException {
  override message = "desktop_signup_closed";
}

export class RelayRegionUnavailable extends RelayException {
  override message = "region_unavailable";
}

/** The account moved to new recovery words, and these open nothing any more. */
export class RelayIdentityRotated extends RelayException {
  override message = "identity_rotated";
}

/** The account has moved to new words, and this device has none and has yet to get the new keys. */
export class RelayKeysOutdated extends RelayException {
  override message = "keys_outdated";
}

export class RelayNoSigningKey extends RelayException {
  override message = "login unavailable (409)";
}

export class RelayNotRegistered extends RelayException {
  override message = "login unavailable (404)";

  constructor(
    /** An account is moving to these words, and has them from then on. */
    readonly opensAt?: number,
  ) {
    super();
  }
}

/** The account doesn't have this linked device in its list. */
export class RelayDeviceUnlisted extends RelayException {
  override message = "device_unlisted";

  constructor(
    /** Only with this very code is it the relay's word. */
    readonly code?: string,
  ) {
    super();
  }
}

/** Another device has taken this one off the account. */
export class RelayDeviceRemoved extends RelayException {
  override message = "device_removed";
}

/** The account's token is invalid or missing. */
export class RelayUnauthorized extends RelayException {
  override message = "unauthorized";
}

export class RelayCertRefused extends RelayException {
  constructor(readonly code: string) {
    super(code);
  }
}

/** Somebody has answered the device that asked to join, or it gave up. */
export class RelayDeviceRequestGone extends RelayException {
  override message = "no_request";
}

export class RelayOldBackupsNotYet extends RelayException {
  override message = "not_yet";

  constructor(readonly availableAt: number | undefined) {
    super();
  }
}

export class RelayRotationRefused extends RelayException {
  constructor(
    readonly code: string,
    /** Until then no other attempt is taken. */
    readonly until: number | undefined,
  ) {
    super(code);
  }
}

export class RelayTooLarge extends RelayException {
  override message = "too_large";

  constructor(
    /** The largest size that the relay takes, when it says so. */
    readonly maxBytes: number | undefined,
  ) {
    super();
  }
}

/** An upload in parts has to begin anew. */
export class RelayUploadGone extends RelayException {}

/** Another device was faster to leave something under this link. */
export class ProvisionTaken extends Error {
  override readonly name = "ProvisionTaken";
}

/** The relay doesn't verify this phone number now. */
export class InVerifyRefused extends Error {
  override readonly name = "InVerifyRefused";

  constructor(readonly error: string) {
    super(error);
  }

  override toString(): string {
    return `${this.name}(${this.error})`;
  }
}

/** The relay signs no more phone numbers for this account today. */
export class DiscoveryBudget extends Error {
  override readonly name = "DiscoveryBudget";
  constructor(readonly perDay: number) {
    super(`DiscoveryBudget(${perDay}/day)`);
  }
}

/** Its message is a short code: "no_key", "beacons 500", "no_permission". */
export class DiscoveryError extends Error {
  override readonly name = "DiscoveryError";
}

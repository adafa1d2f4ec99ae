import { asInteger, readTime } from "#core/json.ts";
import type { Reply } from "../exchange.ts";
import { RelayDeviceRemoved, RelayException } from "./relay-errors.ts";

/** The account waits now until a new PIN can be chosen without the old one. */
export class RelayPinResetStarted extends RelayException {
  override message = "reset_started";

  constructor(readonly resetDueAt: number | undefined) {
    super();
  }
}

export class RelayPinRequired extends RelayException {
  override message = "pin_required";
}

export class RelayPinWrong extends RelayException {
  override message = "pin_wrong";

  constructor(readonly triesLeft: number) {
    super();
  }
}

export class RelayPinLocked extends RelayException {
  override message = "pin_locked";

  constructor(readonly until: number | undefined) {
    super();
  }
}

export class RelayPinResetNotDue extends RelayException {
  override message = "reset_not_due";

  constructor(readonly resetDueAt: number | undefined) {
    super();
  }
}

export class RelayPinNoReset extends RelayException {
  override message = "no_reset";
}

/** A device that has just joined may not decide about the account. */
export class RelayDeviceTooNew extends RelayException {
  override message = "device_too_new";

  constructor(
    /** Seconds until it may. */
    readonly settlesIn: number,
  ) {
    super();
  }
}

/** The device didn't prove which one it is. */
export class RelayDeviceAuthRequired extends RelayException {
  override message = "device_auth_required";
}

export class RelayDeviceBlocked extends RelayException {
  override message = "device_blocked";
}

export class RelayPinNoRecovery extends RelayException {
  override message = "no_recovery";
}

/** It joined only after the PIN was reset. */
export class RelayDeviceAfterReset extends RelayException {
  override message = "device_after_reset";
}

/** What the relay says about the PIN, or about this device's right to decide; nothing for any other answer. */
export function pinError({ status, json = {} }: Reply): RelayException | undefined {
  const { error, reset_due_at: dueAt, until, tries_left: triesLeft, settles_in: settlesIn } = json;
  if (status === 202 && (dueAt ?? undefined) !== undefined) return new RelayPinResetStarted(readTime(dueAt));
  switch (error) {
    case "pin_required":
      return new RelayPinRequired();
    case "pin_wrong":
      return new RelayPinWrong(asInteger(triesLeft) ?? 0);
    case "pin_locked":
      return new RelayPinLocked(readTime(until));
    case "reset_not_due":
      return new RelayPinResetNotDue(readTime(dueAt));
    case "no_reset":
      return new RelayPinNoReset();
    case "device_too_new":
      return new RelayDeviceTooNew(asInteger(settlesIn) ?? 0);
    case "device_auth_required":
      return new RelayDeviceAuthRequired();
    case "device_blocked":
      return new RelayDeviceBlocked();
    case "device_removed":
      return new RelayDeviceRemoved();
    case "no_recovery":
      return new RelayPinNoRecovery();
    case "device_after_reset":
      return new RelayDeviceAfterReset();
    case "bad_pin":
    case "bad_new_pin":
      return new RelayException("pin_invalid");
    default:
      return undefined;
  }
}

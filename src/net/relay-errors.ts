/** What the relay refused. Callers log the message, and match some of them. */
export class RelayException extends Error {
  override readonly name: string = "RelayException";
}

export class RelayTooLarge extends RelayException {
  constructor(
    /** The largest size that the relay takes, when it says so. */
    readonly maxBytes: number | undefined,
  ) {
    super("too_large");
  }
}

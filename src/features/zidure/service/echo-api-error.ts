/** The public service has refused. Trouble on the way to it is no `EchoApiError`. */
export class EchoApiError extends Error {
  override readonly name = "EchoApiError";
  constructor(
    /** The service's own word, such as "muted", else the name of the call and the status. */
    readonly code: string,
    /** 0 when nothing was asked. */
    readonly status: number,
  ) {
    super(`EchoApiError(${code}, ${status})`);
  }
}

/** Before there is a token for the relay, nothing can be asked that costs one. */
export const notConnected = () => new EchoApiError("offline", 0);

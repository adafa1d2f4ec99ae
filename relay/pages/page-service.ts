const usual: Readonly<Record<string, string>> = {
  rate_limited: "That was too often. Wait a minute, then try again.",
};

/** A refusal of the relay's, in words. */
export class PageError extends Error {
  constructor(
    readonly code: string,
    reason = "Could not reach the relay. Try again.",
  ) {
    super(reason);
  }
}

/** Asks the relay for a page. One that a phone has let in is known by its token. */
export class PageService {
  token = "";

  constructor(
    private readonly path: string,
    /** What people read of a refusal, by its code. */
    private readonly reasons: Readonly<Record<string, string>>,
    /** The header that has the token. Pages of other origins can't send it. */
    private readonly header?: string,
  ) {}

  async ask<Answer>(method: "GET" | "POST" | "DELETE", path: string, body?: object): Promise<Answer> {
    const reply = await fetch(`${this.path}${path}`, {
      method,
      headers: { "content-type": "application/json", ...(this.header && { [this.header]: this.token }) },
      ...(body && { body: JSON.stringify(body) }),
    }).catch(() => undefined);
    const answer = await reply?.json().catch(() => undefined);
    if (reply?.ok && answer) return answer;
    const code = String(answer?.error ?? "");
    throw new PageError(code, new Map(Object.entries({ ...usual, ...this.reasons })).get(code));
  }
}

const reasons: Readonly<Record<string, string>> = {
  org_suspended: "This organisation is paused.",
  not_member: "That person is not in the organisation any more.",
  rate_limited: "That was too often. Wait a minute, then try again.",
  too_many_codes: "Too many codes wait to be used.",
};

export class PortalError extends Error {
  constructor(readonly code: string) {
    super(reasons[code] ?? "Could not reach the relay. Try again.");
  }
}

/** Asks the relay for this page. The token is in memory alone, so whoever reloads the page signs in anew. */
export class Service {
  #token = "";

  async signIn(pub: string): Promise<void> {
    this.#token = "";
    const { token } = await this.ask<{ token: string }>("POST", "", { pub });
    this.#token = token;
  }

  async ask<Answer>(method: "GET" | "POST" | "DELETE", path: string, body?: object): Promise<Answer> {
    const reply = await fetch(`/api/portal${path}`, {
      method,
      headers: { "content-type": "application/json", "x-velmura-portal": this.#token },
      ...(body && { body: JSON.stringify(body) }),
    }).catch(() => undefined);
    const answer = await reply?.json().catch(() => undefined);
    if (!reply?.ok || !answer) throw new PortalError(answer?.error ?? "");
    return answer;
  }
}

import type { RequestClient } from "#net/exchange.ts";
import type { HttpAnswer, HttpRequest } from "#platform/platform.ts";

/**
 * Follows the public service to another origin, when the relay's own host says with a 421 that it has moved there. What was
 * asked is asked once more there, unless it carries the account's token or is an upload: those fail, and come again.
 */
export function movedClient(
  client: RequestClient,
  relayUrl: () => string,
  onMoved: (origin: string) => void,
): RequestClient {
  return {
    async send(request: HttpRequest): Promise<HttpAnswer> {
      const answer = await client.send(request);
      const moved = answer.status === 421 ? homeOf(answer.headers["x-velmura-echo-origin"]) : undefined;
      const asked = new URL(request.url);
      if (!moved || asked.host !== hostOf(relayUrl()) || moved.hostname === asked.hostname) return answer;
      onMoved(moved.origin);
      if (!canBeRepeated(request)) return answer;
      await answer.close();
      return client.send({ ...request, url: moved.origin + asked.pathname + asked.search });
    },
  };
}

/** The origin that a header names; nothing unless it is that and nothing more. */
export function homeOf(text = ""): URL | undefined {
  if (!text.startsWith("https://") || !URL.canParse(text)) return undefined;
  const url = new URL(text);
  const isBare = !url.username && !url.password && url.pathname === "/" && !/[?#]/.test(text);
  return isBare && url.hostname ? url : undefined;
}

function canBeRepeated({ file, headers = {}, onSent }: HttpRequest): boolean {
  const isForm = headers["content-type"]?.startsWith("multipart/") ?? false;
  const hasToken = Object.keys(headers).some((name) => name.toLowerCase() === "authorization");
  return !file && !onSent && !isForm && !hasToken;
}

function hostOf(url: string): string {
  return URL.canParse(url) ? new URL(url).host : "";
}

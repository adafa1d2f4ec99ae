import type { Http, HttpRequest, Platform } from "#platform/platform.ts";

/** The machine as a place's destination gets it: what it still sends or fetches ends with the account. */
export function untilEnded(platform: Platform, signal: AbortSignal): Platform {
  const { http } = platform;
  const sending = (by: Pick<Http, "send">) => (request: HttpRequest) => by.send({ ...request, signal });
  const ending: Http = {
    send: sending(http),
    webSocket: (request) => http.webSocket({ ...request, signal }),
    client: async (how) => {
      const client = await http.client(how);
      return {
        send: sending(client),
        webSocket: (request) => client.webSocket({ ...request, signal }),
        close: () => client.close(),
      };
    },
  };
  return new Proxy(platform, {
    get: (target, name) => (name === "http" ? ending : Reflect.get(target, name)),
  });
}

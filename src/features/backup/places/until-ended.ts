/*
 * Wraps a platform so that what is sent or opened through it carries an abort signal given by the
 * caller. Its http, net and servers parts are replaced by wrappers that add the signal to each
 * request or target and pass the rest on. Other names reach the platform through a proxy.
 */
import type { Http, HttpRequest, Net, OwnServers, Platform } from "#platform/platform.ts";

/** The machine as a place's destination gets it: whatever it still sends or fetches ends with the account. */
export function untilEnded(platform: Platform, signal: AbortSignal): Platform {
  const parts: Pick<Platform, "http" | "net" | "servers"> = {
    http: endingHttp(platform.http, signal),
    net: endingNet(platform.net, signal),
    servers: endingServers(platform.servers, signal),
  };
  // Object.hasOwn keeps inherited names such as toString from being answered by parts. Reflect.get
  // runs without the proxy as receiver, so the platform's getters see the platform itself as this.
  return new Proxy(platform, {
    get: (target, name) => Reflect.get(Object.hasOwn(parts, name) ? parts : target, name),
  });
}

function endingHttp(http: Http, signal: AbortSignal): Http {
  // A request with its own signal ends with whichever fires first. The spread makes a copy, so the
  // caller's request keeps its own signal.
  const sending = (by: Pick<Http, "send">) => (request: HttpRequest) =>
    by.send({ ...request, signal: request.signal ? AbortSignal.any([request.signal, signal]) : signal });
  return {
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
}

function endingNet(net: Net, until: AbortSignal): Net {
  return {
    dial: (to) => net.dial({ ...to, until }),
    lookUp: (host) => net.lookUp(host),
    connect: (to) => net.connect(to),
    listen: () => net.listen(),
    interfaces: () => net.interfaces(),
    isMetered: () => net.isMetered(),
    follow: (tell, end) => net.follow(tell, end),
    ownRelay: () => net.ownRelay(),
  };
}

function endingServers(servers: OwnServers, until: AbortSignal): OwnServers {
  return {
    sftp: (to) => servers.sftp({ ...to, until }),
    mail: (letter) => servers.mail({ ...letter, until }),
  };
}

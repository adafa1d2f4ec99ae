import { type Http, type HttpClient, type Platform, PlatformError } from "#platform/platform.ts";

/**
 * What becomes of each part of the machine in the quiet session. A part is "replaced" when it reaches the network, keeps
 * something, or shows something outside the window; `stand-ins.ts` then has to say what takes its place.
 */
const parts = {
  can: "same",
  device: "same",
  clock: "same",
  files: "replaced",
  exports: "same",
  backupFolders: "replaced",
  streams: "same",
  secrets: "replaced",
  vault: "replaced",
  passkeys: "same",
  biometrics: "same",
  http: "replaced",
  net: "replaced",
  servers: "replaced",
  jobs: "replaced",
  seals: "same",
  archives: "replaced",
  tasks: "replaced",
  installer: "replaced",
  notices: "replaced",
  doNotDisturb: "same",
  contacts: "replaced",
  background: "replaced",
  desk: "same",
  pictures: "same",
  codeReader: "same",
  facePhotos: "same",
  videos: "same",
  safetyRunner: "same",
  telephony: "same",
  speech: "same",
  checkout: "replaced",
  microphone: "same",
  speaker: "same",
  cameras: "same",
  rtc: "replaced",
  locator: "same",
  power: "same",
  front: "same",
  display: "same",
  // Links wait in `DeepLinks`. Without the real keys, neither the real history nor the rows can be opened.
  deepLinks: "same",
  handedFiles: "replaced",
  messageStore: "same",
  rowFile: "same",
  log: "replaced",
  eventLog: "replaced",
} as const satisfies Record<keyof Platform, "same" | "replaced">;

type Name = keyof typeof parts;

export type StandIns = Pick<
  Platform,
  { [N in Name]: (typeof parts)[N] extends "replaced" ? N : never }[Name]
>;

/** Stands between the program and the machine, so that no feature has to know of the quiet session to be silent in it. */
export class QuietGate {
  /** The machine as the program gets it. */
  readonly platform: Platform;
  readonly #open: Partial<Platform>;
  #standIns: Partial<Platform> | undefined;
  /** Fires when the gate shuts, and ends whatever is still on the network. */
  #cut = new AbortController();

  constructor(
    /** The machine itself, for the switch alone. */
    readonly machine: Platform,
  ) {
    this.#open = { http: this.#cuttableHttp(machine.http) };
    const names = Object.keys(parts) as Name[];
    this.platform = Object.defineProperties(
      {},
      Object.fromEntries(names.map((name) => [name, this.#propertyOf(name)])),
    ) as never;
  }

  shut(standIns: StandIns): void {
    this.#standIns = standIns;
    this.#cut.abort();
  }

  open(): void {
    this.#standIns = undefined;
    this.#cut = new AbortController();
  }

  #partNow(name: Name): object | undefined {
    return this.#standIns?.[name] ?? this.#open[name] ?? this.machine[name];
  }

  /** Describes a part of the guarded machine. One that isn't there may still come, as a modem that is found late. */
  #propertyOf(name: Name): PropertyDescriptor {
    const value = this.#guarded(name);
    return {
      configurable: true,
      enumerable: true,
      ...(value ? { value, writable: true } : { get: () => this.#guarded(name) }),
    };
  }

  /** Looks the part up at each use, since its users keep what they were given. */
  #guarded(name: Name): object | undefined {
    const part = this.#partNow(name);
    if (typeof part === "function")
      return (...args: unknown[]) => Reflect.apply(this.#partNow(name) as typeof part, this.machine, args);
    if (!part || parts[name] === "same") return part;
    return new Proxy(part, {
      get: (_, key) => {
        const owner = this.#partNow(name) ?? part;
        const member: unknown = Reflect.get(owner, key);
        return typeof member === "function" ? member.bind(owner) : member;
      },
    });
  }

  #cuttableHttp(http: Http): Http {
    const orCut = (signal?: AbortSignal) => AbortSignal.any([this.#cut.signal, ...(signal ? [signal] : [])]);
    return {
      send: (request) => http.send({ ...request, signal: orCut(request.signal) }),
      webSocket: (request) => http.webSocket({ ...request, signal: orCut(request.signal) }),
      client: async (how) => this.clientWith(how),
    };
  }

  /** A client that loses its connections when the gate shuts, and works again once it is open. */
  clientWith(how: Parameters<Http["client"]>[0]): HttpClient {
    let opened: { client: Promise<HttpClient>; cut: AbortSignal } | undefined;
    let isClosed = false;
    const drop = async () => {
      const dropped = opened;
      opened = undefined;
      dropped?.cut.removeEventListener("abort", drop);
      // The host, and with it the client, may be gone already.
      await dropped?.client.then((client) => client.close()).catch(() => {});
    };
    const client = async () => {
      if (isClosed || this.#standIns) throw noNetwork();
      opened ??= { client: this.machine.http.client(how), cut: this.#cut.signal };
      opened.cut.addEventListener("abort", drop);
      return opened.client;
    };
    return {
      send: async (request) => (await client()).send(request),
      webSocket: async (request) => (await client()).webSocket(request),
      close() {
        isClosed = true;
        return drop();
      },
    };
  }
}

/** How a computer without a network fails. */
export function noNetwork(): PlatformError {
  return new PlatformError("lookup", "Failed host lookup");
}

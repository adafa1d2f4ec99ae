import type { EventEmitter } from "node:events";
import { connect, type Socket } from "node:net";
import type { BusType } from "@homebridge/dbus-native/lib/signature.js";
import { PlatformError } from "../../platform.ts";

/** A service that is started on demand answers its first call late. */
const usualPatience = 5000;

const bus = "org.freedesktop.DBus";
const signal = 4;

/** The user's own bus, or the one of the whole computer. */
export type Bus = "session" | "system";

export interface BusMessage {
  type?: number;
  sender?: string;
  destination?: string;
  path?: string;
  interface?: string;
  member?: string;
  signature?: string;
  body?: unknown[];
}

/** The part of the library that is used here. Its own types don't have it. */
interface Client {
  connection: EventEmitter;
  /** `this` has the answer's signature. */
  invoke(
    call: BusMessage,
    done: (this: BusMessage, error: { name: string; message: string } | null, ...answer: unknown[]) => void,
  ): void;
}

/** The socket of this bus, where the system has one. */
export function busPath(which: Bus, env: NodeJS.ProcessEnv): string | undefined {
  const address = which === "system" ? env.DBUS_SYSTEM_BUS_ADDRESS : env.DBUS_SESSION_BUS_ADDRESS;
  if (!address && which === "system") return "/run/dbus/system_bus_socket";
  if (!address) return env.XDG_RUNTIME_DIR && `${env.XDG_RUNTIME_DIR}/bus`;
  const [, kind, name] = /unix:(?:[^;]*,)?(path|abstract)=([^,;]+)/.exec(address) ?? [];
  return name && (kind === "abstract" ? "\0" : "") + decodeURIComponent(name);
}

/** One connection to a bus, which all of its services share. */
export class BusConnection {
  readonly #waiting = new Set<(error: Error) => void>();

  private constructor(
    private readonly socket: Socket,
    private readonly client: Client,
    private readonly typesOf: (signature: string) => BusType[],
  ) {
    socket.once("close", () => {
      for (const fail of this.#waiting) fail(new PlatformError("reset", "the bus has ended"));
    });
  }

  static async open(path: string): Promise<BusConnection> {
    const socket = connect(path);
    await new Promise((resolve, reject) => socket.once("connect", resolve).on("error", reject));
    socket.unref();
    const { default: typesOf } = await import("@homebridge/dbus-native/lib/signature.js");
    const library = (await import("@homebridge/dbus-native")).default as unknown as {
      createClient(how: { stream: Socket; authMethods: string[] }): Client;
    };
    const client = library.createClient({ stream: socket, authMethods: ["EXTERNAL"] });
    client.connection.on("error", () => socket.destroy()).setMaxListeners(0);
    return new BusConnection(socket, client, typesOf);
  }

  call(message: BusMessage, patience: number): Promise<unknown[]> {
    const { client, typesOf } = this;
    return new Promise<unknown[]>((resolve, reject) => {
      const settle = () => {
        clearTimeout(late);
        this.#waiting.delete(fail);
      };
      const fail = (error: Error) => {
        settle();
        reject(error);
      };
      const late = setTimeout(
        () => fail(new PlatformError("timeout", `${message.destination} didn't answer`)),
        patience,
      );
      this.#waiting.add(fail);
      if (this.socket.destroyed) return fail(new PlatformError("reset", "the bus has ended"));
      client.invoke({ ...message }, function (error, ...answer) {
        if (error) return fail(new PlatformError("not-available", `${error.name}: ${error.message}`));
        settle();
        resolve(plain(typesOf(this.signature ?? ""), answer));
      });
    });
  }

  /** `take` is given every signal that arrives, and `ended` is told when none can any more. Returns a function that ends it. */
  hear(take: (message: BusMessage) => void, ended: () => void): () => void {
    const heard = (message: BusMessage) => {
      if (message.type !== signal) return;
      take({ ...message, body: plain(this.typesOf(message.signature ?? ""), message.body ?? []) });
    };
    this.client.connection.on("message", heard);
    this.socket.once("close", ended);
    return () => {
      this.client.connection.off("message", heard);
      this.socket.off("close", ended);
    };
  }

  whenClosed(tell: () => void): void {
    if (this.socket.destroyed) tell();
    else this.socket.once("close", tell);
  }

  close(): void {
    this.socket.destroy();
  }
}

/**
 * An object of a service. Its members are those of the interface that is named like the service; others are named in full, as
 * "org.freedesktop.DBus.Peer.Ping". Each call fails unless it is answered in time.
 */
export class BusObject {
  constructor(
    private readonly open: () => Promise<BusConnection>,
    private readonly service: string,
    private readonly path: string,
    private readonly patience = usualPatience,
  ) {}

  async get(property: string): Promise<unknown> {
    const { interface: from, member } = this.#named(property);
    const [value] = await this.call("org.freedesktop.DBus.Properties.Get", "ss", from, member);
    return value;
  }

  /** Gives the values of the answer: dictionaries as maps, and a list of bytes as a buffer. */
  async call(member: string, signature?: string, ...values: unknown[]): Promise<unknown[]> {
    const to = { destination: this.service, path: this.path, ...this.#named(member) };
    const connection = await this.open();
    return connection.call({ ...to, ...(signature && { signature, body: values }) }, this.patience);
  }

  /**
   * `take` is given the values of each such signal, until the service or the bus ends: then `ended` is told, once. Nobody else on
   * the bus can send one in the service's name. Returns a function that ends it earlier.
   */
  async follow(
    member: string,
    take: (...values: unknown[]) => void,
    ended: () => void = () => {},
  ): Promise<() => void> {
    const { path, service } = this;
    const wanted = this.#named(member);
    let owner: unknown;
    const connection = await this.open();
    const daemon = new BusObject(async () => connection, bus, "/org/freedesktop/DBus", this.patience);
    const hear = ({ sender, body = [], ...message }: BusMessage) => {
      if (sender === bus && message.member === "NameOwnerChanged" && body[0] === service) {
        owner = body[2];
        if (!body[1]) return;
        stopAll();
        ended();
      } else if (
        sender === owner &&
        message.path === path &&
        message.interface === wanted.interface &&
        message.member === wanted.member
      )
        take(...body);
    };
    const stop = connection.hear(hear, ended);
    const rules = [
      `type='signal',sender='${service}',path='${path}',interface='${wanted.interface}',member='${wanted.member}'`,
      `type='signal',sender='${bus}',member='NameOwnerChanged',arg0='${service}'`,
    ];
    const stopAll = () => {
      stop();
      for (const rule of rules) daemon.call("RemoveMatch", "s", rule).catch(() => {});
    };
    try {
      for (const rule of rules) await daemon.call("AddMatch", "s", rule);
      // A service that isn't running yet has no owner.
      const [now] = await daemon.call("GetNameOwner", "s", service).catch(() => []);
      owner ??= now;
      return stopAll;
    } catch (error) {
      stopAll();
      throw error;
    }
  }

  #named(member: string): { interface: string; member: string } {
    const dot = member.lastIndexOf(".");
    return dot < 0
      ? { interface: this.service, member }
      : { interface: member.slice(0, dot), member: member.slice(dot + 1) };
  }
}

/** The library gives a variant as its type beside a list of one value, and a dictionary as a list of pairs. */
function plain(types: readonly BusType[], values: readonly unknown[]): unknown[] {
  return types.map((type, index) => plainOne(type, values[index]));
}

function plainOne({ type, child }: BusType, value: unknown): unknown {
  const [inner] = child;
  if (type === "v") {
    const [types, held] = value as [BusType[], unknown[]];
    return plain(types, held)[0];
  }
  if (type === "(" || type === "{") return plain(child, value as unknown[]);
  if (type !== "a" || !inner || !Array.isArray(value)) return value;
  const all = value.map((one) => plainOne(inner, one));
  return inner.type === "{" ? new Map(all as [unknown, unknown][]) : all;
}

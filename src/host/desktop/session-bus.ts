import type { EventEmitter } from "node:events";
import { connect, type Socket } from "node:net";
import { PlatformError } from "#platform/platform.ts";

/** A service that is started on demand answers its first call late. */
const patience = 5000;

export interface BusMessage {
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
  invoke(call: BusMessage, done: (error: { message: string } | null, answer: unknown) => void): void;
}

/** The socket of the user's session bus, where the system has one. */
export function sessionBusPath(env = process.env): string | undefined {
  const address = env.DBUS_SESSION_BUS_ADDRESS;
  if (!address) return env.XDG_RUNTIME_DIR && `${env.XDG_RUNTIME_DIR}/bus`;
  const [, kind, name] = /unix:(?:[^;]*,)?(path|abstract)=([^,;]+)/.exec(address) ?? [];
  return name && (kind === "abstract" ? "\0" : "") + decodeURIComponent(name);
}

/** One connection to D-Bus. */
export class SessionBus {
  private constructor(
    private readonly socket: Socket,
    private readonly client: Client,
  ) {}

  /** `heard` is given every message that arrives. */
  static async open(
    path: string,
    heard: (message: BusMessage) => void,
    closed: () => void,
  ): Promise<SessionBus> {
    const socket = connect(path);
    await new Promise((resolve, reject) => socket.once("connect", resolve).on("error", reject));
    socket.unref().once("close", closed);
    const library = (await import("@homebridge/dbus-native")).default as unknown as {
      createClient(how: { stream: Socket; authMethods: string[] }): Client;
    };
    const client = library.createClient({ stream: socket, authMethods: ["EXTERNAL"] });
    client.connection.on("message", heard).on("error", () => socket.destroy());
    return new SessionBus(socket, client);
  }

  /** Gives the first value of the answer. */
  call(message: BusMessage): Promise<unknown> {
    return new Promise((resolve, reject) => {
      const late = setTimeout(
        () => reject(new PlatformError("timeout", "the desktop didn't answer")),
        patience,
      );
      this.client.invoke({ ...message }, (error, answer) => {
        clearTimeout(late);
        if (error) reject(new PlatformError("not-available", error.message));
        else resolve(answer);
      });
    });
  }

  /** Asks for the signals that fit this rule. */
  async hear(rule: string): Promise<void> {
    const bus = "org.freedesktop.DBus";
    const to = { destination: bus, path: "/org/freedesktop/DBus", interface: bus };
    await this.call({ ...to, member: "AddMatch", signature: "s", body: [`type='signal',${rule}`] });
  }

  close(): void {
    this.socket.destroy();
  }
}

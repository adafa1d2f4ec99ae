import { once } from "node:events";
import { mkdir } from "node:fs/promises";
import { createRequire } from "node:module";
import { createServer, type Socket } from "node:net";
import { join } from "node:path";
import type { Bus, BusMessage } from "#platform/node/desktop/bus.ts";
import { Desktop as UserDesktop } from "#platform/node/desktop/desktop.ts";
import type { Machine } from "#platform/node/desktop/machine.ts";

interface Message extends BusMessage {
  type: number;
  serial: number;
  replySerial?: number;
  errorName?: string;
}

/** The values are as the library has them: a variant is a list of its type and a list of its value. */
type Typed = readonly [signature: string, ...values: unknown[]];
type Method = (given: unknown[], path: string) => Typed | undefined | Promise<Typed | undefined>;
/**
 * By interface and member. A property is its type and its value, or a function that gives them, and a method that fails answers with
 * an error.
 */
export type Services = Record<string, Record<string, Typed | Method>>;

const wire: {
  marshall(message: Message): Buffer;
  unmarshalMessages(stream: Socket, take: (message: Message) => void, options: object): void;
} = createRequire(import.meta.url)("@homebridge/dbus-native/lib/message.js");

const answer = 2;
const refusal = 3;
const signal = 4;
const daemon = "org.freedesktop.DBus";
/** By which the bus knows whoever has the services. */
const nobody = "";
const player = ":1.2";
const notifications = "org.freedesktop.Notifications";
const place = "/org/freedesktop/Notifications";

/** As a method: a service that never answers. */
export const hangs: Method = () => new Promise(() => {});

/** A bus with the services of a table on it. */
class PlayedBus {
  /** Nobody gets an answer, not even to a greeting. */
  isFrozen = false;
  readonly #clients = new Set<Socket>();
  readonly #server = createServer((socket) => {
    // Whoever hangs up while being greeted is gone.
    this.#greet(socket).catch(() => socket.destroy());
  });
  #serial = 0;

  constructor(readonly services: Services) {}

  /** How many connections it has. */
  get size(): number {
    return this.#clients.size;
  }

  async listen(path: string): Promise<void> {
    await once(this.#server.listen(path), "listening");
  }

  /** Sends a signal: "org.example.Interface.Member". */
  tell(name: string, path: string, signature: string, ...body: unknown[]): void {
    const dot = name.lastIndexOf(".");
    const from = { path, interface: name.slice(0, dot), member: name.slice(dot + 1) };
    const sender = from.interface === daemon ? daemon : player;
    const message = { type: signal, serial: ++this.#serial, sender, ...from, signature, body };
    for (const client of this.#clients) client.write(wire.marshall(message));
  }

  /** The service of this name starts. */
  begin(name: string): void {
    this.tell(`${daemon}.NameOwnerChanged`, "/", "sss", name, nobody, player);
  }

  stop(): void {
    for (const client of this.#clients) client.destroy();
    this.#server.close();
  }

  async #greet(socket: Socket): Promise<void> {
    this.#clients.add(socket);
    socket.on("error", () => {}).once("close", () => this.#clients.delete(socket));
    if (this.isFrozen) return;
    const read = async (ending: string) => {
      for (let text = ""; !text.endsWith(ending); ) {
        const byte: Buffer | null = socket.read(1);
        if (byte) text += byte;
        else await once(socket, "readable");
      }
    };
    await read("\r\n");
    socket.write("OK 0\r\n");
    await read("BEGIN\r\n");
    const take = async (call: Message) => {
      const reply = await this.#answer(call).then(
        ([signature, ...body]) => ({ type: answer, signature, body }),
        ({ message }: Error) => ({ type: refusal, errorName: message, signature: "s", body: [message] }),
      );
      const { serial: replySerial } = call;
      socket.write(wire.marshall({ ...reply, serial: ++this.#serial, sender: player, replySerial }));
    };
    wire.unmarshalMessages(socket, take, {});
    socket.emit("readable");
  }

  async #answer({ interface: from = "", member = "", path = "", body = [] }: Message): Promise<Typed> {
    if (member === "Hello") return ["s", ":1.1"];
    if (member === "AddMatch" || member === "RemoveMatch") return [""];
    const has = (name: string) => Object.keys(this.services).some((one) => one.startsWith(name));
    if (member === "GetNameOwner" && has(String(body[0]))) return ["s", player];
    if (member === "Get") {
      const property = this.services[String(body[0])]?.[String(body[1])];
      const value = typeof property === "function" ? await property([], path) : property;
      if (value) return ["v", value];
    }
    const method = this.services[from]?.[member];
    if (typeof method !== "function") throw new Error(`${daemon}.Error.ServiceUnknown`);
    return (await method(body, path)) ?? [""];
  }
}

/**
 * The desktop in the home of a phone, or of a window's Velmura, which lies in this folder. It has a notification service, whose
 * notices the test sees and taps, and on either bus what the test puts there.
 */
export class Desktop {
  /** "title: body" by their numbers. */
  readonly shown = new Map<number, string>();
  /** What the last one told the desktop to go by. */
  hints: Record<string, unknown> = {};
  /** Called with each notice as it comes. */
  onShown = () => {};
  /** As where the service is started on demand: the bus announces it when it is next asked something. */
  asleep = false;
  /** Whether the user doesn't want to be disturbed. Only some desktops tell. */
  isQuiet: boolean | undefined;
  readonly session: PlayedBus;
  readonly system: PlayedBus;
  #last = 0;

  private constructor(
    /** As a program in that home has it. */
    readonly machine: Machine,
    { session, system }: Partial<Record<Bus, Services>>,
  ) {
    this.session = new PlayedBus({ [notifications]: this.#notifications, ...session });
    this.system = new PlayedBus({ ...system });
  }

  static async start(folder: string, services: Partial<Record<Bus, Services>> = {}): Promise<Desktop> {
    const home = join(folder, "home");
    await mkdir(home, { recursive: true });
    const desktop = new Desktop(UserDesktop.within(home).machine, services);
    await desktop.session.listen(join(home, "session-bus"));
    await desktop.system.listen(join(home, "system-bus"));
    return desktop;
  }

  get texts(): string[] {
    return [...this.shown.values()];
  }

  /** Taps the oldest, or one of its buttons. */
  tap(action = "default"): void {
    const [number] = this.shown.keys();
    this.session.tell(`${notifications}.ActionInvoked`, place, "us", number, action);
  }

  /** The user wipes them all away. */
  dismiss(): void {
    for (const number of this.shown.keys())
      this.session.tell(`${notifications}.NotificationClosed`, place, "uu", number, 2);
    this.shown.clear();
  }

  stop(): void {
    this.session.stop();
    this.system.stop();
  }

  get #notifications(): Services[string] {
    return {
      GetCapabilities: () => {
        if (this.asleep) this.session.begin(notifications);
        this.asleep = false;
        return ["as", ["actions", "body", "body-markup"]];
      },
      Inhibited: () => (this.isQuiet === undefined ? undefined : ["b", this.isQuiet]),
      CloseNotification: ([number]) => {
        this.shown.delete(Number(number));
        return undefined;
      },
      Notify: (given) => {
        const number = Number(given[1]) || ++this.#last;
        this.shown.set(number, `${given[3]}: ${given[4]}`);
        const hints = given[6] as [name: string, value: [type: unknown, value: [unknown]]][];
        this.hints = Object.fromEntries(hints.map(([name, [, [value]]]) => [name, value]));
        this.onShown();
        return ["u", number];
      },
    };
  }
}

import { once } from "node:events";
import { createRequire } from "node:module";
import { createServer, type Socket } from "node:net";
import { join } from "node:path";
import type { BusMessage } from "#host/desktop/session-bus.ts";

type Message = BusMessage & { type: number; serial: number; replySerial?: number };

const wire: {
  marshall(message: Message): Buffer;
  unmarshalMessages(stream: Socket, take: (message: Message) => void, options: object): void;
} = createRequire(import.meta.url)("@homebridge/dbus-native/lib/message.js");

const [answer, signal] = [2, 4];

/** A session bus with nothing on it but a notification service, whose notices the test sees and taps. */
export class Desktop {
  /** "title: body" by their numbers. */
  readonly shown = new Map<number, string>();
  /** What the last one told the desktop to go by. */
  hints: Record<string, unknown> = {};
  /** Called with each notice as it comes. */
  onShown = () => {};
  /** As where the service is started on demand: the bus announces it when it is next asked something. */
  asleep = false;
  readonly #clients = new Set<Socket>();
  readonly #server = createServer((socket) => this.#greet(socket));
  #serial = 0;

  private constructor(readonly path: string) {}

  static async start(folder: string): Promise<Desktop> {
    const desktop = new Desktop(join(folder, "bus"));
    await once(desktop.#server.listen(desktop.path), "listening");
    return desktop;
  }

  get texts(): string[] {
    return [...this.shown.values()];
  }

  /** Taps the oldest, or one of its buttons. */
  tap(action = "default"): void {
    const [number] = this.shown.keys();
    this.#signal("ActionInvoked", "us", [number, action]);
  }

  /** The user wipes them all away. */
  dismiss(): void {
    for (const number of this.shown.keys()) this.#signal("NotificationClosed", "uu", [number, 2]);
    this.shown.clear();
  }

  stop(): void {
    for (const client of this.#clients) client.destroy();
    this.#server.close();
  }

  #signal(member: string, signature: string, body: unknown[]): void {
    const from = { path: "/org/freedesktop/Notifications", interface: "org.freedesktop.Notifications" };
    const message = { type: signal, serial: ++this.#serial, ...from, member, signature, body };
    for (const client of this.#clients) client.write(wire.marshall(message));
  }

  async #greet(socket: Socket): Promise<void> {
    socket.on("error", () => {}).once("close", () => this.#clients.delete(socket));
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
    this.#clients.add(socket);
    const take = (call: Message) => {
      const reply = { type: answer, serial: ++this.#serial, replySerial: call.serial, ...this.#answer(call) };
      socket.write(wire.marshall(reply));
    };
    wire.unmarshalMessages(socket, take, {});
    socket.emit("readable");
  }

  #answer({ member, body = [] }: Message): BusMessage {
    if (member === "Hello") return { signature: "s", body: [":1.1"] };
    if (member === "GetCapabilities" && this.asleep) {
      this.asleep = false;
      this.#signal("NameOwnerChanged", "sss", ["org.freedesktop.Notifications", "", ":1.2"]);
    }
    if (member === "GetCapabilities") return { signature: "as", body: [["actions", "body", "body-markup"]] };
    if (member === "CloseNotification") this.shown.delete(Number(body[0]));
    if (member !== "Notify") return {};
    const number = Number(body[1]) || this.#serial;
    this.shown.set(number, `${body[3]}: ${body[4]}`);
    // The library gives the type of each value beside it.
    const hints = body[6] as [name: string, value: [type: unknown, value: [unknown]]][];
    this.hints = Object.fromEntries(hints.map(([name, [, [value]]]) => [name, value]));
    this.onShown();
    return { signature: "u", body: [number] };
  }
}

import { once } from "node:events";
import { type AddressInfo, connect, createServer, type Socket } from "node:net";
import { onTestFinished } from "vitest";

/** One connection through the wire. `broken` once it has lost something: a stream can't go on after a gap. */
interface Line {
  ends: Socket[];
  broken: boolean;
}

/** The network between a client and a server of the test's. It ends with the test. */
export class Wire {
  /** Set it to listen in: what clients send from then on, by their connections. */
  heard: Map<object, string> | undefined;
  #state: "whole" | "cut" | "refusing" | "swallowing" = "whole";
  #lines = new Set<Line>();
  #server = createServer({ noDelay: true }, (near) => this.#accept(near));
  #port = 0;
  #listening = once(this.#server.listen(0, "127.0.0.1"), "listening").then(() => {
    this.#port = (this.#server.address() as AddressInfo).port;
  });
  #to: URL;

  /** `moved` is called whenever something passes. */
  constructor(
    server: string,
    private readonly moved = () => {},
  ) {
    this.#to = new URL(server);
    onTestFinished(() => {
      this.cut();
      this.#server.close();
    });
  }

  /** What clients connect to in place of the server. */
  async url(): Promise<string> {
    await this.#listening;
    return `http://127.0.0.1:${this.#port}`;
  }

  /** Both ends see every connection close, and new ones close at once. */
  cut(): void {
    this.#state = "cut";
    for (const line of this.#lines) this.#close(line);
  }

  /** As without a network: both ends see every connection close, and nobody can open one. */
  refuse(): void {
    this.cut();
    this.#state = "refusing";
    this.#server.close();
  }

  /** Bytes go in, nothing comes out, and neither end sees anything close. New connections open and stay silent. */
  swallow(): void {
    this.#state = "swallowing";
  }

  /** What is connected stays so, and all that is said, or only what clients say, waits for the function that this gives. */
  stall(way: "up" | "both" = "both"): () => void {
    const ends = [...this.#lines].flatMap((line) => (way === "up" ? line.ends.slice(0, 1) : line.ends));
    for (const end of ends) end.pause();
    return () => {
      for (const end of ends) end.resume();
    };
  }

  /** As over a sleep: what was connected is dead without either end seeing it close. New connections work. */
  forget(): void {
    for (const line of this.#lines) line.broken = true;
  }

  /** New connections work again. What was swallowed stays lost, and the connections that lost it are closed. */
  mend(): void {
    if (this.#state === "refusing") this.#server.listen(this.#port, "127.0.0.1");
    this.#state = "whole";
    for (const line of this.#lines) if (line.broken) this.#close(line);
  }

  #accept(near: Socket): void {
    this.moved();
    if (this.#state === "cut") return void near.destroy();
    const broken = this.#state === "swallowing";
    const far = broken
      ? undefined
      : connect({ host: this.#to.hostname, port: +this.#to.port, noDelay: true });
    const line = { ends: far ? [near, far] : [near], broken };
    this.#lines.add(line);
    this.#carry(line, near, far);
    if (far) this.#carry(line, far, near);
  }

  #carry(line: Line, from: Socket, to: Socket | undefined): void {
    const passes = () => {
      line.broken ||= this.#state === "swallowing";
      if (!line.broken) this.moved();
      return !line.broken;
    };
    from.on("error", () => {});
    from.on("data", (bytes) => {
      if (from === line.ends[0])
        this.heard?.set(line, (this.heard.get(line) ?? "") + bytes.toString("latin1"));
      if (!passes() || !to || to.write(bytes)) return;
      from.pause();
      to.once("drain", () => from.resume());
    });
    from.once("close", () => {
      if (passes()) to?.destroySoon();
      if (line.ends.every((end) => end.destroyed)) this.#lines.delete(line);
    });
  }

  #close(line: Line): void {
    this.#lines.delete(line);
    for (const end of line.ends) end.destroy();
  }
}

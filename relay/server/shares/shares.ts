import type { Socket } from "node:net";
import type { WebSocket } from "ws";
import { minute } from "#core/durations.ts";
import { unlessOver } from "#platform/over.ts";
import type { Limits } from "../limits.ts";
import { Refusal } from "../requests/refusal.ts";
import { lineOf, networkOf, ownMachine } from "./lines.ts";
import { Debt, type Steps, Turns } from "./turns.ts";

const lookEvery = 200;
/** What an open connection takes that holds nothing, and a request or frame that waits for its turn. */
const connectionBytes = 20_000;
const waitingBytes = 2000;
/** A whole request that was sent ahead of the last one's answer. */
const aheadBytes = 10_000;
/** What is kept for each time that a part of a frame came, however small, until all of it is there. */
const partBytes = 350;
/** What it takes to read one byte of a frame. */
const unmaskingMs = 5 / 1_000_000;

/**
 * Somebody may have thousands of lines. All of their network together do little more than one of them of what `expect` counts, and
 * take little more of the thread while others are connected.
 */
const networkShare = 1.5;
/** Of the memory, thousands of people with one provider may need very much more than one line. */
const fullNetwork = 100;

interface Network {
  /** How many of its lines have a connection. */
  connected: number;
  readonly asked: Debt;
  readonly brought: Debt;
}

/** One way into the internet, while somebody uses it. */
interface Line {
  readonly name: string;
  readonly network: Network;
  readonly connections: Set<Connection>;
  /** Its share for what it asks. */
  readonly asked: Turns;
  /** A share of its own for what others have sent it, or they could use up the first. */
  readonly brought: Turns;
}

/** One connection's part in the share of its line. */
export class Connection {
  /** Bytes of requests that aren't answered yet. */
  held = 0;
  #asked: Steps = new Set();
  #brought: Steps = new Set();
  /** Once it speaks in frames: what had come when the last whole one was there, and in how many parts the next has come so far. */
  #frames: { readonly socket: WebSocket; whole: number; parts: number } | undefined;

  constructor(
    readonly socket: Socket,
    readonly line: Line,
  ) {}

  /** All that it holds in memory. */
  get bytes(): number {
    const { bytesRead, writableLength } = this.socket;
    const unfinished = this.#frames ? bytesRead - this.#frames.whole + this.#frames.parts * partBytes : 0;
    return connectionBytes + this.held + unfinished + writableLength;
  }

  speaksInFrames(socket: WebSocket): void {
    const frames = { socket, whole: this.socket.bytesRead, parts: 0 };
    this.#frames = frames;
    socket.on("message", () => {
      frames.whole = this.socket.bytesRead;
    });
    // Whoever only waits says nothing but "pong".
    for (const event of ["message", "ping", "pong"])
      socket.on(event, () => {
        frames.parts = 0;
      });
    // A frame that never ends asks for nothing, and costs as much to read as others.
    this.socket.on("data", ({ length }: Buffer) => {
      frames.parts++;
      this.line.asked.add(length * unmaskingMs);
      if (this.#asked.size === 0) void unlessOver(this.turn(async () => {}));
    });
  }

  /** For requests that came ahead of their turn on this connection. */
  async waits(until: (go: () => void) => void): Promise<void> {
    this.held += aheadBytes;
    await new Promise<void>(until);
    this.held -= aheadBytes;
  }

  /**
   * Does what somebody asks for, when it is their line's turn. Until then nothing more is read from them. Fails with an `Over`
   * when they have gone before it.
   */
  async turn<T>(work: () => Promise<T>, bytes = 0): Promise<T> {
    const size = waitingBytes + bytes;
    this.held += size;
    const done = this.line.asked.take(this.#asked, () => {
      this.held -= size;
      if (this.#asked.size === 0 && this.#frames?.socket.isPaused) this.#frames.socket.resume();
      return work();
    });
    if (this.#asked.size > 0) this.#frames?.socket.pause();
    return done;
  }

  /** Reads what waits for them, when it is their line's turn. */
  bring<T>(work: () => Promise<T>): Promise<T> {
    return this.line.brought.take(this.#brought, work);
  }

  /** Nobody would get the answers to what still waits. */
  end(): void {
    this.line.connections.delete(this);
    this.line.asked.drop(this.#asked);
    this.line.brought.drop(this.#brought);
  }
}

/**
 * What each line may take of the relay, so that whoever floods it holds up nobody but themselves. It is counted in memory
 * and by the machine's own time, and forgotten with the process.
 */
export class Shares {
  #lines = new Map<string, Line>();
  #networks = new Map<string, Network>();
  #connections = new Map<Socket, Connection>();
  #counts = new Map<string, { times: number; until: number }>();
  /** How many lines have a connection. */
  #connected = 0;
  #timers = [
    setInterval(() => this.#makeRoom(), lookEvery).unref(),
    setInterval(() => this.#forget(), minute).unref(),
  ];

  constructor(private readonly limits: Limits) {}

  /** The part of this connection in the share of its line. A proxy may pass on requests of many lines over one connection, one after another. */
  connection(socket: Socket, address: string): Connection {
    const name = lineOf(address);
    const known = this.#connections.get(socket);
    if (known?.line.name === name) return known;
    if (known) this.#end(known);
    else socket.once("close", () => this.#end(this.#connections.get(socket)));
    const connection = new Connection(socket, this.#line(name));
    if (connection.line.connections.size === 0) this.#count(connection.line, 1);
    connection.line.connections.add(connection);
    this.#connections.set(socket, connection);
    return connection;
  }

  /** Counts what a line does, and gives whether that is still within its share. Programs on the relay's own machine have no bounds. */
  allows(what: string, address: string, most: number, lasts: number): boolean {
    const line = lineOf(address);
    if (line === ownMachine) return true;
    const now = performance.now();
    const name = `${line} ${what}`;
    let count = this.#counts.get(name);
    if (!count || count.until <= now) {
      count = { times: 0, until: now + lasts };
      this.#counts.set(name, count);
    }
    if (count.times >= most) return false;
    count.times++;
    return true;
  }

  /** Refuses what a line does beyond that, or its whole network beyond little more. */
  expect(what: string, address: string, most: number, lasts: number): void {
    const isWithin =
      this.allows(what, address, most, lasts) &&
      this.allows(`${what} of all`, networkOf(address), networkShare * most, lasts);
    if (!isWithin) throw new Refusal(429, "rate_limited");
  }

  stop(): void {
    for (const timer of this.#timers) clearInterval(timer);
    for (const { asked, brought } of this.#lines.values()) {
      asked.stop();
      brought.stop();
    }
    for (const socket of this.#connections.keys()) socket.destroy();
  }

  #line(name: string): Line {
    const known = this.#lines.get(name);
    if (known) return known;
    const connections = new Set<Connection>();
    const isShared = () => name !== ownMachine && this.#connected > (connections.size > 0 ? 1 : 0);
    const network = this.#network(networkOf(name));
    const turns = (theirs: Debt) => new Turns(this.limits, isShared, theirs);
    const line = { name, network, connections, asked: turns(network.asked), brought: turns(network.brought) };
    this.#lines.set(name, line);
    return line;
  }

  #network(name: string): Network {
    const known = this.#networks.get(name);
    if (known) return known;
    const isAlone = () => network.connected === this.#connected;
    const debt = () => new Debt(() => (isAlone() ? 1000 : networkShare * this.limits.lineThreadMs));
    const network: Network = { connected: 0, asked: debt(), brought: debt() };
    this.#networks.set(name, network);
    return network;
  }

  #count({ network }: Line, more: number): void {
    this.#connected += more;
    network.connected += more;
  }

  #end(connection: Connection | undefined): void {
    if (!connection) return;
    connection.end();
    if (connection.line.connections.size === 0) this.#count(connection.line, -1);
    this.#connections.delete(connection.socket);
  }

  /**
   * Ends the largest connection of the line that holds most, until all together hold no more than they may. To what a line holds, a
   * hundredth of what its network does is added.
   */
  #makeRoom(): void {
    let all = 0;
    for (const connection of this.#connections.values()) all += connection.bytes;
    if (all <= this.limits.heldBytes) return;
    const networks = new Map<Network, { bytes: number }>();
    const lines = [...this.#lines.values()].map(({ connections, network }) => {
      const held = [...connections].map(({ bytes, socket }) => ({ bytes, socket }));
      held.sort((one, other) => one.bytes - other.bytes);
      const bytes = held.reduce((sum, { bytes }) => sum + bytes, 0);
      const together = networks.get(network) ?? { bytes: 0 };
      networks.set(network, together);
      together.bytes += bytes;
      return { held, bytes, together };
    });
    const weightOf = ({ bytes, held, together }: (typeof lines)[number]) =>
      held.length > 0 ? bytes + together.bytes / fullNetwork : 0;
    while (all > this.limits.heldBytes) {
      const most = lines.reduce((one, other) => (weightOf(other) > weightOf(one) ? other : one));
      const largest = most.held.pop();
      if (!largest) return;
      largest.socket.destroy();
      most.bytes -= largest.bytes;
      most.together.bytes -= largest.bytes;
      all -= largest.bytes;
    }
  }

  #forget(): void {
    const now = performance.now();
    for (const [name, { until }] of this.#counts) if (until <= now) this.#counts.delete(name);
    // A line that comes back at once still owes what it took.
    for (const { name, connections, asked, brought } of this.#lines.values())
      if (connections.size === 0 && asked.idle && brought.idle) this.#lines.delete(name);
    const inUse = new Set([...this.#lines.values()].map(({ network }) => network));
    for (const [name, network] of this.#networks)
      if (!inUse.has(network) && network.asked.isPaid && network.brought.isPaid) this.#networks.delete(name);
  }
}

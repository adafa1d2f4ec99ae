import { type ChildProcess, fork } from "node:child_process";
import type { IncomingMessage } from "node:http";
import { connect, Socket } from "node:net";
import { join } from "node:path";
import { type Duplex, pipeline } from "node:stream";
import { setTimeout as sleep } from "node:timers/promises";
import { programFolder } from "#platform/node/threads/thread.ts";
import type { Limits } from "../server/limits.ts";
import { addressOf } from "../server/requests/http.ts";
import type { TokenKey } from "./tokens.ts";

/** What the process has to know. It comes as a message, since everybody on a machine can read a program's arguments. */
export interface CallOrders {
  /** Where callers reach this machine: an address, or a name that may lead elsewhere later. */
  readonly reached: string;
  readonly key: TokenKey;
  readonly limits: Limits;
}

/** The header in which the relay says from which address a connection came. */
export const whoAsks = "x-velmura-from";

const heapMegabytes = 1024;
/** After so long a call server that has ended is started again. One that ended before it could serve anybody will probably do so again. */
const restartAfter = { serving: 500, starting: 10_000 };
/** How long it may take to say goodbye to its guests. */
const farewellMs = 2000;

/** Forwards calls beside the relay, so that whatever happens there costs the calls alone. Begins anew when it has ended. */
export class CallProcess {
  #child: ChildProcess | undefined;
  /** Where it listens, once it does. Nothing when it ended before. */
  #port: Promise<number | undefined> = Promise.resolve(undefined);
  readonly #over = new AbortController();

  constructor(
    private readonly orders: CallOrders,
    private readonly failed: (error: unknown) => void,
  ) {}

  async start(): Promise<void> {
    this.#port = this.#run();
    await this.#port;
  }

  /** Hands a connection to `/rtc` over as it came. The process checks its token itself. */
  async pass(request: IncomingMessage, raw: Duplex, head: Buffer): Promise<void> {
    const from = addressOf(request);
    // While it begins anew, its guests come back and wait.
    const port = await this.#port;
    if (port === undefined) {
      raw.end("HTTP/1.1 503 Refused\r\nConnection: close\r\nContent-Length: 0\r\n\r\n");
      return;
    }
    const inside = connect(port, "127.0.0.1").setNoDelay();
    // A call may be silent for longer than a request.
    if (raw instanceof Socket) raw.setTimeout(0).setNoDelay();
    inside.write(headOf(request, from));
    inside.write(head);
    // Each step of the way listens for its end.
    raw.setMaxListeners(20);
    pipeline(raw, inside, raw, () => {});
  }

  stop(): void {
    this.#over.abort();
    const child = this.#child;
    if (!child?.connected) return;
    child.disconnect();
    const late = setTimeout(() => child.kill("SIGKILL"), farewellMs);
    child.once("exit", () => clearTimeout(late));
  }

  /** Gives the port once it listens there. */
  #run(): Promise<number | undefined> {
    return new Promise((resolve) => {
      if (this.#over.signal.aborted) return resolve(undefined);
      let pause = restartAfter.starting;
      let hasEnded = false;
      const ended = (why: unknown) => {
        resolve(undefined);
        if (hasEnded || this.#over.signal.aborted) return;
        hasEnded = true;
        this.failed(why);
        this.#port = sleep(pause, undefined, { ref: false, signal: this.#over.signal })
          .catch(() => {})
          .then(() => this.#run());
      };
      try {
        const child = fork(join(programFolder, "dist/node/calls.js"), {
          execArgv: [`--max-old-space-size=${heapMegabytes}`],
          serialization: "advanced",
          stdio: ["ignore", "ignore", "pipe", "ipc"],
        });
        this.#child = child;
        child.stderr?.pipe(process.stderr, { end: false });
        child.once("message", (port: number) => {
          pause = restartAfter.serving;
          resolve(port);
        });
        child.once("error", ended);
        child.once("exit", (code, signal) => ended(new Error(`it ended with ${signal ?? code}`)));
        child.send(this.orders, () => {});
      } catch (error) {
        // Without memory, not even a start can be tried.
        ended(error);
      }
    });
  }
}

/** The request once more, with who asks: the process sees the relay alone. */
function headOf({ method, url, rawHeaders }: IncomingMessage, from: string): string {
  const lines = [`${method} ${url} HTTP/1.1`, `${whoAsks}: ${from}`];
  for (let at = 0; at < rawHeaders.length; at += 2) {
    const name = rawHeaders[at] ?? "";
    if (name.toLowerCase() !== whoAsks) lines.push(`${name}: ${rawHeaders[at + 1]}`);
  }
  return [...lines, "", ""].join("\r\n");
}

import type { Clock } from "#platform/clock.ts";
import { type BodyWatch, type HttpAnswer, type HttpRequest, PlatformError } from "#platform/platform.ts";
import { Reply, type RequestClient, until } from "./exchange.ts";

const second = 1000;
const longestTransfer = 1200 * second;
const longestPause = 60 * second;
const longestWait = 30 * second;

export interface Upload extends Omit<HttpRequest, "onSent"> {
  file?: { path: string; from?: number; length: number };
}

/** What is short, and has a long answer. */
type Question = Omit<HttpRequest, "method"> & Partial<Pick<HttpRequest, "method">>;

/** A transfer that stood still for too long. */
class TransferStalled extends PlatformError {
  constructor(
    message: string,
    /** The limit that it passed, in milliseconds. */
    readonly limit: number,
  ) {
    super("timeout", message);
  }
}

/** Moves large bodies: a slow transfer may take its time, but one that stands still is ended. */
export class PacedHttp {
  constructor(
    private readonly client: RequestClient,
    private readonly clock: Clock,
  ) {}

  send(request: Upload): Promise<Reply> {
    const size = request.file?.length ?? request.body?.length ?? 0;
    const tail = tailFor(size);
    let sent = 0;
    const judge: Judge = (total, quiet) => {
      if (total > longestTransfer)
        return [`upload over 20 min (${sent} of ${size} bytes handed over)`, longestTransfer];
      if (sent < size)
        return quiet > longestPause && [`upload stopped at ${sent} of ${size} bytes for 60 s`, longestPause];
      return quiet > tail && [`no answer ${tail / second} s after the last of ${size} bytes`, tail];
    };
    return this.#watch(judge, async (client, moved) => {
      const onSent = (bytes: number) => {
        sent = bytes;
        moved();
      };
      return Reply.of(await client.send({ ...request, onSent }));
    });
  }

  get(request: Question): Promise<Reply> {
    return this.download(request, Reply.of);
  }

  /** Calls `take` when the answer begins. It must read the body with `watch`, or progress goes unnoticed. */
  download<T>(request: Question, take: (answer: HttpAnswer, watch: BodyWatch) => Promise<T>): Promise<T> {
    let received: number | undefined;
    const judge: Judge = (total, quiet) => {
      if (total > longestTransfer)
        return [`download over 20 min (${received ?? 0} bytes in)`, longestTransfer];
      if (received === undefined) return quiet > longestWait && ["no answer in 30 s", longestWait];
      return quiet > longestPause && [`download stopped at ${received} bytes for 60 s`, longestPause];
    };
    return this.#watch(judge, async (client, moved) => {
      const onReceived = (bytes: number) => {
        received = bytes;
        moved();
      };
      const answer = await client.send({ method: "GET", ...request });
      onReceived(0);
      return take(answer, { onReceived });
    });
  }

  async #watch<T>(
    judge: Judge,
    transfer: (client: RequestClient, moved: () => void) => Promise<T>,
  ): Promise<T> {
    const { clock } = this;
    const stop = new AbortController();
    const begin = clock.steady();
    let last = begin;
    let stalled: TransferStalled | undefined;
    const timer = clock.every(second, () => {
      const verdict = judge(clock.steady() - begin, clock.steady() - last);
      if (!verdict) return;
      stalled = new TransferStalled(...verdict);
      timer.stop();
      stop.abort();
    });
    try {
      return await transfer(until(stop.signal, this.client), () => {
        last = clock.steady();
      });
    } catch (error) {
      throw stalled ?? error;
    } finally {
      timer.stop();
    }
  }
}

/** How long an answer may take after the last byte went out: a slow line still has to carry what is under way. */
export function tailFor(size: number): number {
  return (60 + Math.floor(Math.min(size, 1 << 20) / 2048)) * second;
}

/** What is wrong with a transfer by its whole time and the time without progress, and the limit for it. */
type Judge = (total: number, quiet: number) => [message: string, limit: number] | false;

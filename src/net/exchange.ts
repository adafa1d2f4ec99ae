import { readJsonObject } from "#core/json.ts";
import { JsonObject } from "#core/json-object.ts";
import type { Clock } from "#platform/clock.ts";
import type { BodyWatch, Http, HttpAnswer, HttpRequest } from "#platform/platform.ts";

/** Whatever sends requests: `program.http` to Velmura's own services, `platform.http` to the rest of the world. */
export type RequestClient = Pick<Http, "send">;

/** The largest answer that is read into memory. Somebody else may have put a huge file behind the id of a picture. */
const mostInMemory = 128 << 20;

/** An answer that has arrived whole. */
export class Reply {
  constructor(
    readonly status: number,
    readonly headers: Record<string, string>,
    readonly bytes: Uint8Array,
  ) {}

  static async of(answer: HttpAnswer, how?: BodyWatch): Promise<Reply> {
    return new Reply(answer.status, answer.headers, await answer.bytes({ most: mostInMemory, ...how }));
  }

  get text(): string {
    return new TextDecoder().decode(this.bytes);
  }

  /** No service of ours has pages: a company's filter has answered, and nobody here knows what became of the request. */
  get isPage(): boolean {
    return /^\s*</.test(new TextDecoder().decode(this.bytes.subarray(0, 100)));
  }

  /** Nothing when the body isn't a JSON object. */
  get json(): Record<string, unknown> | undefined {
    return readJsonObject(this.text);
  }

  /** The body as any JSON value; fails when it isn't JSON. */
  get value(): unknown {
    try {
      return JSON.parse(this.text);
    } catch {
      // The parser's own error would quote the body.
      throw new Error("the answer isn't JSON");
    }
  }

  /** The body as a JSON object; fails when it isn't one. */
  get fields(): JsonObject {
    return new JsonObject(this.value);
  }
}

/** One whole exchange within so many milliseconds; else it is ended and fails with "timeout". */
export function ask(
  client: RequestClient,
  clock: Clock,
  request: HttpRequest,
  limit: number,
): Promise<Reply> {
  return clock.within(limit, async (late) => Reply.of(await until(late, client).send(request)));
}

/** A client whose exchanges all end with the signal: an account has `until(app.ended, program.http)`. */
export function until(end: AbortSignal, client: RequestClient): RequestClient {
  return {
    send(request) {
      const signal = request.signal ? AbortSignal.any([request.signal, end]) : end;
      return client.send({ ...request, signal });
    },
  };
}

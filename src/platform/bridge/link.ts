import { PlatformError, type PlatformErrorCode } from "../platform.ts";
import { gives, type Kind, surface } from "./surface.ts";

/** An object on the other side: one that it always offers, by its kind, or one that it opened, by number. */
type Target = Kind | number;

/** An argument that can't travel as data: where it stood, what it is, and its number on the side that has it. */
type Reference = [
  argument: number,
  member: string | null,
  what: "function" | "signal" | "object",
  id: number,
];

interface Failure {
  code: PlatformErrorCode;
  message: string;
  status?: number | undefined;
}

export type Frame =
  | [type: "call", id: number, target: Target, name: string, args: unknown[], references: Reference[]]
  | [type: "done", id: number, value: unknown]
  | [type: "opened", id: number, object: number, facts: Record<string, unknown>]
  | [type: "yours", id: number, object: number]
  | [type: "failed", id: number, failure: Failure]
  | [type: "abort", id: number];

type AnyFunction = (...args: unknown[]) => unknown;

interface Waiting {
  resolve: (value: unknown) => void;
  reject: (error: Error) => void;
  gives: ReturnType<typeof gives>;
  /** Functions lent to the other side for as long as the call, or what it opens, lasts. */
  lent: number[];
}

/** One end of a conversation between two sides that call each other's objects. It knows nothing of the wire. */
export class Link {
  #nextId = 1;
  #waiting = new Map<number, Waiting>();
  #functions = new Map<number, AnyFunction>();
  #offered = new Map<Kind, object>();
  #opened = new Map<number, { kind: Kind; object: object }>();
  #running = new Map<number, { done: Promise<void>; abort?: AbortController }>();
  #stubs = new WeakMap<object, number>();
  #ended = false;

  constructor(
    private readonly send: (frame: Frame) => void,
    /** Told what a lent function threw: whoever called it from afar can't do anything about it. */
    private readonly failed: (error: unknown) => void,
  ) {}

  offer(kind: Kind, object: object): void {
    this.#offered.set(kind, object);
  }

  /** What the other side offers under this kind. */
  remote<T>(kind: Kind, facts: Record<string, unknown> = {}): T {
    return this.#stub(kind, kind, facts, []) as T;
  }

  receive(frame: Frame): void {
    if (frame[0] === "call") {
      const [, id, target, name, args, references] = frame;
      const running: { done: Promise<void>; abort?: AbortController } = { done: Promise.resolve() };
      this.#running.set(id, running);
      running.done = this.#answer(id, target, name, this.#restore(args, references, running)).finally(() =>
        this.#running.delete(id),
      );
    } else if (frame[0] === "abort") {
      this.#running.get(frame[1])?.abort?.abort();
    } else {
      const waiting = this.#waiting.get(frame[1]);
      if (!waiting) return;
      this.#waiting.delete(frame[1]);
      if (frame[0] === "opened") {
        waiting.resolve(this.#stub(frame[2], waiting.gives as Kind, frame[3], waiting.lent));
        return;
      }
      if (waiting.gives !== "kept") this.#takeBack(waiting.lent);
      if (frame[0] === "done") waiting.resolve(frame[2]);
      else if (frame[0] === "yours") waiting.resolve(this.#handBack(frame[2]));
      else waiting.reject(new PlatformError(frame[2].code, frame[2].message, frame[2].status));
    }
  }

  /** Takes no more calls, ends what can be ended, waits for the rest, and closes whatever was opened. */
  async finish(): Promise<void> {
    this.end();
    for (const { abort } of this.#running.values()) abort?.abort();
    await Promise.allSettled([...this.#running.values()].map(({ done }) => done));
    const objects = [...this.#opened.values()];
    this.#opened.clear();
    await Promise.allSettled(
      objects.map(({ object }) => ("close" in object ? (object.close as AnyFunction)() : undefined)),
    );
  }

  /** Nothing goes out or comes in any more; whoever waits for an answer is told so. */
  end(): void {
    this.#ended = true;
    for (const { reject } of this.#waiting.values()) reject(gone());
    this.#waiting.clear();
    this.#functions.clear();
  }

  async #answer(id: number, target: Target, name: string, args: unknown[]): Promise<void> {
    try {
      if (this.#ended) throw gone();
      const { object, kind } = this.#find(target, name);
      const given = kind && gives(kind, name);
      if (kind && (!given || given === "fact"))
        throw new PlatformError("not-available", `no ${kind}.${name}`);
      if (given === "last") this.#opened.delete(target as number);
      const value = await (object[name] as AnyFunction).apply(object, args);
      if (given && given in surface) this.#open(id, given as Kind, value as object);
      else if (isObject(value) && this.#stubs.has(value))
        this.#post(["yours", id, this.#stubs.get(value) ?? 0]);
      else this.#post(["done", id, value]);
    } catch (error) {
      if (this.#functions.has(target as number) && !(error instanceof PlatformError)) this.failed(error);
      this.#post(["failed", id, failureOf(error)]);
    }
  }

  #find(target: Target, name: string): { object: Record<string, unknown>; kind?: Kind } {
    const lent = typeof target === "number" && this.#functions.get(target);
    if (lent) return { object: { [name]: lent } };
    const opened = typeof target === "number" ? this.#opened.get(target) : undefined;
    const object = opened?.object ?? this.#offered.get(target as Kind);
    if (!object) throw gone();
    return { object: object as Record<string, unknown>, kind: opened?.kind ?? (target as Kind) };
  }

  #open(id: number, kind: Kind, object: object): void {
    if (this.#ended) {
      if ("close" in object) (object.close as AnyFunction)();
      return;
    }
    const number = this.#nextId++;
    this.#opened.set(number, { kind, object });
    this.#post(["opened", id, number, factsOf(kind, object)]);
  }

  #stub(target: Target, kind: Kind, facts: Record<string, unknown>, lent: number[]): object {
    const stub: Record<string, unknown> = { ...facts };
    for (const [name, given] of Object.entries(surface[kind])) {
      if (given === "fact") continue;
      stub[name] = (...args: unknown[]) => {
        const result = this.#call(target, name, args, given);
        if (given === "last") this.#takeBackAfter(result, lent);
        return result;
      };
    }
    if (typeof target === "number") this.#stubs.set(stub, target);
    return stub;
  }

  #call(target: Target, name: string, args: unknown[], given: Waiting["gives"]): Promise<unknown> {
    if (this.#ended) return Promise.reject(gone());
    const id = this.#nextId++;
    const lent: number[] = [];
    return new Promise((resolve, reject) => {
      this.#waiting.set(id, { resolve, reject, gives: given, lent });
      this.#post(["call", id, target, name, ...this.#lend(id, args, lent)]);
    });
  }

  /** Puts numbers in the place of functions, signals and the other side's own objects. */
  #lend(call: number, args: unknown[], lent: number[]): [unknown[], Reference[]] {
    const references: Reference[] = [];
    const lendOne = (value: unknown, argument: number, member: string | null): boolean => {
      if (typeof value === "function") {
        const id = this.#nextId++;
        this.#functions.set(id, value as AnyFunction);
        lent.push(id);
        references.push([argument, member, "function", id]);
      } else if (value instanceof AbortSignal) {
        const abort = () => this.#waiting.has(call) && this.#post(["abort", call]);
        if (value.aborted) queueMicrotask(abort);
        else value.addEventListener("abort", abort, { once: true });
        references.push([argument, member, "signal", 0]);
      } else if (isObject(value) && this.#stubs.has(value)) {
        references.push([argument, member, "object", this.#stubs.get(value) ?? 0]);
      } else return false;
      return true;
    };
    const data = args.map((value, argument) => {
      if (lendOne(value, argument, null)) return null;
      if (!isObject(value) || Object.getPrototypeOf(value) !== Object.prototype) return value;
      return Object.fromEntries(
        Object.entries(value).filter(([key, member]) => !lendOne(member, argument, key)),
      );
    });
    return [data, references];
  }

  #restore(args: unknown[], references: Reference[], running: { abort?: AbortController }): unknown[] {
    for (const [argument, member, what, id] of references) {
      let value: unknown;
      if (what === "function") value = this.#borrowed(id);
      else if (what === "object") value = this.#opened.get(id)?.object;
      else {
        running.abort ??= new AbortController();
        value = running.abort.signal;
      }
      if (member === null) args[argument] = value;
      else (args[argument] as Record<string, unknown>)[member] = value;
    }
    return args;
  }

  #borrowed(id: number): AnyFunction {
    return (...args) => {
      const result = this.#call(id, "call", args, "data");
      // Who reports an event doesn't wait for it, and the other side may be gone by then.
      result.catch(() => {});
      return result;
    };
  }

  /** What a lent function answers with is this side's own again, and no longer the other's to call. */
  #handBack(id: number): object | undefined {
    const object = this.#opened.get(id)?.object;
    this.#opened.delete(id);
    return object;
  }

  #takeBackAfter(result: Promise<unknown>, lent: number[]): void {
    const takeBack = () => this.#takeBack(lent);
    result.then(takeBack, takeBack);
  }

  #takeBack(lent: number[]): void {
    for (const id of lent) this.#functions.delete(id);
  }

  #post(frame: Frame): void {
    if (!this.#ended) this.send(frame);
  }
}

export function factsOf(kind: Kind, object: object): Record<string, unknown> {
  const names = Object.entries(surface[kind]).filter(([, given]) => given === "fact");
  return Object.fromEntries(names.map(([name]) => [name, (object as Record<string, unknown>)[name]]));
}

function isObject(value: unknown): value is object {
  return typeof value === "object" && value !== null;
}

function gone(): PlatformError {
  return new PlatformError("gone", "the other side is gone");
}

function failureOf(error: unknown): Failure {
  if (error instanceof PlatformError) {
    return { code: error.code, message: error.message, status: error.status };
  }
  if (!(error instanceof Error)) return { code: "failed", message: String(error) };
  return { code: error.name === "AbortError" ? "aborted" : "failed", message: error.message };
}

import { PlatformError, type PlatformErrorCode } from "../platform.ts";
import { standIn } from "./stand-in.ts";
import { gives, type Kind, surface } from "./surface.ts";

/** An object on the other side: one that it always offers, by its kind, or one that it opened, by number. */
type Target = Kind | number;

/** An argument that can't travel as data: where it stood, what it is, and its number on the side that has it. */
type Reference = [argument: number, member: string | null, what: "function" | "object", id: number] | Mark;
type Mark = [argument: number, member: string | null, what: "signal" | "undefined"];

interface Failure {
  code: PlatformErrorCode;
  message: string;
  status?: number | undefined;
}

export type Frame =
  | [type: "call", id: number, target: Target, name: string, args: unknown[], references: Reference[]]
  | [type: "done", id: number, value?: unknown]
  | [type: "opened", id: number, object: number, facts: Record<string, unknown>]
  | [type: "yours", id: number, object: number]
  | [type: "failed", id: number, failure: Failure]
  | [type: "abort", id: number];

type AnyFunction = (...args: unknown[]) => unknown;

/**
 * The functions and signals that a call handed to the other side. They stay valid while the call, or what it opened,
 * lasts.
 */
interface Loan {
  functions: number[];
  /** Removes the listeners from the signals. */
  over: AbortController;
}

interface Waiting {
  resolve: (value: unknown) => void;
  reject: (error: Error) => void;
  gives: ReturnType<typeof gives>;
  loan: Loan | undefined;
}

/** Something that the other side opened here, and the call that opened it. */
interface Opened {
  kind: Kind;
  object: object;
  call: number;
}

/** One end of a connection over which two sides call each other's objects. The caller supplies the transport. */
export class BridgeEnd {
  #nextId = 1;
  #waiting = new Map<number, Waiting>();
  #functions = new Map<number, AnyFunction>();
  #offered = new Map<Kind, object>();
  #opened = new Map<number, Opened>();
  #running = new Map<number, Promise<void>>();
  #aborts = new Map<number, AbortController>();
  #stubs = new WeakMap<object, number>();
  #ended = false;

  constructor(
    private readonly send: (frame: Frame) => void,
    /** Gets what a function threw that the other side had called back: that side can't do anything about it. */
    private readonly failed: (error: unknown) => void,
  ) {}

  offer(kind: Kind, object: object): void {
    this.#offered.set(kind, object);
  }

  /** What the other side offers under this kind. */
  remote<T>(kind: Kind, facts: Record<string, unknown> = {}): T {
    return this.#stub(kind, kind, facts) as T;
  }

  receive(frame: Frame): void {
    if (this.#ended) return;
    if (frame[0] === "call") {
      const [, id, target, name, args, references] = frame;
      const done = this.#answer(id, target, name, this.#restore(id, args, references));
      this.#running.set(id, done);
      done.finally(() => this.#running.delete(id));
    } else if (frame[0] === "abort") this.#aborts.get(frame[1])?.abort();
    else this.#settle(frame);
  }

  /** Takes no more calls, ends what can be ended, waits for the rest, and closes whatever was opened. */
  async finish(): Promise<void> {
    this.end();
    for (const abort of this.#aborts.values()) abort.abort();
    await Promise.allSettled(this.#running.values());
    const opened = [...this.#opened.values()];
    this.#opened.clear();
    await Promise.allSettled(opened.map(({ object }) => close(object)));
  }

  /** Nothing goes out or comes in any more; whoever waits for an answer is told so. */
  end(): void {
    this.#ended = true;
    for (const { reject, loan } of this.#waiting.values()) {
      this.#takeBack(loan);
      reject(gone());
    }
    this.#waiting.clear();
    this.#functions.clear();
  }

  async #answer(id: number, target: Target, name: string, args: unknown[]): Promise<void> {
    let lasting = false;
    try {
      const { object, kind } = this.#find(target, name);
      const given = kind && gives(kind, name);
      if (kind && (!given || given === "fact" || !isOperation(object, name)))
        throw new PlatformError("not-available", `no ${kind}.${name}`);
      try {
        const value = await (object[name] as AnyFunction).apply(object, args);
        lasting = given !== undefined && given in surface;
        if (lasting) await this.#open(id, given as Kind, value as object);
        else if (isObject(value) && this.#stubs.has(value))
          this.#post(["yours", id, this.#stubs.get(value) ?? 0]);
        else this.#post(value === undefined ? ["done", id] : ["done", id, value]);
      } finally {
        if (given === "last") this.#forget(target as number);
      }
    } catch (error) {
      if (this.#functions.has(target as number) && !(error instanceof PlatformError)) this.failed(error);
      this.#post(["failed", id, failureOf(error)]);
    }
    if (!lasting) this.#aborts.delete(id);
  }

  #find(target: Target, name: string): { object: Record<string, unknown>; kind?: Kind } {
    const lent = typeof target === "number" && this.#functions.get(target);
    if (lent) return { object: { [name]: lent } };
    const opened = typeof target === "number" ? this.#opened.get(target) : undefined;
    const object = opened?.object ?? this.#offered.get(target as Kind);
    if (!object) throw gone();
    return { object: object as Record<string, unknown>, kind: opened?.kind ?? (target as Kind) };
  }

  async #open(call: number, kind: Kind, object: object): Promise<void> {
    if (this.#ended) return close(object);
    const id = this.#nextId++;
    this.#opened.set(id, { kind, object, call });
    this.#post(["opened", call, id, factsOf(kind, object)]);
  }

  #forget(id: number): object | undefined {
    const opened = this.#opened.get(id);
    this.#opened.delete(id);
    if (opened) this.#aborts.delete(opened.call);
    return opened?.object;
  }

  #settle(frame: Exclude<Frame, ["call" | "abort", ...unknown[]]>): void {
    const waiting = this.#waiting.get(frame[1]);
    if (!waiting) return;
    this.#waiting.delete(frame[1]);
    if (frame[0] === "opened") {
      waiting.resolve(this.#stub(frame[2], waiting.gives as Kind, frame[3], waiting.loan));
      return;
    }
    if (waiting.gives !== "kept") this.#takeBack(waiting.loan);
    if (frame[0] === "done") waiting.resolve(frame[2]);
    // A callback has answered with an object of this side's. It is handed back, and the other side can no longer call
    // it.
    else if (frame[0] === "yours") waiting.resolve(this.#forget(frame[2]));
    else waiting.reject(asThrown(frame[2]));
  }

  #stub(target: Target, kind: Kind, facts: Record<string, unknown>, loan?: Loan): object {
    const call = (name: string, args: unknown[]) => {
      const given = gives(kind, name);
      const result = this.#call(target, name, args, given);
      const takeBack = () => this.#takeBack(loan);
      if (given === "last") result.then(takeBack, takeBack);
      return result;
    };
    const calls = Object.entries(surface[kind])
      .filter(([, given]) => given !== "fact")
      .map(([name]) => [name, (...args: unknown[]) => call(name, args)]);
    const stub = kind === "messageStore" ? standIn(call) : { ...facts, ...Object.fromEntries(calls) };
    if (typeof target === "number") this.#stubs.set(stub, target);
    return stub;
  }

  #call(target: Target, name: string, args: unknown[], given: Waiting["gives"]): Promise<unknown> {
    if (this.#ended) return Promise.reject(gone());
    const id = this.#nextId++;
    return new Promise((resolve, reject) => {
      const { data, references, loan } = this.#lend(id, args);
      this.#waiting.set(id, { resolve, reject, gives: given, loan });
      try {
        this.#post(["call", id, target, name, data, references]);
      } catch (error) {
        this.#waiting.delete(id);
        this.#takeBack(loan);
        throw error;
      }
    });
  }

  /** Replaces functions, signals and the other side's own objects with references, since they can't be serialised. */
  #lend(call: number, args: unknown[]): { data: unknown[]; references: Reference[]; loan: Loan | undefined } {
    const references: Reference[] = [];
    let loan: Loan | undefined;
    const lent = (value: unknown, argument: number, member: string | null): boolean => {
      if (value === undefined) references.push([argument, member, "undefined"]);
      else if (typeof value === "function") {
        const id = this.#nextId++;
        loan ??= { functions: [], over: new AbortController() };
        loan.functions.push(id);
        this.#functions.set(id, value as AnyFunction);
        references.push([argument, member, "function", id]);
      } else if (value instanceof AbortSignal) {
        loan ??= { functions: [], over: new AbortController() };
        const abort = () => this.#post(["abort", call]);
        if (value.aborted) queueMicrotask(abort);
        else value.addEventListener("abort", abort, { once: true, signal: loan.over.signal });
        references.push([argument, member, "signal"]);
      } else if (isObject(value) && this.#stubs.has(value)) {
        references.push([argument, member, "object", this.#stubs.get(value) ?? 0]);
      } else return false;
      return true;
    };
    const data = args.map((value, argument) => {
      if (lent(value, argument, null)) return null;
      if (!isObject(value) || Object.getPrototypeOf(value) !== Object.prototype) return value;
      return Object.fromEntries(
        Object.entries(value).filter(([key, member]) => !lent(member, argument, key)),
      );
    });
    return { data, references, loan };
  }

  #restore(call: number, args: unknown[], references: Reference[]): unknown[] {
    for (const [argument, member, what, id] of references) {
      let value: unknown;
      if (what === "function") value = this.#borrowed(id);
      else if (what === "object") value = this.#opened.get(id)?.object;
      else if (what === "signal") {
        const abort = this.#aborts.get(call) ?? new AbortController();
        this.#aborts.set(call, abort);
        value = abort.signal;
      }
      if (member === null) args[argument] = value;
      else (args[argument] as Record<string, unknown>)[member] = value;
    }
    return args;
  }

  #borrowed(id: number): AnyFunction {
    return (...args) => {
      const result = this.#call(id, "call", args, "data");
      // Event callbacks aren't awaited, and the other side may be gone by then.
      result.catch(() => {});
      return result;
    };
  }

  #takeBack(loan: Loan | undefined): void {
    for (const id of loan?.functions ?? []) this.#functions.delete(id);
    loan?.over.abort();
  }

  #post(frame: Frame): void {
    if (!this.#ended) this.send(frame);
  }
}

/** A function of its own or of its class, and none that every object has. */
function isOperation(object: Record<string, unknown>, name: string): boolean {
  return typeof object[name] === "function" && !(name in Object.prototype);
}

function factsOf(kind: Kind, object: object): Record<string, unknown> {
  const names = Object.entries(surface[kind]).filter(([, given]) => given === "fact");
  return Object.fromEntries(names.map(([name]) => [name, (object as Record<string, unknown>)[name]]));
}

async function close(object: object): Promise<void> {
  if ("close" in object) await (object.close as AnyFunction)();
}

function isObject(value: unknown): value is object {
  return typeof value === "object" && value !== null;
}

function gone(): PlatformError {
  return new PlatformError("gone", "the other side is gone");
}

/**
 * The error has no stack: that would name this file, whoever had asked. To find its places in the sources for the log takes the host a
 * fifth of a second.
 */
function asThrown({ code, message, status }: Failure): PlatformError {
  const error = new PlatformError(code, message, status);
  delete error.stack;
  return error;
}

function failureOf(error: unknown): Failure {
  if (error instanceof PlatformError) {
    return { code: error.code, message: error.message, status: error.status };
  }
  if (!(error instanceof Error)) return { code: "failed", message: String(error) };
  return { code: error.name === "AbortError" ? "aborted" : "failed", message: error.message };
}

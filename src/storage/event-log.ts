import { type Build, buildLabelFullFor, buildLabelOf } from "#build";
import { minute } from "#core/durations.ts";
import { Serial } from "#core/serial.ts";
import { fromUtf8, utf8 } from "#crypto/primitives/encoding.ts";
import type { Clock, Timer } from "#platform/clock.ts";
import { loggablePlaces, scrub, scrubFields } from "#platform/log-text.ts";
import { type Fields, type Files, type OpenHow, PlatformError } from "#platform/platform.ts";

/** Events of these categories are written at once; the others are batched. */
const immediate = new Set(["call", "gcall", "error", "lifecycle", "security"]);
const patience = 2000;

export const mostEvents = 3000;
const mostSessions = 20;
const mostEarlierLines = 250;

/** For this long, repeats of an error are counted rather than written. */
const foldingTime = 30_000;
const mostErrorsKnown = 400;

const note = "note: on-device only · no message content · no PII";
const rule = "-".repeat(40);

export interface DiagEvent {
  /** Its number in this run. It counts on when the log is cleared. */
  n: number;
  t: number;
  cat: string;
  action: string;
  data?: Fields;
}

export interface EventLogParts {
  files: Files;
  clock: Clock;
  build: Build;
  /** "linux 6.1.0 · 8 cores" */
  machine: string;
  /** "en" */
  language: string;
  /** Where a place in the page's minified scripts lies in the sources. */
  sourceOf(place: string): string | undefined;
}

/**
 * What happened in this run, in memory and in a file for each run. There is one for the whole program, beside its
 * files; nothing of it leaves the computer but by the user's own hand.
 */
export class EventLog {
  #events: DiagEvent[] = [];
  #followers = new Set<(event: DiagEvent) => void>();
  #unwritten: string[] = [];
  #writes = new Serial();
  #timer: Timer | undefined;
  #file: string | undefined;
  #session = "pending";
  /** The name of the file of the run before. */
  #earlier: string | undefined;
  #lastNumber = 0;
  #errorCount = 0;
  /** When each error was last written, and how often it came back since. */
  #errors = new Map<string, { at: number; repeated: number }>();
  #mutes = 0;
  #wake: string | undefined;

  private constructor(private readonly parts: EventLogParts) {}

  /** When no file can be opened for this run, the log is in memory only. */
  static async open(parts: EventLogParts): Promise<EventLog> {
    const eventLog = new EventLog(parts);
    await eventLog.#init();
    return eventLog;
  }

  /** A log that begins now, and knows of no other run. */
  static inMemory(parts: EventLogParts): EventLog {
    const eventLog = new EventLog(parts);
    eventLog.#session = stampOf(parts.clock.now());
    eventLog.#logStart();
    return eventLog;
  }

  /** Never fails, and costs its caller no file work. */
  readonly log = (cat: string, action: string, fields?: Fields): void => {
    if (this.#mutes > 0) return;
    const event: DiagEvent = { n: ++this.#lastNumber, t: this.parts.clock.now(), cat, action: scrub(action) };
    if (fields) event.data = scrubFields(fields);
    if (cat === "error" && Array.isArray(fields?.at))
      event.data = { ...event.data, at: loggablePlaces(fields.at, this.parts.sourceOf) };
    if (cat === "error" && this.#folds(event)) return;
    this.#events.push(event);
    if (this.#events.length > mostEvents) this.#events.shift();
    this.#unwritten.push(lineOf(event));
    if (immediate.has(cat)) this.flush();
    else this.#timer ??= this.parts.clock.after(patience, () => this.flush());
    for (const take of this.#followers) take(event);
  };

  /** The last `most` of them, the oldest first. */
  async events(most = mostEvents): Promise<DiagEvent[]> {
    return this.#events.slice(-most);
  }

  async sessionId(): Promise<string> {
    return this.#session;
  }

  /** Hands over each event that comes, until the end. */
  async follow(take: (event: DiagEvent) => void, end: AbortSignal): Promise<void> {
    this.#followers.add(take);
    await aborted(end);
    this.#followers.delete(take);
  }

  /** Whether Velmura hears of messages without its window. The summary becomes a line of the report. */
  async noteWakeHealth(summary: string, fields: Fields): Promise<void> {
    if (summary !== this.#wake) this.log("lifecycle", "wake_health", fields);
    this.#wake = summary;
  }

  /** Drops all events, from any caller, until the signal fires. */
  async muteUntil(end: AbortSignal): Promise<void> {
    this.#mutes++;
    await aborted(end);
    this.#mutes--;
  }

  async clear(): Promise<void> {
    this.#events = [];
    this.#unwritten = [];
    const head = `Velmura diagnostics · session ${this.#session} (cleared)\n${rule}\n`;
    const file = this.#file;
    if (file) await this.#writes.run(() => this.#write(file, "write", head)).catch(() => {});
  }

  /** Clears this run, and deletes earlier runs and saved reports: a wiped account leaves no line behind. */
  async erase(): Promise<void> {
    const { files } = this.parts;
    this.#errors.clear();
    this.#earlier = undefined;
    // The folder is gone when the first account of this computer was deleted.
    await files.makeFolder(this.#folder);
    await this.clear();
    for (const { name } of await files.list(this.#folder)) {
      const path = `${this.#folder}/${name}`;
      if (path !== this.#file) await files.remove(path);
    }
  }

  /** The report, which the user may choose to share. */
  async export(): Promise<string> {
    const { build, clock } = this.parts;
    const lines = [
      "Velmura diagnostics export",
      `generated: ${localTime(clock.now())}`,
      `build:     ${buildLabelFullFor(build, buildLabelOf(build))}`,
      `env:       ${build.flavour} · rail: ${build.rail}`,
      `commit:    ${build.commit} · built: ${build.builtAt} · ${build.toolkit}`,
      "side-car: none (real build, from a real door)",
      this.#wake ?? "wake:      n/a (not Android)",
      `device:    ${this.#device}`,
      `errors:    ${this.#errorCount} this session`,
      `session:   ${this.#session}`,
      `events:    ${this.#events.length}  (this session · newest first)`,
      note,
      rule,
      ...this.#events.map(lineOf).reverse(),
    ];
    const earlier = await this.#endOfLastRun();
    if (earlier.length > 0)
      lines.push(rule, "previous session · last lines before it ended (newest first)", rule, ...earlier);
    return `${lines.join("\n")}\n`;
  }

  /** Gives the path of the report, or nothing when it couldn't be written. */
  async saveToFile(): Promise<string | undefined> {
    const path = `${this.#folder}/export_${this.#session}.txt`;
    try {
      await this.#write(path, "write", await this.export());
      return path;
    } catch {
      return undefined;
    }
  }

  /** Done when all that was logged so far is on disk. */
  flush(): Promise<void> {
    const { files } = this.parts;
    this.#timer?.stop();
    this.#timer = undefined;
    return this.#writes.run(async () => {
      const file = this.#file;
      if (!file) {
        this.#unwritten = this.#unwritten.slice(-mostEvents);
        return;
      }
      if (this.#unwritten.length === 0) return;
      const lines = this.#unwritten.map((line) => `${line}\n`).join("");
      this.#unwritten = [];
      const append = () => files.append(file, utf8(lines));
      // The folder is gone when the first account of this computer was deleted.
      await append()
        .catch(() => files.makeFolder(this.#folder).then(append))
        .catch(() => {});
    });
  }

  get #folder(): string {
    return `${this.parts.files.documents}/velmura/diagnostics`;
  }

  get #device(): string {
    const { clock, language, machine } = this.parts;
    const offset = -new Date(clock.now()).getTimezoneOffset();
    const [hours, minutes] = [Math.floor(Math.abs(offset) / 60), Math.abs(offset) % 60].map((part) =>
      `${part}`.padStart(2, "0"),
    );
    return `${scrub(machine)} · lang ${language} · UTC${offset < 0 ? "-" : "+"}${hours}:${minutes}`;
  }

  async #init(): Promise<void> {
    this.#session = stampOf(this.parts.clock.now());
    try {
      await this.#prepareFolder();
      const sessions = await this.#sessions();
      this.#earlier = sessions.at(-1);
      await this.#openSession();
      for (const name of sessions.slice(0, -(mostSessions - 1)))
        await this.parts.files.remove(`${this.#folder}/${name}`).catch(() => {});
    } catch {
      // The log itself has failed, so this can't be logged. It goes on in memory.
    }
    this.#logStart();
  }

  #logStart(): void {
    const { build } = this.parts;
    this.log("lifecycle", "session_start", {
      id: this.#session,
      build: build.number,
      env: build.flavour,
      rail: build.rail,
      device: this.#device,
    });
  }

  /** Whether this error came a short while ago: then it is only counted, and told with the next one. */
  #folds(event: DiagEvent): boolean {
    this.#errorCount++;
    const key = `error|${event.action}|${event.data ? JSON.stringify(event.data) : ""}`;
    const known = this.#errors.get(key);
    if (known && event.t - known.at < foldingTime) {
      known.repeated++;
      return true;
    }
    if (known?.repeated) event.data = { ...event.data, repeated: known.repeated };
    this.#errors.set(key, { at: event.t, repeated: 0 });
    const [oldest] = this.#errors.keys();
    if (this.#errors.size > mostErrorsKnown && oldest !== undefined) this.#errors.delete(oldest);
    return false;
  }

  async #prepareFolder(): Promise<void> {
    const { files } = this.parts;
    await files.makeFolder(this.#folder);
    const older = `${files.documents}/velmura_diag`;
    for (const { name, kind } of await files.list(older).catch(() => []))
      if (kind === "file") await files.rename(`${older}/${name}`, `${this.#folder}/${name}`).catch(() => {});
    await files.remove(older);
  }

  /** The files of all runs, the oldest first. */
  async #sessions(): Promise<string[]> {
    const names = (await this.parts.files.list(this.#folder)).map(({ name }) => name);
    return names.filter((name) => name.startsWith("session_")).sort();
  }

  /** The last lines of the previous run, which help to find out why it ended. */
  async #endOfLastRun(): Promise<string[]> {
    const name = this.#earlier;
    const text = name && (await this.parts.files.read(`${this.#folder}/${name}`).then(fromUtf8, () => ""));
    if (!text) return [];
    const lines = text.split("\n").filter((line) => line && !/^(Velmura |note:|----)/.test(line));
    const last = lines.slice(-mostEarlierLines);
    return [`session file: ${name} · ${lines.length} lines, showing ${last.length}`, ...last.reverse()];
  }

  /** Two starts within a second would share a name, so the later one takes the next that is free. */
  async #openSession(): Promise<void> {
    const { build, clock } = this.parts;
    for (let at = clock.now(); !this.#file; at += 1000) {
      this.#session = stampOf(at);
      const path = `${this.#folder}/session_${this.#session}.log`;
      const version = `${build.version} (build ${build.number})`;
      const head = `Velmura diagnostics · session ${this.#session} · ${version}\n${note}\n${rule}\n`;
      try {
        await this.#write(path, "create", head);
        this.#file = path;
      } catch (error) {
        if (!(error instanceof PlatformError && error.code === "exists")) throw error;
      }
    }
  }

  async #write(path: string, how: OpenHow, text: string): Promise<void> {
    const file = await this.parts.files.open(path, how);
    try {
      await file.write(0, utf8(text));
      await file.flush();
    } finally {
      await file.close();
    }
  }
}

export function lineOf({ t, cat, action, data }: DiagEvent): string {
  return `${localTime(t)}  [${cat}] ${action}${data ? `  ${JSON.stringify(data)}` : ""}`;
}

/** The time on the user's own clock, without saying where that is. */
function localTime(t: number): string {
  return new Date(t - new Date(t).getTimezoneOffset() * minute).toISOString().slice(0, -1);
}

function stampOf(t: number): string {
  return localTime(t).slice(0, 19).replace(/[-:]/g, "").replace("T", "_");
}

function aborted(signal: AbortSignal): Promise<void> {
  return new Promise((resolve) => {
    if (signal.aborted) resolve();
    else signal.addEventListener("abort", () => resolve(), { once: true });
  });
}

import { onTestFinished } from "vitest";
import type { AppState } from "#app/app-state.ts";
import { Program, runAlone } from "#app/program.ts";
import { listenForWakes } from "#app/unattended.ts";
import { type Build, build } from "#build";
import { pqKat } from "#crypto/primitives/pq-self-test.ts";
import { openEventLog } from "#platform/node/event-log.ts";
import { NodePlatform } from "#platform/node/node-platform.ts";
import type { Platform } from "#platform/platform.ts";
import type { RelayOptions } from "#relay/relay.ts";
import { type EventLog, lineOf } from "#storage/event-log.ts";
import { ScriptedRtc } from "./calls/rtc.ts";
import { seconds, TestClock } from "./clock.ts";
import { Disk } from "./disk.ts";
import { emptyFolder } from "./folder.ts";
import { Life } from "./life.ts";
import { ScreenNotices } from "./notices.ts";
import { startRelay } from "./relay.ts";
import type { TestRelay } from "./relay-switches.ts";
import { Wire } from "./wire.ts";

export interface PhoneOptions {
  build?: Partial<Build>;
  /** What a test puts in the place of the machine's own parts. */
  parts?: Partial<Platform>;
  /** A user has accepted the terms, and the relay has their account. */
  registered?: boolean;
  /** What the phone's `clockLead` is at first. */
  clockLead?: number;
  relay?: Pick<RelayOptions, "callServer" | "limits" | "numberRule">;
}

/** A whole application without a window, in a folder of its own. */
export class Phone {
  readonly log: string[] = [];
  readonly disk: Disk;
  readonly screen = new ScreenNotices();
  readonly rtc = new ScriptedRtc();
  /** By so many milliseconds, the phone's wall clock is ahead of everybody else's. A test may set it, as users and computers do. */
  clockLead: number;
  #life: Life | undefined;
  #eventLog: EventLog | undefined;
  #machine: NodePlatform | undefined;
  #program: Program | undefined;
  /** As the host has it, also while the quiet session is open. */
  #platform: Platform | undefined;
  /** Ends what the host does without a window. */
  #hostAlone = new AbortController();

  constructor(
    readonly folder: string,
    readonly relay: TestRelay,
    readonly clock: TestClock,
    private readonly options: PhoneOptions,
    /** This phone's own way to the relay. Like the disk, it stays as it is when the phone restarts. */
    readonly wire = new Wire(relay.url, () => clock.stir()),
  ) {
    this.clockLead = options.clockLead ?? 0;
    this.disk = new Disk(folder);
  }

  get program(): Program {
    if (!this.#program) throw new Error("this phone is off");
    return this.#program;
  }

  get app(): AppState {
    return this.program.app;
  }

  get platform(): Platform {
    return this.program.platform;
  }

  async start(): Promise<void> {
    const thisBuild = { ...build, stunHosts: [], relay: await this.wire.url(), ...this.options.build };
    const life = new Life(this.clock, () => this.clockLead);
    this.#life = life;
    const { clock } = life;
    const { folder } = this;
    const eventLog = await openEventLog(folder, thisBuild, clock);
    void eventLog.follow((event) => this.log.push(lineOf(event)), new AbortController().signal);
    this.#eventLog = eventLog;
    this.#machine = await NodePlatform.open({ folder, clock, dialler: thisBuild.dialler, eventLog });
    this.#platform = {
      ...life.platformOn(this.#machine),
      notices: this.screen,
      rtc: this.rtc,
      ...this.options.parts,
    };
    this.#program = await Program.open(this.#platform, thisBuild);
    await this.#program.start();
    await this.clock.settle();
  }

  /** The user closes the window, and the host goes on alone as long as the phone isn't started anew. */
  async closeWindow(): Promise<void> {
    const { build } = this.program;
    const platform = this.#platform;
    if (!platform) throw new Error("this phone is off");
    await platform.background.allow(true);
    await this.#stopProgram();
    this.#hostAlone = new AbortController();
    const { signal } = this.#hostAlone;
    await platform.tasks.attend((task) => runAlone(platform, build, task, signal));
    void listenForWakes(platform, build, signal);
    await this.clock.settle();
  }

  /** As a closed laptop: nothing runs, and what was connected dies unseen. The function that this gives wakes it up. */
  sleep(): () => void {
    if (!this.#life) throw new Error("this phone is off");
    this.wire.forget();
    return this.#life.clock.freeze();
  }

  async stop(): Promise<void> {
    this.#hostAlone.abort();
    await this.#stopProgram();
    await this.#machine?.stop();
    await this.#eventLog?.flush();
    this.#program = undefined;
    this.#machine = undefined;
  }

  async #stopProgram(): Promise<void> {
    let hasStopped = false;
    const stopping = this.#program?.stop().finally(() => {
      hasStopped = true;
    });
    await this.clock.settle();
    // It gives a relay that doesn't answer a second.
    if (stopping && !hasStopped) await this.clock.skip(seconds(1));
    await stopping;
  }

  /**
   * Ends the phone at this very call, as a killed process ends: it writes and sends nothing more, and whatever it was
   * waiting for never settles. `start` brings it back.
   */
  async kill(): Promise<void> {
    const machine = this.#machine;
    this.#life?.end();
    this.#hostAlone.abort();
    this.#program = undefined;
    this.#machine = undefined;
    await this.disk.frozenDuring(async () => {
      machine?.net.stop();
      await machine?.stop();
      await this.#eventLog?.flush();
    });
  }

  async restart(): Promise<void> {
    await this.stop();
    await this.start();
  }

  /** What the user does on the terms screen; fails when no account comes of it. */
  async register(): Promise<void> {
    await this.app.onboarding.quickStart();
    await this.clock.settle();
    if (!this.app.relayAccountId) throw new Error(`not registered: ${this.app.connection.relayErrorText}`);
  }

  /** A further device of this account. With a PIN, the account is restored by the test itself. */
  async another(how?: PhoneOptions): Promise<Phone> {
    const device = await this.beside(how);
    const refusal = await device.app.recovery.restoreFromPhrase(this.app.onboarding.recoveryPhrase.join(" "));
    if (refusal) throw new Error(refusal);
    device.app.onboarding.completeOnboarding();
    await this.clock.settle();
    return device;
  }

  /** A new phone with the same relay and clock, and no account yet. */
  beside(how?: PhoneOptions): Promise<Phone> {
    return switchOn(this.relay, this.clock, { ...this.options, ...how });
  }
}

/**
 * Phones that are on, with one relay and one clock between them. They end with the test.
 *
 *     const [a, b] = await phones(2, { registered: true });
 *     const tablet = await a.another();
 *
 * With `registered` each has an account of its own: `app.identity` and `app.relayAccountId` are set, and the relay's
 * token is stored. `another` is a further device of the same account, signed in with its words.
 */
export async function phones(count: 1, options?: PhoneOptions): Promise<[Phone]>;
export async function phones(count: 2, options?: PhoneOptions): Promise<[Phone, Phone]>;
export async function phones(count: 3, options?: PhoneOptions): Promise<[Phone, Phone, Phone]>;
export async function phones(count: 4, options?: PhoneOptions): Promise<[Phone, Phone, Phone, Phone]>;
export async function phones(count: number, options?: PhoneOptions): Promise<Phone[]>;
export async function phones(count: number, options: PhoneOptions = {}): Promise<Phone[]> {
  // Run first: the clock can't see its test vectors being imported, and would move on before the phone is ready.
  await pqKat.run();
  const clock = new TestClock();
  const relay = await startRelay({ clock, folder: await emptyFolder(), ...options.relay });
  return Promise.all(
    Array.from({ length: count }, async () => {
      const phone = await switchOn(relay, clock, options);
      if (options.registered) await phone.register();
      return phone;
    }),
  );
}

/** With what is in the folder. */
export async function switchOn(
  relay: TestRelay,
  clock: TestClock,
  options: PhoneOptions = {},
  folder?: string,
): Promise<Phone> {
  const phone = new Phone(folder ?? (await emptyFolder()), relay, clock, options);
  onTestFinished(async () => {
    phone.disk.free();
    await phone.stop();
    const faults = phone.log.filter((line) => /\[error\] (timer|thread|moment_)/.test(line));
    if (faults.length > 0) throw new Error(`faults that nobody waited for:\n${faults.join("\n")}`);
    const leaks = phone.log.filter((line) => /[\w+/=-]{32,}|\w@[\w-]+\.\w/.test(line));
    if (leaks.length > 0) throw new Error(`people or keys in the log:\n${leaks.join("\n")}`);
  });
  await phone.start();
  return phone;
}

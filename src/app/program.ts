import type { Build } from "#build";
import { ChangeNotifier } from "#core/change-notifier.ts";
import { Serial } from "#core/serial.ts";
import { forgetSeed } from "#crypto/identity/word-keys.ts";
import { loadSodium } from "#crypto/primitives/sodium.ts";
import { PushService } from "#features/notifications/push-service.ts";
import { takeResponse } from "#features/notifications/responses.ts";
import { isNoticeTask, ScheduledNotices } from "#features/notifications/scheduled-notices.ts";
import { MediaGuard } from "#features/safety/model/media-guard.ts";
import { lostTask } from "#features/security/lost/lost-device.ts";
import { LostRun } from "#features/security/lost/lost-run.ts";
import { PinCost } from "#features/security/pin/app-pin.ts";
import { SeedVault } from "#features/security/recovery/seed-vault.ts";
import { Updates } from "#features/updates/updates.ts";
import { CountedBlobs } from "#net/health/counted-blobs.ts";
import { NetMeter } from "#net/health/net-meter.ts";
import { Reachability } from "#net/health/reachability.ts";
import { VelmuraHttp } from "#net/http-client.ts";
import { LinkPreviewFetcher } from "#net/links/link-previews.ts";
import { Links } from "#net/links/links.ts";
import { PowSolver } from "#net/pow-solver.ts";
import { noAccount, type Platform, type Task } from "#platform/platform.ts";
import { AccountSlots, signedOut } from "#storage/account-slots.ts";
import { GlobalStore } from "#storage/global-store.ts";
import { SecureStore } from "#storage/secure-store.ts";
import { Lang } from "#ui/language/lang.ts";
import { LangStore } from "#ui/language/lang-store.ts";
import { eraseAccount } from "./accounts/erase-account.ts";
import { AppState } from "./app-state.ts";
import { QuietGate } from "./quiet/quiet-gate.ts";
import { QuietSwitch } from "./quiet/quiet-switch.ts";
import { BootHint } from "./start-up/boot-hint.ts";
import { accountTask, runMachineTask } from "./tasks.ts";
import { showDueNotices } from "./unattended.ts";

/** A link that the user has opened in another program. */
interface OpenedLink {
  readonly link: string;
  readonly at: number;
  /** The account that was open, or whose lock was shown. Without one, the link is for whoever opens theirs next. */
  readonly account: string | undefined;
}

/** One running Velmura: what belongs to the process, and the application of the account that is open in it. */
export class Program extends ChangeNotifier {
  readonly lang = new Lang();
  readonly langStore = new LangStore(this);
  readonly mediaGuard: MediaGuard = new MediaGuard(this, () => this.app.changed());
  app: AppState;
  readonly reachability: Reachability;
  http: VelmuraHttp;
  readonly powSolver: PowSolver;
  readonly links: Links;
  readonly linkPreviewFetcher: LinkPreviewFetcher;
  readonly countedBlobs = new CountedBlobs();
  readonly quietSwitch: QuietSwitch;
  readonly pinCost: PinCost;
  readonly globalStore: GlobalStore;
  readonly updates: Updates;
  readonly push: PushService;
  /**
   * Counts the accounts that were opened. Views are keyed by it, so that those of one account don't live on in the
   * next.
   */
  openings = 1;
  /** Lets the host have the locked account for a task. Only a window has a host, and only while nobody uses it. */
  rest: ((task: Task) => Promise<void>) | undefined;
  /** Has a window that rests take the account back. */
  noteUse: (() => void) | undefined;
  /** Tells the host whether something would be lost with the window. */
  noteUnkept: ((holds: boolean) => void) | undefined;
  /** The window lets the host have the account, and goes on showing the lock of this program, which has ended. */
  isResting = false;
  #next: Program | undefined;
  /** Until its account can take it. The quiet session must not find it here. */
  #openedLink: OpenedLink | undefined;
  readonly #accountSlots: AccountSlots;
  readonly #netMeter: NetMeter;
  #turns = new Serial();
  /** No other account follows the one that is open. */
  #isLast = false;

  private constructor(
    readonly platform: Platform,
    readonly build: Build,
    gate: QuietGate,
    accountSlots: AccountSlots,
    readonly bootHint: BootHint,
    readonly lostRun: LostRun,
    slot: string,
    /** When the user began to wait for it. */
    readonly startedAt: number,
  ) {
    super();
    this.#accountSlots = accountSlots;
    this.quietSwitch = new QuietSwitch(this, gate);
    this.reachability = new Reachability(platform);
    this.http = VelmuraHttp.of(platform, build, this.reachability);
    this.powSolver = new PowSolver(platform);
    this.links = new Links(build);
    this.linkPreviewFetcher = new LinkPreviewFetcher(platform);
    this.#netMeter = new NetMeter(platform);
    this.pinCost = new PinCost(platform);
    this.globalStore = new GlobalStore(platform.secrets, build.flavour);
    this.updates = new Updates({ platform, build }, () => this.app.changed());
    this.push = new PushService(platform, this.lang);
    this.app = new AppState(this, slot);
  }

  /** Opens the account that this computer is set to, or one alone for its task. */
  static async open(
    machine: Platform,
    build: Build,
    { slot, startedAt = machine.clock.now() }: { slot?: string; startedAt?: number } = {},
  ): Promise<Program> {
    const gate = new QuietGate(machine);
    const { platform } = gate;
    const accountSlots = new AccountSlots(platform, build.flavour);
    await Promise.all([accountSlots.load(), loadSodium()]);
    const bootHint = new BootHint(platform.files);
    const parts = { accountSlots, bootHint, build, platform };
    const lostRun = new LostRun(platform);
    const present = slot ?? accountSlots.scope;
    await lostRun.load(present);
    for (const left of accountSlots.leaving) {
      const allGone = await eraseAccount(parts, left);
      if (left === present && lostRun.lostPhase === "securing") lostRun.end(allGone);
    }
    const opened = slot ?? (await accountSlots.slotToOpen());
    await Promise.all([bootHint.load(opened), new SeedVault(parts).forgetOwed()]);
    const program = new Program(platform, build, gate, accountSlots, bootHint, lostRun, opened, startedAt);
    program.#isLast = slot !== undefined;
    return program;
  }

  get accountSlots(): AccountSlots {
    return this.quietSwitch.session?.accountSlots ?? this.#accountSlots;
  }

  get netMeter(): NetMeter {
    return this.quietSwitch.session?.netMeter ?? this.#netMeter;
  }

  /** Of several links that wait, only the last one counts. */
  keepLink(link: string): void {
    const { onboarding, relayAccountId } = this.app;
    const account = onboarding.onboarded ? relayAccountId : undefined;
    this.#openedLink = { link, at: this.platform.clock.now(), account };
  }

  /** For the account that is open now. One that waited for another is dropped: an invite would tell its sender who else is here. */
  takeLink(): OpenedLink | undefined {
    const opened = this.#openedLink;
    this.#openedLink = undefined;
    return [undefined, this.app.relayAccountId].includes(opened?.account) ? opened : undefined;
  }

  /** Starts the account for a user at the window, and takes over the background tasks. */
  start(): Promise<void> {
    return this.#turns.run(async () => {
      await this.app.start.loadSettings();
      if (this.#isLast) return;
      // Not awaited: it ends with a restart, which waits for this turn.
      if (this.lostRun.lostPhase === "securing") this.app.aside("lost_fail", this.app.lost.finishErasing());
      await this.platform.notices.follow(async (tap) => {
        await this.quietSwitch.whenReal();
        await this.app.aside("notif_tap_fail", takeResponse(this.app, tap));
      });
      await this.platform.tasks.attend(async (task) => {
        await this.quietSwitch.whenReal();
        if (isNoticeTask(task)) return this.#showNotices(task);
        if (task.slot === noAccount) return runMachineTask(this, task);
        if (task.slot === this.app.slot) await accountTask(task, this.platform.log)?.(this.app);
        // Another account sees for itself what else has fallen due, once it is open.
        else if (task.name === lostTask) await this.#runBeside(task);
      });
    });
  }

  /** For an account that isn't open, and in turn, so that nobody opens it meanwhile. Whoever wants to, ends this. */
  #runBeside(task: Task): Promise<void> {
    const { build, platform } = this;
    const beside: Platform = {
      ...platform,
      messageStore: (slot) => platform.messageStore(slot, true),
      rowFile: (slot) => platform.rowFile(slot, true),
    };
    return this.#turns.run(async () => {
      if (task.slot === this.app.slot) return;
      await runAlone(beside, build, task, this.app.ended);
      // The other account, which ran beside this one, has brought its words into memory.
      forgetSeed();
      if (await this.secureStoreOf(task.slot).onboarded.read()) return;
      await this.accountSlots.forget(task.slot);
      this.app.changed();
      // Nobody is left to choose from, and no account can begin in that slot. Not awaited: it waits for this turn.
      if (this.app.slot === signedOut && this.accountSlots.entries.length === 0)
        this.app.aside("restart_fail", this.restart());
    });
  }

  /**
   * Closes the account that is open, and opens the one that the computer is set to by now. In between, none is open.
   */
  restart(between?: () => Promise<void>): Promise<void> {
    return this.replaceApp(
      async () => {
        await between?.();
        return this.#isLast ? this.app.slot : this.accountSlots.slotToOpen();
      },
      (app, show) => {
        show();
        return app.start.loadSettings();
      },
    );
  }

  /**
   * Closes the application, and builds a new one for the slot that `between` gives. The views go over to it when `start`
   * says so, or else when that is done.
   */
  replaceApp(
    between: () => Promise<string>,
    start: (app: AppState, show: () => void) => Promise<void>,
  ): Promise<void> {
    // Close before queueing: the start that is ahead in the queue may be waiting for the account to end.
    this.app.close();
    return this.#turns.run(async () => {
      await this.app.close();
      await this.push.cancelAll();
      const slot = await between();
      if (this.#isLast) return;
      await this.bootHint.load(slot);
      // Over one connection, the relay would see that two accounts are the same person's.
      this.http = this.http.apart();
      this.app = new AppState(this, slot);
      const opening = this.openings + 1;
      const show = () => {
        this.openings = opening;
        this.changed();
      };
      await start(this.app, show).finally(show);
    });
  }

  /**
   * Shows the notices that are due. Of an account that isn't open, they say no more than behind the lock. After a log-out, nobody's are
   * shown.
   */
  async #showNotices(task: Task): Promise<void> {
    const { slot } = task;
    if (slot === this.app.slot) return this.app.notices.showDueNotices();
    // In turn, so that the account isn't opened meanwhile.
    await this.#turns.run(async () => {
      const { lang, platform, push } = this;
      const { leaving, signedIn } = this.accountSlots;
      if (slot === this.app.slot || !signedIn || leaving.has(slot)) return;
      const secureStore = this.secureStoreOf(slot);
      await new ScheduledNotices({ lang, platform, push, secureStore, slot }).showDue(() => true, task);
    });
  }

  /** The settings and secrets of any account, also of one that isn't open. */
  secureStoreOf(slot: string): SecureStore {
    return new SecureStore(this.platform, this.build.flavour, slot);
  }

  /** Another program has taken the account back, and the window's views go over to it as they are. */
  giveWayTo(next: Program): void {
    // The account may have been wiped meanwhile.
    if (next.app.relayAccountId === this.app.relayAccountId) next.app.home.resume(this.app.home.place);
    next.#openedLink ??= this.#openedLink;
    next.openings = this.openings;
    this.#next = next;
    this.changed();
  }

  /** For what the user does on the lock: the application that can answer, also while the window is still waking up. */
  async awake(): Promise<AppState> {
    if (!this.isResting) return this.app;
    this.noteUse?.();
    await this.until(() => this.#next !== undefined);
    return this.#next?.awake() ?? this.app;
  }

  stop(): Promise<void> {
    this.#isLast = true;
    this.app.close();
    return this.#turns.run(async () => {
      await this.app.close();
      this.netMeter.stop();
      this.#netMeter.stop();
    });
  }
}

/** Does what fell due while nobody has the application open, until it is told to stop. */
export async function runAlone(
  platform: Platform,
  build: Build,
  task: Task,
  stop: AbortSignal,
): Promise<void> {
  if (task.slot === noAccount) return runMachineTask({ platform, build }, task);
  if (isNoticeTask(task)) return showDueNotices(platform, build, task);
  const run = accountTask(task, platform.log);
  if (!run) return;
  const program = await Program.open(platform, build, { slot: task.slot });
  if (program.accountSlots.scope !== task.slot && task.name !== lostTask) return program.stop();
  const end = () => program.stop();
  stop.addEventListener("abort", end);
  try {
    stop.throwIfAborted();
    await program.app.start.loadAccount();
    // A lost device was killed, or switched off by a thief, before it was erased. No window may ever be opened again.
    if (program.lostRun.lostPhase === "securing") await program.app.lost.finishErasing();
    else await run(program.app);
  } finally {
    stop.removeEventListener("abort", end);
    await program.stop();
  }
}

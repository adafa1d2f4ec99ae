import type { HomePlace } from "#features/home/home.ts";
import { officialContactId } from "#features/people/contacts/official-account.ts";
import type { DuressCheck } from "#features/security/quiet/duress.ts";
import { sendDuressAlert } from "#features/security/quiet/quiet-alert.ts";
import { checkPhrase } from "#features/security/words/boxes/phrase-check.ts";
import { NetMeter } from "#net/health/net-meter.ts";
import type { Json } from "#records/message.ts";
import { AccountSlots } from "#storage/account-slots.ts";
import { KeyScope } from "#storage/key-scope.ts";
import type { QuietRows } from "#storage/rows/row-store.ts";
import { SecureStore } from "#storage/secure-store.ts";
import type { AppState } from "../app-state.ts";
import type { Program } from "../program.ts";
import type { QuietGate } from "./quiet-gate.ts";
import { standInsFor } from "./stand-ins.ts";

/** What the quiet session has in place of the program's own. */
interface Session {
  /** Knows of no other account. */
  readonly accountSlots: AccountSlots;
  readonly netMeter: NetMeter;
  /** For the pattern that leads back. */
  readonly duressCheck: DuressCheck | undefined;
  rows: QuietRows;
}

/** The real account, while it is closed. */
interface Waiting {
  readonly slot: string;
  readonly place: HomePlace;
  /** With their texts, if those were taken out. */
  readonly reminders: Json[] | undefined;
  /** Lets the real log go on. */
  readonly unmute: () => Promise<void>;
}

/**
 * Changes between the real account and the quiet session. That is a fresh application of the same slot behind a shut gate,
 * so nothing in it has ever seen what must stay hidden.
 */
export class QuietSwitch {
  #session: Session | undefined;
  #waiting: Waiting | undefined;
  #isAway = false;

  constructor(
    private readonly program: Program,
    private readonly gate: QuietGate,
  ) {}

  /** There is one while the gate is shut. */
  get session(): Readonly<Session> | undefined {
    return this.#session;
  }

  /** For whatever is meant for the real account and comes from outside. */
  whenReal(): Promise<void> {
    return this.program.until(() => !this.#isAway);
  }

  /** Locks the real account, sends the alert and opens the quiet session. At worst, that is empty. */
  async enter(): Promise<void> {
    const { program } = this;
    const real = program.app;
    this.#isAway = true;
    await real.appLock.close();
    // Otherwise the host would tell of real friends once this window is closed.
    await real.notices.cards.withdraw().catch(() => {});
    const reminders = await real.notices.scheduled.withdrawTexts().catch(() => undefined);
    const unmute = muted(this.gate.machine.eventLog);
    await sendDuressAlert(real);
    const duressCheck = await real.quiet.duressCheck().catch(() => undefined);
    const key = await real.secureStore.readOrCreateStoreBKey().catch(() => undefined);
    const listed = await real.secureStore.duressVisible.read().catch(() => []);
    const deleted = await real.secureStore.pendingDeletion.read().catch(() => []);
    await real.rows.open();
    if (real.ended.aborted) {
      // The account was wiped or left meanwhile.
      await this.#comeBack(unmute);
      return program.changed();
    }

    this.#waiting = { slot: real.slot, place: real.home.place, reminders, unmute };
    const texts = new Map<string, string>();
    let startLog = async () => {};
    await program.replaceApp(
      async () => {
        startLog = await this.#shut(real, texts, duressCheck);
        return real.slot;
      },
      async (quiet) => {
        await this.#handOver(real, await chosenIn(quiet, key, [...listed, officialContactId]), texts);
        await finishDeletion(quiet, deleted);
        await load(quiet);
        // Its first opening logs that the official chat is begun.
        await quiet.until(
          () => quiet.storeBoot.storeSettled || !quiet.storeBoot.isOpen || quiet.ended.aborted,
        );
        await startLog();
        quiet.appLock.noteOpened();
      },
    );
  }

  /** Opens the real account, behind its lock unless the user has just shown who they are. Gives whether it is open. */
  async leave({ isOwner = false } = {}): Promise<boolean> {
    const { program } = this;
    const waiting = this.#waiting;
    if (!waiting) return false;
    this.#waiting = undefined;
    await program.app.appLock.close();
    await program.replaceApp(
      async () => {
        await this.#end(waiting);
        return waiting.slot;
      },
      async (real) => {
        real.home.resume(waiting.place);
        await load(real);
        await this.#comeBack(waiting.unmute);
        if (!real.start.isClosed) real.appLock.noteOpened();
        else if (isOwner) await real.appLock.unlock();
      },
    );
    return !program.app.start.isClosed;
  }

  /** Signs the real account out, and asks whose turn it is. */
  async leaveToOthers(): Promise<void> {
    const { program } = this;
    const waiting = this.#waiting;
    if (!waiting) return;
    this.#waiting = undefined;
    await program.app.appLock.close();
    await program.replaceApp(
      async () => {
        await this.#end(waiting);
        // On a full disk, the real account opens behind its lock.
        await program.accountSlots.setActive(waiting.slot, false).catch(() => {});
        return program.accountSlots.slotToOpen();
      },
      async (app) => {
        await load(app);
        await this.#comeBack(waiting.unmute);
      },
    );
  }

  /** The machine is open again, and the real account has its reminders back. */
  async #end({ reminders, slot }: Waiting): Promise<void> {
    this.#session?.netMeter.stop();
    this.#session = undefined;
    this.gate.open();
    if (reminders)
      await this.program
        .secureStoreOf(slot)
        .scheduledNotices.save(reminders)
        .catch(() => {});
  }

  /** The quiet session doesn't have the words, but they open its lock like the real one. */
  async isOwnersPhrase(typed: string): Promise<boolean> {
    if (!this.#waiting) return false;
    const store = new SecureStore(this.gate.machine, this.program.build.flavour, this.#waiting.slot);
    return (await checkPhrase(store, typed, this.gate.machine.clock.now())) === true;
  }

  /** Gives a function that starts the quiet log, which must not tell how the session came to life. */
  async #shut(real: AppState, texts: Map<string, string>, duressCheck: DuressCheck | undefined) {
    const { build, platform } = this.program;
    const scope = new KeyScope(build.flavour, real.slot);
    const shared = new Set(real.secureStore.sharedNames.map((name) => scope.keyOf(name)));
    const standIns = standInsFor(this.gate, { build, root: real.storage.root, shared, texts });
    const startLog = muted(standIns.eventLog);
    this.gate.shut(standIns);
    const accountSlots = new AccountSlots(platform, build.flavour);
    await accountSlots.setActive(real.slot, true);
    this.#session = { accountSlots, duressCheck, netMeter: new NetMeter(platform), rows: new Map() };
    return startLog;
  }

  /** Copies what the catalogues of keys and rows let the quiet session read. */
  async #handOver(real: AppState, chosen: ReadonlySet<string>, texts: Map<string, string>): Promise<void> {
    const { rows, secureStore, slot } = real;
    const scope = new KeyScope(this.program.build.flavour, slot);
    const least = new Map([[secureStore.onboarded.name, "1"]]);
    for (const [name, text] of await secureStore.quietTexts(chosen).catch(() => least))
      texts.set(scope.keyOf(name), text);
    if (this.#session) this.#session.rows = rows.quietRows(chosen);
  }

  /** `whenReal` settles with the next change of the program. */
  async #comeBack(unmute: () => Promise<void>): Promise<void> {
    await unmute();
    this.#isAway = false;
  }
}

/**
 * The ids of the listed chats, and of the people in them. A chat that was begun in the quiet session doesn't count, or
 * whoever adds a person there would be shown what the real account knows of them.
 */
async function chosenIn(
  { clock, messageStore }: AppState,
  key: string | undefined,
  listed: string[],
): Promise<Set<string>> {
  try {
    if (key) await messageStore.openStoreB(key, clock.now());
    const chats = (await messageStore.loadConversations(false)).filter(({ contact }) =>
      listed.includes(contact.id),
    );
    return new Set(chats.flatMap(({ contact: { accountId, id } }) => (accountId ? [id, accountId] : id)));
  } catch {
    return new Set();
  }
}

/** Takes away what was deleted when the last run was killed. A start that was never unlocked hasn't done so yet. */
async function finishDeletion({ clock, messageStore }: AppState, deleted: readonly Json[]): Promise<void> {
  for (const { chat, id, ts } of deleted) {
    const message = await messageStore.messageRef(String(chat), `local:${id}`).catch(() => undefined);
    // What was written here since may have its id.
    if (message?.ts === ts)
      await messageStore.deleteMessage(String(chat), String(id), clock.now()).catch(() => {});
  }
}

/** Loads an application until there is something to show, since no launch picture hides the wait. */
async function load(app: AppState): Promise<void> {
  app.launch.skip();
  await app.start.loadSettings();
  await app.until(() => app.storeBoot.dataReady || app.ended.aborted);
}

/** Gives a function that lets the log go on. */
function muted(eventLog: { muteUntil(end: AbortSignal): Promise<void> }): () => Promise<void> {
  const end = new AbortController();
  // Fails only when the host is gone, and its log with it.
  const over = eventLog.muteUntil(end.signal).catch(() => {});
  return () => {
    end.abort();
    return over;
  };
}

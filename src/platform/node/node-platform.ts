/*
 * Gathers the Node.js parts of the platform into one object and ends them together. `open` does
 * what has to be awaited, namely the folder, key, secrets, vault and tasks, and hands the results
 * to a private constructor that wires up the rest without waiting. What needs a window rejects or
 * gives an empty answer here. Message stores and row files run in threads started on demand, where
 * a later one takes the place of an earlier one of its kind. `stop` first aborts one shared signal
 * and then ends the parts in order, with the files last, since others write through them.
 */
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import type { DiallerTable } from "#build";
import { openMedia, sealMedia } from "#crypto/media/media.ts";
import type { EventLog } from "#storage/event-log.ts";
import type { MessageStore } from "#storage/message-store.ts";
import type { RowFile } from "#storage/rows/row-file.ts";
import type { Clock } from "../clock.ts";
import type { Biometrics, Passkeys, Vault } from "../credentials.ts";
import { logError } from "../log-error.ts";
import {
  type Abilities,
  type Background,
  type DeepLinks,
  type Desk,
  type Device,
  type Display,
  type DoNotDisturb,
  type FacePhotos,
  type Front,
  type HandedFiles,
  type Installer,
  type Microphone,
  type Notices,
  type Pictures,
  type Platform,
  PlatformError,
  type Power,
  type Remote,
  type Seals,
  type Speaker,
  type Videos,
} from "../platform.ts";
import type { Rtc } from "../rtc.ts";
import { type LoginItem, nodeBackground } from "./background.ts";
import { Clipboard } from "./desktop/clipboard.ts";
import { ComputerSounds } from "./desktop/computer-sounds.ts";
import { NodeContacts } from "./desktop/contacts.ts";
import { Desktop } from "./desktop/desktop.ts";
import { NodeDoNotDisturb } from "./desktop/do-not-disturb.ts";
import { LinuxFingerReader } from "./desktop/finger-reader.ts";
import { GeoClue } from "./desktop/geo-clue.ts";
import { Modems } from "./desktop/modems.ts";
import { NodePower } from "./desktop/power.ts";
import { thisComputer } from "./device.ts";
import { NodeBackupFolders } from "./files/backup-folders.ts";
import { NodeExports } from "./files/exports.ts";
import { NodeFiles } from "./files/files.ts";
import { machineClock } from "./machine-clock.ts";
import { CarriedCallServers } from "./net/carried-call-servers.ts";
import { NodeHttp } from "./net/http.ts";
import { MediaStreams } from "./net/media-streams.ts";
import { NodeNet } from "./net/net.ts";
import { hasKeyRing, machineKey } from "./secrets/machine-key.ts";
import { NodeSecrets } from "./secrets/secrets.ts";
import { dropOld } from "./secrets/set-aside.ts";
import { keyRingVault, noVault } from "./secrets/vault.ts";
import { NodeServers } from "./servers/own-servers.ts";
import { NodeTasks } from "./tasks.ts";
import { ArchiveThreads } from "./threads/archives.ts";
import { JobThreads } from "./threads/jobs.ts";
import { type Store, StoreThread } from "./threads/store-threads.ts";

export interface NodePlatformOptions {
  /** Everything of this Velmura lies in here. */
  folder: string;
  /**
   * Its `log` is in use from the first step of `open`, before there is a platform.
   */
  eventLog: EventLog;
  /**
   * Without one, `open` makes a clock of the machine, and errors in its timers are logged as
   * "timer".
   */
  clock?: Clock;
  dialler?: DiallerTable;
  /** Where this user's own relay is, which it starts. */
  ownRelay?: (() => Promise<string>) | undefined;
  /**
   * Counts as false when left out.
   */
  keyRing?: boolean;
  /**
   * Its mere presence sets `can.install`.
   */
  installer?: Installer | undefined;
  /** Without it, as in tests, the user's folders and programs are those of "home" in `folder`. */
  desktop?: Desktop | undefined;
  /** The desktop's, and whether it has a service for them right now. */
  notices?: Notices & { isServed(): Promise<boolean> };
  /** Where the system can start this program at login. */
  loginItem?: LoginItem | undefined;
  /** Shows files to a window, where there is one. */
  addressOf?: (path: string, contentType: string) => string;
}

/**
 * Only `install` refuses. The questions get an ordinary answer, so that a caller may ask without
 * handling an error.
 */
const noInstaller: Installer = {
  install: () => Promise.reject(new PlatformError("not-available", "nobody would start a new build")),
  dropped: async () => [],
  hasRoom: async () => true,
};

/**
 * Reads as refused already, and asking doesn't change that. Cancelling succeeds, as nothing can
 * have been shown.
 */
const noNotices: Notices = {
  allowed: false,
  refused: true,
  ask: async () => false,
  show: noWindow,
  cancel: async () => {},
  cancelAll: async () => {},
  isShown: async () => false,
  follow: async () => {},
};

const noRtc: Rtc = {
  available: false,
  capture: noWindow,
  nextCamera: noWindow,
  captureScreen: noWindow,
  openServerLink: noWindow,
  canRecord: false,
  record: noWindow,
  playThrough: noWindow,
  outputs: async () => [],
  microphoneOf: noWindow,
  // Gives back a function that does nothing, so that the caller can end its following as usual.
  followOutputs: () => () => {},
  // Throws at once, whereas `noWindow` gives a rejected promise. A handler on a promise wouldn't
  // see this one.
  connect() {
    throw new PlatformError("not-available", "there is no window");
  },
};

/** A folder of the user's may lie on a network drive that has vanished, and never answer. */
const longestOutside = 3000;

/** The machine as one live application has it. All that was opened through it ends with `stop`. */
export class NodePlatform implements Platform {
  readonly can: Abilities;
  readonly device: Device = thisComputer();
  readonly http: NodeHttp;
  readonly net: NodeNet;
  readonly servers: NodeServers;
  readonly jobs: JobThreads;
  /** WebCrypto does this in threads of its own here. */
  readonly seals: Seals = { seal: sealMedia, open: openMedia };
  readonly archives: ArchiveThreads;
  readonly installer: Installer;
  readonly exports: NodeExports;
  readonly backupFolders: NodeBackupFolders;
  readonly streams: MediaStreams;
  readonly callServers: CarriedCallServers;
  readonly clipboard: Clipboard;
  readonly computerSounds: ComputerSounds;
  readonly fingerReader: LinuxFingerReader;
  readonly geoClue: GeoClue;
  readonly modems: Modems;
  readonly notices: Notices;
  readonly doNotDisturb: DoNotDisturb;
  readonly contacts: NodeContacts;
  readonly background: Background;
  /**
   * `noWindow` takes no notice of arguments and resolves to nothing, so the same function fits
   * members with quite different signatures.
   */
  readonly desk: Desk = {
    copy: noWindow,
    copyPicture: noWindow,
    paste: noWindow,
    clipboardFiles: noWindow,
    share: noWindow,
    handOver: noWindow,
    chooseFiles: noWindow,
    open: noWindow,
    openSiteSettings: noWindow,
    openUpi: noWindow,
  };
  readonly pictures: Pictures = {
    thumbnail: noWindow,
    fromHeic: noWindow,
    scaled: noWindow,
    cropped: noWindow,
    painted: noWindow,
    frames: noWindow,
    gif: noWindow,
  };
  readonly facePhotos: FacePhotos = { cut: noWindow, mask: noWindow, landmarks: noWindow };
  readonly videos: Videos = {
    measure: noWindow,
    poster: noWindow,
    frames: noWindow,
    trim: noWindow,
    smaller: noWindow,
    portable: noWindow,
  };
  /**
   * The list is empty rather than an error, so a caller finds no camera to open in the first
   * place.
   */
  readonly cameras: Platform["cameras"] = { list: async () => [], open: noWindow };
  readonly microphone: Microphone = { record: noWindow };
  readonly speaker: Speaker = { allowed: false, play: noWindow, check: noWindow, own: noWindow };
  readonly rtc = noRtc;
  readonly passkeys: Passkeys = { supported: async () => false, create: noWindow, assertion: noWindow };
  readonly biometrics: Biometrics = { possible: async () => false, enrol: noWindow, verify: noWindow };
  readonly locator: Platform["locator"] = { ask: async () => "off", position: noWindow };
  readonly power: Power;
  readonly deepLinks: DeepLinks = { follow: async () => {} };
  /**
   * Nothing is handed over without a window, so `take` gives an empty result that callers can go
   * through as any other.
   */
  readonly handedFiles: HandedFiles = {
    follow: async () => {},
    take: async () => ({ files: [], folders: 0 }),
  };
  readonly front: Front = { inFront: false, visible: false, follow: () => () => {} };
  readonly display: Display = {
    locked: false,
    follow: () => () => {},
    askToSeeLock: async () => false,
    followCaptures: () => () => {},
    keepAwake: () => () => {},
  };
  readonly log: Platform["log"];
  readonly eventLog: EventLog;
  /**
   * By kind and `beside`, such as "messageStore false". The slot isn't part of it, so another slot
   * takes the place of the one before.
   */
  readonly #stores = new Map<string, StoreThread>();
  /**
   * Aborted once, by `stop`. It also tells `#startStore` to refuse from then on.
   */
  readonly #end = new AbortController();
  /**
   * Settles when the threads that others have replaced are stopped. They are no longer in
   * `#stores`, so `stop` would miss them without this.
   */
  #closing: Promise<unknown> = Promise.resolve();

  /**
   * The order below matters: `net` goes into `servers` and `http`, `http` into `callServers`, and
   * `exports` into `backupFolders`, so each has to be made before it is handed on.
   */
  private constructor(
    readonly clock: Clock,
    readonly files: NodeFiles,
    readonly secrets: NodeSecrets,
    readonly vault: Vault,
    readonly tasks: NodeTasks,
    key: Uint8Array,
    options: NodePlatformOptions,
  ) {
    this.can = { notify: false, clipboard: false, share: false, install: options.installer !== undefined };
    this.installer = options.installer ?? noInstaller;
    this.notices = options.notices ?? noNotices;
    // A function and not a value, since the service may come and go while the program runs.
    // Without `notices` the answer is false.
    const canNotify = async () => options.notices?.isServed() ?? false;
    this.background = nodeBackground(files, canNotify, options.loginItem);
    this.eventLog = options.eventLog;
    this.log = this.eventLog.log;
    const desktop = options.desktop ?? Desktop.within(join(files.root, "home"));
    // The parts that get this `machine` share one signal, so a single abort in `stop` reaches them
    // all.
    const machine = desktop.machine.until(this.#end.signal);
    this.net = new NodeNet(clock, options.dialler ?? {}, files, machine, options.ownRelay);
    this.servers = new NodeServers(clock, this.net, files);
    this.http = new NodeHttp({ clock, files, net: this.net });
    this.power = new NodePower(machine);
    this.contacts = new NodeContacts(machine, files.root);
    this.doNotDisturb = new NodeDoNotDisturb(machine);
    this.exports = new NodeExports(files, desktop);
    this.backupFolders = new NodeBackupFolders(files, desktop, this.exports, key);
    this.clipboard = new Clipboard(machine);
    this.computerSounds = new ComputerSounds(machine);
    this.modems = new Modems(machine);
    this.geoClue = new GeoClue(machine);
    this.fingerReader = new LinuxFingerReader(machine);
    this.streams = new MediaStreams(files);
    this.callServers = new CarriedCallServers(this.http);
    this.jobs = new JobThreads(files.root, this.#failed("job-thread"));
    this.archives = new ArchiveThreads(files.root, this.#failed("archive-thread"));
  }

  /**
   * A constructor can't wait, so all that has to be awaited is done here. If a step that is
   * awaited fails, no platform is made.
   */
  static async open(options: NodePlatformOptions): Promise<NodePlatform> {
    const { log } = options.eventLog;
    const clock = options.clock ?? machineClock((error) => logError(log, "timer", error));
    const files = new NodeFiles(options.folder, options.addressOf);
    await files.prepare();
    // Has to come before the secrets, which are opened with this key.
    const key = await machineKey(files, options.keyRing ?? false);
    // Not awaited, so that old folders don't hold up the start. A failure is only logged.
    dropOld(files, clock.now()).catch((error) => logError(log, "set_aside", error));
    const secrets = await NodeSecrets.open(files, key);
    // Goes by what `hasKeyRing` finds, not by the `keyRing` option.
    const vault = (await hasKeyRing(files)) ? keyRingVault : noVault;
    const tasks = await NodeTasks.open(files, clock, log);
    return new NodePlatform(clock, files, secrets, vault, tasks, key, options);
  }

  /**
   * With `beside`, a second store stays open next to the first. After slots "a" and then "b"
   * without it, only "b" is left running; slot "c" with it leaves "b" alone.
   */
  messageStore(slot: string, beside = false): Remote<MessageStore> {
    return this.#startStore("messageStore", slot, beside);
  }

  rowFile(slot: string, beside = false): Remote<RowFile> {
    return this.#startStore("rowFile", slot, beside);
  }

  /**
   * Gives the remote at once, without waiting until the thread that it replaces has stopped.
   */
  #startStore<T extends object>(store: Store, slot: string, beside: boolean): T {
    // The slot goes to the thread along with a folder, so dots and slashes are refused, as in
    // "../x". An empty slot passes.
    if (!/^[a-z0-9]*$/.test(slot)) throw new PlatformError("outside", `not an account's slot: ${slot}`);
    // `stop` goes through `#stores` once, so a thread started after that would be left running.
    if (this.#end.signal.aborted) throw new PlatformError("gone", "this machine is no longer open");
    const place = `${store} ${beside}`;
    // Joined with the earlier ones instead of replacing them, so that `stop` waits for every
    // thread replaced so far. The first in its place adds nothing.
    this.#closing = Promise.all([this.#closing, this.#stores.get(place)?.stop()]);
    const thread = new StoreThread(store, { folder: this.files.support, slot }, this.#failed(store));
    this.#stores.set(place, thread);
    return thread.remote();
  }

  /** Ends all that was opened. Whoever still holds a part of it can't change anything from here on. */
  async stop(): Promise<void> {
    // First, so that no store can be started during the waits below, and the threads in `#stores`
    // stay the same until they are stopped.
    this.#end.abort();
    this.streams.stop();
    this.fingerReader.stop();
    this.callServers.stop();
    // Both are told to stop at the same time, so they share the one limit instead of having one
    // each.
    const outside = Promise.all([this.exports.stop(), this.backupFolders.stop()]);
    // After 3000 ms the rest is ended without them. The timer has no `ref`, so it doesn't keep the
    // process alive when they were quicker.
    await Promise.race([outside, sleep(longestOutside, undefined, { ref: false })]);
    await this.tasks.stop();
    await this.http.close();
    this.net.stop();
    await Promise.all([this.jobs.stop(), this.archives.stop()]);
    // Replaced threads are in `#closing`, those still in their place in `#stores`. Both have to
    // end before the files do.
    await Promise.all([this.#closing, ...[...this.#stores.values()].map((thread) => thread.stop())]);
    // Writes of secrets go through `files`, so they have to be done before those stop.
    await this.secrets.idle();
    await this.files.stop();
  }

  /**
   * Makes a handler that names the part in the log. It reads `log` only when an error comes.
   */
  #failed(event: string): (error: unknown) => void {
    return (error) => logError(this.log, event, error);
  }
}

/**
 * Being async, it rejects instead of throwing at the call.
 */
async function noWindow(): Promise<never> {
  throw new PlatformError("not-available", "there is no window");
}

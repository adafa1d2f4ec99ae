import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { hour, minute } from "#core/durations.ts";
import { loadSodium } from "#crypto/primitives/sodium.ts";
import type { Clock, Timer } from "#platform/clock.ts";
import type { FolderHold } from "#platform/node/files/folder-hold.ts";
import { machineClock } from "#platform/node/machine-clock.ts";
import { Accounts } from "./accounts/accounts.ts";
import { Blocks } from "./accounts/blocks.ts";
import { Codes } from "./accounts/codes.ts";
import { Keys } from "./accounts/keys.ts";
import { Lost } from "./accounts/lost.ts";
import { Notices } from "./accounts/notices.ts";
import { Pins } from "./accounts/pins.ts";
import { Recoveries } from "./accounts/recoveries.ts";
import { Rotations } from "./accounts/rotations.ts";
import { SignIn } from "./accounts/sign-in.ts";
import { Tokens } from "./accounts/tokens.ts";
import { Website } from "./accounts/website.ts";
import { Blobs } from "./blobs/blobs.ts";
import { Board } from "./board/board.ts";
import { CallServer, type CallServerOptions, type Serving } from "./call-server/call-server.ts";
import { Cloud } from "./cloud/cloud.ts";
import { putBackAt, putBackLately } from "./copies/put-back-note.ts";
import { Approvals } from "./devices/approvals.ts";
import { DeviceLists } from "./devices/device-lists.ts";
import { Devices } from "./devices/devices.ts";
import { Linking } from "./devices/linking.ts";
import { Previews } from "./devices/previews.ts";
import { Push } from "./devices/push.ts";
import { Removed } from "./devices/removed.ts";
import { Beacons } from "./discovery/beacons.ts";
import { BlindSigner } from "./discovery/blind-signer.ts";
import { NumberCheck, type NumberRule } from "./discovery/number-check.ts";
import { Corpus } from "./downloads/corpus.ts";
import { PublishedFiles } from "./downloads/published-files.ts";
import { Orgs } from "./orgs/orgs.ts";
import { PageFiles } from "./pages/page-files.ts";
import { Envelopes } from "./queues/envelopes.ts";
import { Online } from "./queues/online.ts";
import { handoverMs } from "./server/disk/database.ts";
import { hold } from "./server/disk/hold.ts";
import { Spare } from "./server/disk/spare.ts";
import { Store } from "./server/disk/store.ts";
import { Sweeps } from "./server/disk/sweeps.ts";
import { remembered, steps } from "./server/disk/tables.ts";
import { type Limits, usualLimits } from "./server/limits.ts";
import { Reminders } from "./server/reminders.ts";
import { HttpDoor } from "./server/requests/http.ts";
import { Refusal } from "./server/requests/refusal.ts";
import { Sockets } from "./server/requests/sockets.ts";
import type { Staging } from "./server/requests/staging.ts";
import { DiskShare } from "./server/shares/disk-share.ts";
import { Rates } from "./server/shares/rates.ts";
import { Shares } from "./server/shares/shares.ts";
import { Work } from "./server/shares/work.ts";
import { Turn, type TurnService } from "./turn/turn.ts";
import { Zidure } from "./zidure/zidure.ts";

export interface RelayOptions {
  /** 0 takes a free one. */
  port: number;
  host?: string;
  /** Everything that the relay keeps lies in here. */
  folder: string;
  /** Where callers reach this machine's TURN server, when that isn't `host`. */
  turnAddress?: string | undefined;
  /** A TURN server in place of the relay's own. */
  turnService?: TurnService | undefined;
  /** Without it, large group calls stay on their members' own connections. */
  callServer?: CallServerOptions | undefined;
  /** What the ticket screen calls this relay's support board. */
  boardName?: string;
  /** Without it no account has to prove a phone number. */
  numberRule?: NumberRule | undefined;
  /** False closes the public side: profiles, posts, and all that people do with them. */
  publicSide?: boolean | undefined;
  /** False takes no new organisations. */
  newOrgs?: boolean | undefined;
  /** What it serves for download beside what its owner has published, such as the packs that come with a build. */
  shippedFolder?: string;
  clock?: Clock;
  limits?: Partial<Limits>;
  /** Only tests have it. */
  staging?: (relay: Relay) => Staging;
  /** Told of faults of the relay's own, never of what somebody sent. */
  log?: (what: string, error: unknown) => void;
  /** Told what whoever runs the relay has to see to. */
  remind?: (text: string) => void;
}

const features = [
  "send_batch",
  "ephemeral",
  "presence_many",
  "chunked_media",
  "sealed_only",
  "link_v3",
  "device_lists",
  "session_v2",
  "shed_words",
  "rotation",
] as const;
export type Feature = (typeof features)[number];

/** A clock that is set by more than this was wrong before, as on a computer that keeps no time while it is off. */
const clockJump = 10_000;
/** How often the clock is looked at. It may also be wrong for moments only, as when a virtual machine is moved. */
const clockLooks = 5000;

/** A base class, so that these fields are set before the field initialisers of `Relay` build the groups of calls. */
abstract class RelayBase {
  readonly clock: Clock;
  readonly limits: Limits;
  readonly features: Set<string> = new Set(features);
  readonly store: Store;
  readonly rates: Rates;
  readonly shares: Shares;
  readonly online = new Online();
  protected readonly spare: Spare;
  readonly disk: DiskShare;
  readonly reminders: Reminders;

  constructor(protected readonly options: RelayOptions) {
    this.clock = options.clock ?? machineClock((error) => this.failed("timer", error));
    this.limits = { ...usualLimits, ...options.limits };
    this.spare = new Spare(options.folder);
    this.store = new Store(options.folder, steps, { remembered });
    this.rates = new Rates(this.clock);
    this.disk = new DiskShare(options.folder, this.limits, () => this.expected);
    this.shares = new Shares(this.limits);
    this.reminders = new Reminders(this.clock, options.remind ?? ((text) => console.error(`relay: ${text}`)));
  }

  /** What uploads that have begun will still bring. */
  protected abstract get expected(): number;

  /** A fault of the relay's own. */
  failed(what: string, error: unknown): void {
    // The failure may come of a full disk.
    this.spare.giveWhenFull();
    const log = this.options.log ?? ((what, error) => console.error(`relay: ${what}:`, error));
    log(what, error);
  }
}

/** Passes on envelopes without knowing who wrote them. */
export class Relay extends RelayBase {
  readonly tokens = new Tokens(this);
  readonly work = new Work(this);
  readonly accounts = new Accounts(this);
  readonly signIn = new SignIn(this);
  readonly keys = new Keys(this);
  readonly devices = new Devices(this);
  readonly removed = new Removed(this);
  readonly blocks = new Blocks(this);
  readonly approvals = new Approvals(this);
  readonly deviceLists = new DeviceLists(this);
  readonly linking = new Linking(this);
  readonly pins = new Pins(this);
  readonly recoveries = new Recoveries(this);
  readonly notices = new Notices(this);
  readonly lost = new Lost(this);
  readonly rotations = new Rotations(this);
  readonly codes = new Codes(this);
  readonly website = new Website(this);
  readonly push = new Push(this);
  readonly previews = new Previews(this);
  readonly blobs = new Blobs(this, join(this.options.folder, "blobs"));
  readonly turn = new Turn(this);
  readonly callServer = new CallServer(this);
  readonly envelopes = new Envelopes(this);
  readonly board = new Board(this, this.options.folder, this.options.boardName);
  readonly blindSigner = new BlindSigner(this);
  readonly beacons = new Beacons(this);
  readonly numberCheck = new NumberCheck(this, this.options.numberRule);
  readonly zidure = new Zidure(this, this.options.folder, this.options.publicSide ?? true);
  readonly orgs = new Orgs(this, this.options.folder, this.options.newOrgs ?? true);
  readonly cloud = new Cloud(this, join(this.options.folder, "cloud"));
  readonly corpus = new Corpus(join(this.options.folder, "corpus.json"));
  readonly published = new PublishedFiles(join(this.options.folder, "published"), this.options.shippedFolder);
  readonly pages = new PageFiles();
  readonly putBackAt = putBackAt(this.options.folder);
  readonly test = this.options.staging?.(this);

  #stores = [this.store, this.zidure.store, this.orgs.store, this.cloud.store];
  #sockets = new Sockets(this);
  #serving: Serving;
  // Whichever of the fields above has `calls` answers them, and whichever has a `sweep` is swept.
  #door = new HttpDoor(
    this,
    Object.values(this).flatMap((group) => group?.calls ?? []),
  );
  #sweeps = new Sweeps(
    this,
    Object.values(this).filter((group) => group?.sweep),
    this.#stores,
  );
  #lead = this.clock.now() - this.clock.steady();
  #tellsTime: Timer | undefined;
  #followsClock = this.clock.every(clockLooks, () => {
    const lead = this.clock.now() - this.clock.steady();
    if (Math.abs(lead - this.#lead) < clockJump) return;
    this.#lead = lead;
    // By then it mostly is right. One that jumps on and on has everybody come back no more often than this.
    this.#tellsTime ??= this.clock.after(minute, () => this.#tellTime());
  });
  #looks = this.clock.every(10 * minute, () => this.look());

  private constructor(
    private readonly server: Server,
    private readonly held: FolderHold,
    options: RelayOptions,
  ) {
    super(options);
    this.#serving = {
      request: (request, response) => {
        // Devices compare it with the times of their envelopes.
        response.setHeader("date", new Date(this.clock.now()).toUTCString());
        return this.#door.answer(request, response);
      },
      upgrade: (request, socket, head) => this.#sockets.open(request, socket, head),
    };
    server.on("request", this.#serving.request).on("upgrade", this.#serving.upgrade);
    // Many that never ask for anything would take all that the machine can open. Behind a proxy, a request tells whose one is.
    server.on("connection", (socket) => this.shares.connection(socket, socket.remoteAddress ?? ""));
    // A large file may take its time on a slow line, but not stand still.
    server.requestTimeout = hour;
    server.timeout = 2 * minute;
    // Longer than proxies keep an idle connection. If the relay closed it first, the next request could be lost on it.
    server.keepAliveTimeout = 5 * minute;
  }

  /** Fails with EADDRINUSE when the port is taken. */
  static async start(options: RelayOptions): Promise<Relay> {
    await loadSodium();
    const server = createServer();
    await new Promise<void>((resolve, reject) => {
      server.once("error", reject).listen(options.port, options.host ?? "127.0.0.1", resolve);
    });
    let held: FolderHold | undefined;
    try {
      // Only once it has the port: another relay that has the port has the folder too. Two on one would each miss what the other was given.
      held = hold(options.folder, handoverMs, `Another relay uses ${options.folder}.`);
      const relay = new Relay(server, held, options);
      await relay.turn.start(options);
      await relay.callServer.start(options, relay.#serving);
      relay.#started();
      return relay;
    } catch (error) {
      held?.end();
      server.close();
      throw error;
    }
  }

  get url(): string {
    const { address, port } = this.server.address() as AddressInfo;
    return `http://${address}:${port}`;
  }

  /** Runs the work in one transaction, and gives its result once that is on disk. */
  async carryOut<T>(work: () => T): Promise<T> {
    const outcome = this.#whole(work);
    await Promise.all(this.#stores.map((store) => store.onDisk()));
    if ("refusal" in outcome) throw outcome.refusal;
    return outcome.answer;
  }

  #whole<T>(work: () => T): { answer: T } | { refusal: Refusal } {
    try {
      return this.store.whole(() => {
        try {
          return { answer: work() };
        } catch (error) {
          if (error instanceof Refusal) return { refusal: error };
          throw error;
        }
      });
    } catch (error) {
      // Whoever runs the relay has the file open. All of the call is undone, so it can be tried again.
      if ((error as { code?: string }).code === "SQLITE_BUSY") throw new Refusal(503, "busy");
      throw error;
    }
  }

  protected get expected(): number {
    return this.blobs.expected + this.cloud.expected;
  }

  /** Asks everybody to come back after so long, and closes their connections. */
  drain(reconnectIn: number): void {
    this.#sockets.drain(reconnectIn);
  }

  async stop(): Promise<void> {
    this.#followsClock.stop();
    this.#tellsTime?.stop();
    this.#looks.stop();
    await this.#sweeps.stop();
    this.rotations.end();
    this.turn.stop();
    await this.callServer.stop();
    const closed = new Promise((resolve) => this.server.close(resolve));
    await this.#sockets.stop();
    this.server.closeAllConnections();
    this.shares.stop();
    await closed;
    await this.#door.idle();
    await Promise.all([this.blobs, this.zidure, this.cloud].map(({ files }) => files.stop()));
    await Promise.all(this.#stores.map((store) => store.close()));
    this.board.close();
    this.held.end();
  }

  /** Reminds whoever runs the relay of what isn't as it should be. Senders try again what isn't taken, so nobody else would tell. */
  look(): void {
    const { folder } = this.options;
    this.spare.giveWhenFull();
    this.spare.takeAgain();
    const refused = this.disk.refused;
    this.reminders.remind("room", refused && `Little room is left on the disk of ${folder}: ${refused}.`);
    this.reminders.remind("older copy", putBackLately(folder, this.clock.now()));
  }

  /** Has all devices join anew after the clock was set: they ask for the time as they join, and would go by a wrong one for hours. */
  #tellTime(): void {
    this.#tellsTime = undefined;
    this.envelopes.dateNoLater();
    this.drain(1000);
  }

  #started(): void {
    this.spare.takeAgain();
    for (const store of this.#stores) store.serve();
    this.board.serve();
  }
}

import type { VelmuraIdentity } from "../crypto/identity.ts";
import { Devices } from "../devices/devices.ts";
import { SelfSync } from "../devices/self-sync.ts";
import { Home } from "../home/home.ts";
import { Languages } from "../language/languages.ts";
import { ChatExport } from "../messaging/chat-export.ts";
import { ChatHistory } from "../messaging/chat-history.ts";
import { ChatSettings } from "../messaging/chat-settings.ts";
import { Controls } from "../messaging/controls.ts";
import { Conversations } from "../messaging/conversations.ts";
import { Disappearing } from "../messaging/disappearing.ts";
import { Incoming } from "../messaging/incoming.ts";
import { RelayLink } from "../messaging/link.ts";
import { LinkCards } from "../messaging/link-cards.ts";
import { MessagePins } from "../messaging/message-pins.ts";
import { Messages } from "../messaging/messages.ts";
import { Originals } from "../messaging/originals.ts";
import { Outbox } from "../messaging/outbox.ts";
import { Outgoing } from "../messaging/outgoing.ts";
import { PeerDevices } from "../messaging/peer-devices.ts";
import { PeerKeys } from "../messaging/peer-keys.ts";
import { Pings } from "../messaging/pings.ts";
import { Profile } from "../messaging/profile.ts";
import { Protection } from "../messaging/protection.ts";
import { ReadMarks } from "../messaging/read-marks.ts";
import { Receipts } from "../messaging/receipts.ts";
import { Scheduled } from "../messaging/scheduled.ts";
import { Sealing } from "../messaging/sealing.ts";
import { Sessions } from "../messaging/sessions.ts";
import { Typing } from "../messaging/typing.ts";
import type { RelayApi } from "../net/api/relay-api.ts";
import type { RelayChannel } from "../net/relay-channel.ts";
import { Blocks } from "../people/blocks.ts";
import { Contacts } from "../people/contacts.ts";
import { Evidence } from "../people/evidence.ts";
import { Handles } from "../people/handles.ts";
import { Invites } from "../people/invites.ts";
import { OfficialChat } from "../people/official-chat.ts";
import { Requests } from "../people/requests.ts";
import { Website } from "../people/website.ts";
import { AccountClock, type Clock } from "../platform/clock.ts";
import { logError } from "../platform/log-error.ts";
import type { Platform } from "../platform/platform.ts";
import { AccountPin } from "../security/account-pin.ts";
import { AppLock } from "../security/app-lock.ts";
import { Onboarding } from "../security/onboarding.ts";
import { QuietSession } from "../security/quiet-session.ts";
import { Recovery } from "../security/recovery.ts";
import { VelmuraStorage } from "../storage/velmura-storage.ts";
import { AvatarPhotos } from "../ui/avatars/avatar-photos.ts";
import { Snacks } from "../ui/over/snacks.ts";
import { Accounts } from "./accounts.ts";
import { Appearance } from "./appearance.ts";
import { CardPrefs } from "./card-prefs.ts";
import { ChangeNotifier } from "./change-notifier.ts";
import { DeepLinks } from "./deep-links.ts";
import { Family, type Moments } from "./family.ts";
import { Launch } from "./launch.ts";
import { Lifecycle } from "./lifecycle.ts";
import { Navigation } from "./navigation.ts";
import { MessageNotices } from "./notices.ts";
import { Pages } from "./pages.ts";
import { PowerInfo } from "./power.ts";
import type { Program } from "./program.ts";
import { relayOf } from "./relay.ts";
import { Settings } from "./settings.ts";
import { Start } from "./start.ts";
import { StorageUse } from "./storage-use.ts";
import { StoreBoot } from "./store-boot.ts";
import { StoreUpkeep } from "./store-upkeep.ts";

const hangUpPatience = 2000;

/** What every family stands on; set before the first one is built. */
class Ground extends ChangeNotifier {
  protected readonly end = new AbortController();
  /** Fires when the account is closed. */
  readonly ended = this.end.signal;
  /** Its timers end with the account. */
  readonly clock: Clock;
  readonly log: Platform["log"];

  constructor(
    readonly program: Program,
    /** The account's place on this computer; the first one has no name. */
    readonly slot: string,
  ) {
    super();
    const { clock, log } = program.platform;
    this.log = log;
    this.clock = new AccountClock(clock, (error) => logError(log, "timer", error), this.ended);
  }

  /** For work that nobody waits for: what goes wrong is logged, but for what the end of the account cut off. */
  async aside(event: string, work: Promise<unknown>): Promise<void> {
    try {
      await work;
    } catch (error) {
      if (!this.ended.aborted) logError(this.program.platform.log, event, error);
    }
  }
}

/** The application of one account: a hall from which every family of operations is reached by its name. */
export class AppState extends Ground {
  #closed: Promise<void> | undefined;
  readonly secureStore = this.program.secureStoreOf(this.slot);
  readonly storage = new VelmuraStorage(this.program.platform, this.slot);
  readonly messageStore = this.program.platform.messageStore(this.slot);
  readonly relay: RelayApi = relayOf(this);
  /** None before there is an account. */
  identity: VelmuraIdentity | undefined;
  /** The name that the relay gave the account. */
  relayAccountId: string | undefined;
  /** None while the account isn't connected. */
  relayChannel: RelayChannel | undefined;

  readonly start = new Start(this);
  readonly launch = new Launch(this);
  readonly lifecycle = new Lifecycle(this);
  readonly settings = new Settings(this);
  readonly power = new PowerInfo(this);
  readonly pages = new Pages(this);
  readonly snacks = new Snacks(this);
  readonly avatarPhotos = new AvatarPhotos(this);
  readonly navigation = new Navigation(this);
  readonly home = new Home(this);
  readonly deepLinks = new DeepLinks(this);
  readonly appearance = new Appearance(this);
  readonly cardPrefs = new CardPrefs(this);
  readonly languages = new Languages(this);
  readonly notices = new MessageNotices(this);
  readonly onboarding = new Onboarding(this);
  readonly accounts = new Accounts(this);
  readonly accountPin = new AccountPin(this);
  readonly appLock = new AppLock(this);
  readonly recovery = new Recovery(this);
  readonly link = new RelayLink(this);
  readonly conversations = new Conversations(this);
  readonly protection = new Protection(this);
  readonly disappearing = new Disappearing(this);
  readonly chatHistory = new ChatHistory(this);
  readonly outgoing = new Outgoing(this);
  readonly incoming = new Incoming(this);
  readonly receipts = new Receipts(this);
  readonly scheduled = new Scheduled(this);
  readonly controls = new Controls(this);
  readonly typing = new Typing(this);
  readonly outbox = new Outbox(this);
  readonly messages = new Messages(this);
  readonly messagePins = new MessagePins(this);
  readonly pings = new Pings(this);
  readonly linkCards = new LinkCards(this);
  readonly originals = new Originals(this);
  readonly chatSettings = new ChatSettings(this);
  readonly readMarks = new ReadMarks(this);
  readonly chatExport = new ChatExport(this);
  readonly sessions = new Sessions(this);
  readonly peerKeys = new PeerKeys(this);
  readonly peerDevices = new PeerDevices(this);
  readonly sealing = new Sealing(this);
  readonly devices = new Devices(this);
  readonly selfSync = new SelfSync(this);
  readonly contacts = new Contacts(this);
  readonly requests = new Requests(this);
  readonly blocks = new Blocks(this);
  readonly evidence = new Evidence(this);
  readonly officialChat = new OfficialChat(this);
  readonly invites = new Invites(this);
  readonly handles = new Handles(this);
  readonly website = new Website(this);
  readonly profile = new Profile(this);
  readonly storageUse = new StorageUse(this);
  readonly quiet = new QuietSession(this);
  readonly storeBoot = new StoreBoot(this);
  readonly storeUpkeep = new StoreUpkeep(this);

  /** Nothing of this account goes on after this. */
  close(): Promise<void> {
    this.#closed ??= this.#close();
    return this.#closed;
  }

  /**
   * Tells the families, in the order above. One that fails is logged and doesn't keep it from the next; whoever
   * needs to know gets the failures.
   */
  async tell(moment: keyof Moments): Promise<unknown[]> {
    const failures: unknown[] = [];
    for (const [name, family] of Object.entries(this)) {
      if (this.#isOver(moment)) break;
      if (!(family instanceof Family)) continue;
      try {
        await (family as Partial<Moments>)[moment]?.();
      } catch (error) {
        if (this.#isOver(moment)) break;
        failures.push(error);
        logError(this.program.platform.log, `moment_${moment}`, error, { family: name });
      }
    }
    return failures;
  }

  /** The account was closed, or the lock has closed its history, before everybody was told. */
  #isOver(moment: keyof Moments): boolean {
    if (moment === "stop") return false;
    return this.ended.aborted || (moment === "storeOpened" && !this.storeBoot.isOpen);
  }

  /** Ends the calls of this account. Nobody waits long for that. */
  async hangUp(): Promise<void> {
    await this.aside(
      "hang_up_fail",
      this.clock.within(hangUpPatience, () => this.tell("hangUp")),
    );
  }

  async #close(): Promise<void> {
    await this.hangUp();
    // Before anything waits, or what is still loading could wait for ever for something that only this ends.
    this.end.abort();
    this.changed();
    await this.tell("stop");
    this.secureStore.close();
    this.storage.close();
    // Its thread, or the way to it, may be gone already.
    await this.messageStore.close().catch(() => {});
  }
}

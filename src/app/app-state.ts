import { ChangeNotifier } from "#core/change-notifier.ts";
import { type Family, familiesOf, type MisspeltMoments, type Moments } from "#core/family.ts";
import { Pages } from "#core/pages.ts";
import { Settings } from "#core/settings/settings.ts";
import type { VelmuraIdentity } from "#crypto/identity/identity.ts";
import { Backups } from "#features/backup/backups.ts";
import { Calls } from "#features/calls/calls.ts";
import { Cards } from "#features/cards/cards.ts";
import { Book } from "#features/devices/book/book.ts";
import { Devices } from "#features/devices/devices.ts";
import { Linking } from "#features/devices/linking.ts";
import { SelfSync } from "#features/devices/self-sync.ts";
import { Faces } from "#features/faces/faces.ts";
import { Flashes } from "#features/flashes/flashes.ts";
import { Groups } from "#features/groups/groups.ts";
import { Help } from "#features/help/help.ts";
import { Home } from "#features/home/home.ts";
import { Media } from "#features/media/media.ts";
import { ChatExport } from "#features/messaging/chats/chat-export.ts";
import { ChatHistory } from "#features/messaging/chats/chat-history.ts";
import { ChatSettings } from "#features/messaging/chats/chat-settings.ts";
import { Conversations } from "#features/messaging/chats/conversations.ts";
import { Disappearing } from "#features/messaging/chats/disappearing.ts";
import { Protection } from "#features/messaging/chats/protection.ts";
import { ReadMarks } from "#features/messaging/chats/read-marks.ts";
import { Typing } from "#features/messaging/chats/typing.ts";
import { Absence } from "#features/messaging/connection/absence.ts";
import { Endings } from "#features/messaging/connection/endings.ts";
import { RelayConnection } from "#features/messaging/connection/relay-connection.ts";
import { MessagePins } from "#features/messaging/messages/message-pins.ts";
import { Messages } from "#features/messaging/messages/messages.ts";
import { Originals } from "#features/messaging/messages/originals.ts";
import { Receipts } from "#features/messaging/messages/receipts.ts";
import { WatchedMessages } from "#features/messaging/messages/watched-messages.ts";
import { PeerDevices } from "#features/messaging/peers/devices/peer-devices.ts";
import { PeerMoves } from "#features/messaging/peers/moves/peer-moves.ts";
import { PeerKeys } from "#features/messaging/peers/peer-keys.ts";
import { Profile } from "#features/messaging/peers/profile.ts";
import { Sealing } from "#features/messaging/peers/sealing.ts";
import { Incoming } from "#features/messaging/receiving/incoming.ts";
import { Controls } from "#features/messaging/sending/controls.ts";
import { FanOut } from "#features/messaging/sending/fan-out.ts";
import { Gate } from "#features/messaging/sending/gate.ts";
import { LinkCards } from "#features/messaging/sending/link-cards.ts";
import { Outbox } from "#features/messaging/sending/outbox/outbox.ts";
import { Redrive } from "#features/messaging/sending/outbox/redrive.ts";
import { Outgoing } from "#features/messaging/sending/outgoing.ts";
import { Scheduled } from "#features/messaging/sending/scheduled.ts";
import { TakenBack } from "#features/messaging/sending/taken-back.ts";
import { Sessions } from "#features/messaging/sessions/sessions.ts";
import { Notices } from "#features/notifications/notices.ts";
import { Orgs } from "#features/orgs/orgs.ts";
import { Circles } from "#features/people/circles/circles.ts";
import { Blocks } from "#features/people/contacts/blocks.ts";
import { Contacts } from "#features/people/contacts/contacts.ts";
import { ContactsFile } from "#features/people/contacts/contacts-file.ts";
import { OfficialChat } from "#features/people/contacts/official-chat.ts";
import { Requests } from "#features/people/contacts/requests.ts";
import { Discovery } from "#features/people/discovery/discovery.ts";
import { Handles } from "#features/people/handles/handles.ts";
import { Invites } from "#features/people/invites/invites.ts";
import { Avatars } from "#features/people/pictures/avatars.ts";
import { Presence } from "#features/people/presence/presence.ts";
import { AbuseKeys } from "#features/people/reports/abuse-keys.ts";
import { Evidence } from "#features/people/reports/evidence.ts";
import { Reports } from "#features/people/reports/reports.ts";
import { Website } from "#features/people/website/website.ts";
import { Pings } from "#features/pings/pings.ts";
import { Reruv } from "#features/reruv/reruv.ts";
import { Safety } from "#features/safety/safety.ts";
import { SecurityAlerts } from "#features/security/alerts/security-alerts.ts";
import { VerifyPrompts } from "#features/security/alerts/verify-prompts.ts";
import { AppLock } from "#features/security/lock/app-lock.ts";
import { BiometricAuth } from "#features/security/lock/biometric-auth.ts";
import { LostDevice } from "#features/security/lost/lost-device.ts";
import { FormerKeys } from "#features/security/new-words/former-keys.ts";
import { NewWords } from "#features/security/new-words/new-words.ts";
import { Onboarding } from "#features/security/onboarding/onboarding.ts";
import { AccountPin } from "#features/security/pin/account/account-pin.ts";
import { QuietSession } from "#features/security/quiet/quiet-session.ts";
import { Recovery } from "#features/security/recovery/recovery.ts";
import { RelayAccount } from "#features/security/relay-account/relay-account.ts";
import { PowerInfo } from "#features/settings/battery/power.ts";
import { CardPrefs } from "#features/settings/card-prefs.ts";
import { StorageUse } from "#features/settings/storage/storage-use.ts";
import { StoreUpkeep } from "#features/settings/storage/store-upkeep.ts";
import { Appearance } from "#features/settings/themes/appearance.ts";
import { Sharing } from "#features/sharing/sharing.ts";
import { Zidure } from "#features/zidure/zidure.ts";
import type { BoardApi } from "#net/api/board-api.ts";
import type { RelayApi } from "#net/api/relay-api.ts";
import type { RelayChannel } from "#net/channel/relay-channel.ts";
import { AccountClock, type Clock } from "#platform/clock.ts";
import { logError } from "#platform/log-error.ts";
import type { Platform } from "#platform/platform.ts";
import { DiskRoom } from "#storage/disk-room.ts";
import { Losses } from "#storage/losses.ts";
import { RowStore } from "#storage/rows/row-store.ts";
import { VelmuraStorage } from "#storage/velmura-storage.ts";
import { AvatarPhotos } from "#ui/avatars/avatar-photos.ts";
import { Languages } from "#ui/language/languages.ts";
import { Snacks } from "#ui/over/notices/snacks.ts";
import { Accounts } from "./accounts/accounts.ts";
import type { Program } from "./program.ts";
import { boardOf, relayOf } from "./relay.ts";
import { Launch } from "./start-up/launch.ts";
import { Start } from "./start-up/start.ts";
import { StoreBoot } from "./start-up/store-boot.ts";
import { DeepLinks } from "./window/deep-links.ts";
import { Lifecycle } from "./window/lifecycle.ts";
import { Navigation } from "./window/navigation.ts";

const hangUpPatience = 1000;

/** A base class, so that these fields are set before the field initialisers of `AppState` build the families. */
class AppStateBase extends ChangeNotifier {
  protected readonly end = new AbortController();
  /** Fires when the account is closed. */
  readonly ended = this.end.signal;
  /** Its timers end with the account. */
  readonly clock: Clock;
  readonly log: Platform["log"];
  /** What the families keep of the chats. */
  readonly untilLock: { clear(): void }[] = [];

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

  /** For work that nobody awaits: a failure is logged, unless it was caused by closing the account. */
  async aside(event: string, work: Promise<unknown>): Promise<void> {
    try {
      await work;
    } catch (error) {
      if (!this.ended.aborted) logError(this.program.platform.log, event, error);
    }
  }
}

/** The application of one account: a hall from which every family of operations is reached by its name. */
export class AppState extends AppStateBase {
  #closed: Promise<void> | undefined;
  readonly secureStore = this.program.secureStoreOf(this.slot);
  readonly storage = new VelmuraStorage(this.program.platform, this.slot);
  readonly messageStore = this.program.platform.messageStore(this.slot);
  readonly relay: RelayApi = relayOf(this);
  /**
   * Asks the relay for the account's own keys, and for files that the user has sent. The relay knows whose they are, and would learn whose
   * the anonymous connections are.
   */
  readonly ownRelay: RelayApi = relayOf(this, { isForOwn: true });
  readonly board: BoardApi = boardOf(this);
  /** None before there is an account. */
  identity: VelmuraIdentity | undefined;
  /** The name that the relay gave the account. */
  relayAccountId: string | undefined;
  /** None while the account isn't connected. */
  relayChannel: RelayChannel | undefined;

  readonly diskRoom = new DiskRoom(this);
  readonly losses = new Losses(this);
  readonly rows = new RowStore(this);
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
  readonly onboarding = new Onboarding(this);
  readonly accounts = new Accounts(this);
  /** Early, since its rules hold for whatever is sent. */
  readonly orgs = new Orgs(this);
  readonly accountPin = new AccountPin(this);
  readonly securityAlerts = new SecurityAlerts(this);
  readonly lost = new LostDevice(this);
  readonly relayAccount = new RelayAccount(this);
  readonly verifyPrompts = new VerifyPrompts(this);
  readonly appLock = new AppLock(this);
  readonly biometrics = new BiometricAuth(this);
  readonly recovery = new Recovery(this);
  /** Comes before the families that look into its list. */
  readonly formerKeys = new FormerKeys(this);
  readonly newWords = new NewWords(this);
  readonly connection = new RelayConnection(this);
  readonly absence = new Absence(this);
  readonly endings = new Endings(this);
  /** Loads after `connection`: a slow start shows the lock early, and the wake line must know its relay by then. */
  readonly notices = new Notices(this);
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
  /** Before the outbox, which sends as soon as the history is open, also to groups that have no chat. */
  readonly groups = new Groups(this);
  readonly outbox = new Outbox(this);
  readonly redrive = new Redrive(this);
  readonly gate = new Gate(this);
  readonly takenBack = new TakenBack(this);
  readonly fanOut = new FanOut(this);
  readonly messages = new Messages(this);
  readonly messagePins = new MessagePins(this);
  readonly watchedMessages = new WatchedMessages(this);
  readonly pings = new Pings(this);
  readonly linkCards = new LinkCards(this);
  readonly originals = new Originals(this);
  readonly chatSettings = new ChatSettings(this);
  readonly readMarks = new ReadMarks(this);
  readonly chatExport = new ChatExport(this);
  readonly sessions = new Sessions(this);
  readonly peerKeys = new PeerKeys(this);
  readonly peerDevices = new PeerDevices(this);
  readonly peerMoves = new PeerMoves(this);
  readonly sealing = new Sealing(this);
  readonly devices = new Devices(this);
  readonly selfSync = new SelfSync(this);
  readonly linking = new Linking(this);
  readonly contacts = new Contacts(this);
  readonly contactsFile = new ContactsFile(this);
  readonly discovery = new Discovery(this);
  readonly circles = new Circles(this);
  readonly requests = new Requests(this);
  readonly blocks = new Blocks(this);
  readonly abuseKeys = new AbuseKeys(this);
  readonly evidence = new Evidence(this);
  readonly reports = new Reports(this);
  readonly officialChat = new OfficialChat(this);
  readonly invites = new Invites(this);
  readonly handles = new Handles(this);
  readonly website = new Website(this);
  readonly presence = new Presence(this);
  readonly avatars = new Avatars(this);
  readonly profile = new Profile(this);
  readonly media = new Media(this);
  readonly calls = new Calls(this);
  readonly cards = new Cards(this);
  readonly faces = new Faces(this);
  readonly flashes = new Flashes(this);
  readonly help = new Help(this);
  readonly safety = new Safety(this);
  readonly sharing = new Sharing(this);
  readonly reruv = new Reruv(this);
  readonly backups = new Backups(this);
  readonly zidure = new Zidure(this);
  /** After all that it has decisions of: what a kill has cut short is done once they are open. */
  readonly book = new Book(this);
  readonly storageUse = new StorageUse(this);
  readonly quiet = new QuietSession(this);
  readonly storeBoot = new StoreBoot(this);
  readonly storeUpkeep = new StoreUpkeep(this);

  /** For what lies at another relay than the account's own. It gets the account's tokens: ask none but Velmura's. */
  relayAt(relayUrl: string): RelayApi {
    return relayOf(this, { relayUrl });
  }

  /** Nothing of this account goes on after this. */
  close(): Promise<void> {
    this.#closed ??= this.#close();
    return this.#closed;
  }

  /**
   * Tells the families, in the order above. One that fails is logged and doesn't keep it from the next; whoever
   * needs to know gets the failures.
   */
  async announce<Moment extends keyof Moments>(
    moment: Moment,
    ...about: Parameters<Moments[Moment]>
  ): Promise<unknown[]> {
    const failures: unknown[] = [];
    const { opening } = this.storeBoot;
    for (const [name, family] of familiesOf(this)) {
      if (this.#isOver(moment, opening)) break;
      try {
        if (family[moment]) await hear(family, moment, about);
      } catch (error) {
        if (this.#isOver(moment, opening)) break;
        failures.push(error);
        logError(this.program.platform.log, `moment_${moment}`, error, { family: name });
      }
    }
    return failures;
  }

  /** Tells all families in the same turn, so that nothing can happen between two of them. Fails when one of them does. */
  async announceAtOnce<Moment extends keyof Moments>(
    moment: Moment,
    ...about: Parameters<Moments[Moment]>
  ): Promise<void> {
    await Promise.all(familiesOf(this).map(([, family]) => hear(family, moment, about)));
  }

  /** The account was closed, or the lock has closed its history, before everybody was told. After the lock, that begins anew. */
  #isOver(moment: keyof Moments, opening: symbol | undefined): boolean {
    if (moment === "stop") return false;
    const isOfChats = moment === "storeOpened" || moment === "keysLeft";
    return this.ended.aborted || (isOfChats && (!opening || opening !== this.storeBoot.opening));
  }

  /** Lets everybody say their last words, all at once, since nobody waits long for that. */
  async hangUp(reopens = false): Promise<void> {
    const said = familiesOf(this).map(([, family]) =>
      this.aside("moment_hangUp", hear(family, "hangUp", [reopens])),
    );
    await this.aside(
      "hang_up_fail",
      this.clock.within(hangUpPatience, () => Promise.all(said)),
    );
  }

  async #close(): Promise<void> {
    await this.hangUp(!this.accounts.isBeingDeleted);
    if (!this.accounts.isBeingDeleted && !this.quiet.switching) await this.calls.recorder.finished();
    // Abort before the first `await`: work that is still loading may be waiting for this very signal.
    this.end.abort();
    this.changed();
    await this.announce("stop");
    this.secureStore.close();
    this.storage.close();
    await this.rows.close();
    // The store's thread, or the connection to the host, may be gone already.
    await this.messageStore.close().catch(() => {});
  }
}

async function hear(family: Family, moment: keyof Moments, about: unknown[]): Promise<void> {
  const method = family[moment];
  if (method) await Reflect.apply(method, family, about);
}

type None<Names extends never> = Names;
/** Fails to compile, and names the method, when a family has misspelt a moment. */
export type NoMisspeltMoment = None<MisspeltMoments<AppState>>;

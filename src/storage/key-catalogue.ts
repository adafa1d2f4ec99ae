import { readJsonList } from "#core/json.ts";
import { toHex } from "#crypto/primitives/encoding.ts";
import { randomBytes } from "#crypto/primitives/primitives.ts";
import type { Decided } from "#records/decision.ts";
import { Formers } from "#records/former-keys.ts";
import { messageOrders } from "#records/message-clock.ts";
import { FlashAudience } from "#records/zidure/flash-audience.ts";
import { onlyChosen, type QuietView, type QuietViewOf } from "./quiet-view.ts";
import {
  due,
  type Form,
  filledText,
  flagMap,
  integer,
  integerMap,
  integerOr,
  integerPairMap,
  lines,
  mark,
  objectList,
  off,
  on,
  onAtFirst,
  oneOf,
  StoredValue,
  type Texts,
  text,
  textList,
  textListMap,
  textMap,
  textOrEmpty,
  textSet,
  textSetMap,
  undecided,
  words,
  wordsOrNone,
} from "./stored-value.ts";

/** One for each phone number that a user may have. */
type Pair = [string | undefined, string | undefined];

/** Earlier versions stored "timestamp" for what is now "message". */
const chatLine2: Form<"lastSeen" | "message"> = {
  decode: (text) => (text === "message" || text === "timestamp" ? "message" : "lastSeen"),
  encode: (choice) => choice,
};

/** Both swipes are on until the user has decided. */
const chatSwipe: Form<ReadonlySet<string>> = {
  decode: (text = "archive,delete") => new Set(text.split(",").map((word) => word.trim())),
  encode: words.encode,
};

/**
 * Every value that is kept for an account, by the name under which it is stored:
 *
 *     await app.secureStore.bioRecovery.save(true);
 *
 * Lists and maps are JSON texts; what is in them is up to the code that writes them. All of it is written
 * anew with each change, so what grows with people or chats belongs into `rows/row-catalogue.ts`.
 *
 * The third word of each line says what the quiet session reads there: see `QuietView`. In doubt, "nothing". The last one names the
 * decision of which the value is part, and that all devices of the account share (`Decided`).
 */
export abstract class KeyCatalogue implements Texts {
  readonly #quietViews = new Map<string, { form: Form<unknown, never>; view: QuietView }>();

  // Account, identity and secrets
  readonly accountId = this.value("velmura.account_id", text, "same", "here");
  readonly token = this.value("velmura.token", text, "nothing", "here");
  /** Accounts of these keys at relays, beside which the user is told of any other. None until there was a second one. */
  readonly accountsToldOf = this.value("velmura.accounts_told_of", textList, "nothing", "here");
  readonly deviceToken = this.value("velmura.device_token", text, "nothing", "here");
  readonly pushToken = this.value("velmura.push_token", text, "nothing", "here");
  readonly deviceSeed = this.value("velmura.device_seed", text, "nothing", "here");
  readonly mnemonic = this.value("velmura.mnemonic", text, "nothing", "here");
  readonly dbKey = this.value("velmura.db_key", text, "nothing", "here");
  readonly wordsDbKey = this.value("velmura.words_db_key", text, "nothing", "here");
  readonly rowsKey = this.value("velmura.rows_key", text, "nothing", "here");
  readonly linkedSecrets = this.value("velmura.linked_secrets", text, "nothing", "here");
  readonly ark = this.value("velmura.ark", text, "nothing", "here");
  readonly npk = this.value("velmura.npk", text, "nothing", "here");
  /** What the host needs to tell who has written, as JSON. None while notices may name nobody. */
  readonly nativeCards = this.value("velmura.native_cards", text, "nothing", "here");
  /** Of how many messages the host has told without a window, by account. */
  readonly nativeCredits = this.value("velmura.native_credits", integerMap, "nothing", "here");
  readonly webKey = this.value("velmura.web_key", text, "nothing", "here");
  readonly relayUrl = this.value("velmura.relay_url", text, "same", "here");
  /** The naming of another relay with which the account didn't go along. */
  readonly relayDeclined = this.value("velmura.relay_declined", integerOr(0), "same", "here");
  readonly handle = this.value("velmura.handle", text, "same", "handle");
  readonly inSim = this.value("velmura.in_sim", text, "nothing", "here");
  readonly linkedDevice = this.value("velmura.is_linked", mark, "same", "here");
  /** The user has deleted the account at the relay, and it may still have backups in the cloud. */
  readonly deletedEverywhere = this.value("velmura.deleted_everywhere", mark, "nothing", "here");
  readonly connected = this.value("velmura.connected", onAtFirst, "same", "here");
  readonly linkSession = this.value("velmura.link_session", text, "nothing", "here");
  readonly onboarded = this.value("velmura.onboarded", mark, "same", "here");
  readonly eulaAccepted = this.value("velmura.eula_accepted", mark, "same", "here");
  readonly rulesNoticeAt = this.value("velmura.rules_notice_at", integer, "same", "here");
  readonly tourSeen = this.value("velmura.tour_seen", on, "same", "here");
  readonly preAuth = this.value("velmura.preauth", text, "nothing", "codes");
  readonly corpus = this.value("velmura.corpus", text, "nothing", "here");
  readonly frontends = this.value("velmura.frontends", textListMap, "nothing", "here");
  /**
   * How far the computer's clock is ahead. Without this, what is written without a connection would lie above what was there before, in the
   * quiet session too.
   */
  readonly clockLead = this.value("velmura.clock_lead", integerOr(0), "same", "here");
  /** The support board's public key, with the board's address. */
  readonly abuseKey = this.value("velmura.abuse_key", textMap, "same", "here");

  // PIN, app lock and duress
  readonly appPin = this.value("velmura.app_pin", text, "same", "here");
  readonly appPinFail = this.value("velmura.app_pin_fail", text, "shared", "here");
  readonly appLock = this.value("velmura.app_lock", off, "same", "here");
  readonly locked = this.value("velmura.locked", off, "shared", "here");
  /** The public key by which the computer's check of a face or finger is recognised. */
  readonly bioKey = this.value("velmura.bio_key", text, "same", "here");
  readonly pinVerifier = this.value("velmura.pin_verifier", text, "nothing", "here");
  readonly pinShare = this.value("velmura.pin_share", text, "nothing", "here");
  /** The relay has said that the account has a PIN, also where nobody has typed it yet. */
  readonly accountPinSet = this.value("velmura.account_pin_set", mark, "nothing", "here");
  /** The PIN was changed before anybody had typed one here, or somebody has picked the account who may not be its owner. */
  readonly pinMissed = this.value("velmura.pin_missed", mark, "nothing", "here");
  /** The shares of earlier PINs, the latest first: backups from before a change open with them. */
  readonly pinSharesPrev = this.value("velmura.pin_share_prev", lines, "nothing", "here");
  /** The account has another share by now, which this device gets for the PIN. */
  readonly pinShareOutdated = this.value("velmura.pin_share_outdated", mark, "nothing", "here");
  /** When the relay gives out the next share of an earlier PIN, and when it gave out the last that was taken. */
  readonly oldBackupsAt = this.value("velmura.old_backups_at", due, "nothing", "here");
  readonly oldBackupsTaken = this.value("velmura.old_backups_taken", due, "nothing", "here");
  /** When the PIN was last changed, if this device has the one of then. */
  readonly pinChangedAt = this.value("velmura.pin_changed_at", integerOr(0), "nothing", "here");
  /** The verifier of a PIN that counts here and that the account may not have yet. */
  readonly pinPending = this.value("velmura.pin_pending", text, "nothing", "here");
  /** What the lock keeps of that PIN, under its verifier. */
  readonly pinPendingLock = this.value("velmura.pin_pending_lock", textMap, "nothing", "here");
  readonly pinRecoveryPending = this.value("velmura.pin_recovery_pending", text, "nothing", "here");
  readonly pinResetDue = this.value("velmura.pin_reset_due", due, "nothing", "here");
  readonly pinMustChange = this.value("velmura.pin_must_change", mark, "nothing", "here");
  readonly pinLastTyped = this.value("velmura.pin_last_typed", integerOr(0), "shared", "here");
  readonly noticeCursor = this.value("velmura.security_notice_cursor", integer, "nothing", "here");
  readonly securityAlerts = this.value("velmura.security_alerts", objectList, "nothing", "here");
  readonly duressCheck = this.value("velmura.duress_check", text, "nothing", "here");
  readonly storeBKey = this.value("velmura.store_b_key", text, "same", "here");
  readonly duressContact = this.value("velmura.duress_contact", text, "nothing", "here");
  readonly duressVisible = this.value("velmura.duress_visible", lines, "nothing", "here");

  // Recovery and restore
  readonly recoveryCodeAt = this.value("velmura.recovery_code_at", integer, "nothing", "here");
  readonly phrasePending = this.value("velmura.phrase_pending", integer, "nothing", "here");
  readonly phraseNudgeOff = this.value("velmura.phrase_nudge_off", mark, "nothing", "here");
  /** What was found gone or damaged, until the user has closed the card that says so. */
  readonly lostHere = this.value("velmura.lost_here", textSet, "nothing", "here");
  readonly restoreOfferDue = this.value("velmura.restore_offer_due", mark, "nothing", "here");
  /** The account came back here, and the cloud hasn't said yet which profile it keeps of it. */
  readonly profileDue = this.value("velmura.profile_due", mark, "nothing", "here");
  readonly postRestoreNotice = this.value("velmura.post_restore_notice", off, "nothing", "here");
  readonly bioRecovery = this.value("velmura.bio_recovery", off, "nothing", "here");
  readonly heldShares = this.value("velmura.held_shares", objectList, "nothing", "here");
  readonly shareHolders = this.value("velmura.share_holders", objectList, "nothing", "pieces");
  readonly passkeyCred = this.value("velmura.passkey_cred", text, "nothing", "here");
  /** The passkey is on this computer alone. */
  readonly passkeyOnlyHere = this.value("velmura.passkey_only_here", mark, "nothing", "here");
  /** What the relay wants to see before it deletes the words that this passkey has parked. */
  readonly passkeyTag = this.value("velmura.passkey_tag", text, "nothing", "here");
  /** The words that this passkey has parked at the relay, by their place there. The relay may go back to an older copy of its files. */
  readonly passkeyParked = this.value("velmura.passkey_parked", textMap, "nothing", "here");
  /** What the relay still has to delete of a passkey that was turned off: sealed words, and its right to replace the PIN. */
  readonly passkeyBlobsOwed = this.value("velmura.passkey_blobs_owed", objectList, "nothing", "here");
  readonly pinRecoveryOwed = this.value("velmura.pin_recovery_owed", mark, "nothing", "here");
  readonly lostVerifierFor = this.value("velmura.lost_verifier_for", text, "nothing", "here");

  // Own devices, certificates and key rotation
  readonly devCert = this.value("velmura.dev_cert", text, "nothing", "here");
  readonly ownCertHashes = this.value("velmura.own_cert_hashes", textList, "nothing", "here");
  /** Another device has removed this one, and it hasn't joined again. */
  readonly removedHere = this.value("velmura.removed_here", mark, "nothing", "here");
  /** When the relay took each off the account, for one that goes back to an older copy of its files. */
  readonly devicesRemoved = this.value("velmura.devices_removed", integerMap, "nothing", "here");
  /** Where a move to a new device stands, on either of the two. */
  readonly move = this.value("velmura.move", text, "nothing", "here");
  readonly shedStage = this.value("velmura.shed_stage", text, "nothing", "here");
  readonly formerKeys = this.value("velmura.former_keys", Formers, "nothing", "here");
  readonly identityEpoch = this.value("velmura.identity_epoch", integerOr(0), "nothing", "here");
  readonly rotationPending = this.value("velmura.rotation_pending", text, "nothing", "here");
  readonly rotationKeysOwed = this.value("velmura.rotation_keys_owed", text, "nothing", "here");
  /** What the user still has to be told of a move that is complete. */
  readonly rotationNews = this.value("velmura.rotation_news", text, "nothing", "here");
  /** The seeds of the cloud's backups under words that the account has left. A device that has missed the move still sends some there. */
  readonly rotationOldCloud = this.value("velmura.rotation_old_cloud", lines, "nothing", "here");
  /** When those places were emptied the last time. */
  readonly rotationOldCloudSeen = this.value(
    "velmura.rotation_old_cloud_seen",
    integerOr(0),
    "nothing",
    "here",
  );
  readonly echoSuccessions = this.value("velmura.echo_successions", text, "nothing", "here");
  /** The other devices of the account that know what was decided before they came, and which kinds of decisions this one can read. */
  readonly bookDevices = this.value("velmura.book_devices", textSet, "nothing", "here");
  readonly bookKinds = this.value("velmura.book_kinds", text, "nothing", "here");
  /** When this device last had all that the relay had for it, to about a day, and when the relay had been put back from a copy by then. */
  readonly lastIn = this.value("velmura.last_in", integerOr(0), "nothing", "here");
  /** Where earlier versions kept when that was. */
  readonly bookMetAt = this.value("velmura.book_met_at", integerOr(0), "nothing", "here");
  readonly lastPutBack = this.value("velmura.last_put_back", integerOr(0), "nothing", "here");
  readonly rosterAsked = this.value("velmura.roster_asked", text, "nothing", "here");

  // People, conversations and presence
  readonly requests = this.value("velmura.requests", textSet, "nothing", "answered");
  readonly blocked = this.value("velmura.blocked", textSet, "nothing", "block");
  readonly blockFlags = this.value("velmura.block_flags", integerMap, "nothing", "block");
  readonly archived = this.value("velmura.archived", textSet, "chosen", "here");
  readonly peerArchived = this.value("velmura.peer_archived", textMap, "chosen", "here");
  readonly muted = this.value("velmura.muted", textSet, "chosen", "here");
  readonly pins = this.value("velmura.pins", textSetMap, "chosen", "here");
  readonly starred = this.value("velmura.starred", textSet, "chosen", "here");
  readonly disappearing = this.value("velmura.disappearing", integerMap, "chosen", "timer");
  readonly noSave = this.value("velmura.nosave", textSet, "nothing", "here");
  readonly keepOriginals = this.value("velmura.keep_originals", textSet, "chosen", "originals");
  readonly peersKeepOriginals = this.value("velmura.peers_keep_originals", textSet, "chosen", "here");
  readonly protectedByMe = this.value("velmura.protected_me", textSet, "chosen", "protect");
  readonly protectedByPeer = this.value("velmura.protected_peer", textSet, "chosen", "here");
  readonly protectOverridden = this.value("velmura.protect_overridden", textSet, "chosen", "protect");
  readonly protectDefault = this.value("velmura.protect_default", off, "same", "protect");
  readonly scheduledSends = this.value("velmura.scheduled_sends", objectList, "nothing", "here");
  /** What was deleted here last, for as long as that can be undone. */
  readonly pendingDeletion = this.value("velmura.pending_deletion", objectList, "nothing", "here");
  readonly outboxFails = this.value("velmura.outbox_fails", integerPairMap, "nothing", "here");
  readonly safetyMuted = this.value("velmura.safety_muted", words, "chosen", "here");
  readonly galleryByHandle = this.value("velmura.gallery_by_handle", flagMap, "chosen", "here");
  readonly contactRingtones = this.value("velmura.contact_ringtones", textMap, "chosen", "here");
  readonly presPolicy = this.value("velmura.pres_policy", text, "nothing", "presence");
  readonly presShare = this.value("velmura.pres_share", on, "same", "presence");
  readonly lsShare = this.value("velmura.ls_share", on, "same", "presence");
  readonly presHidden = this.value("velmura.pres_hidden", text, "nothing", "presence");
  readonly pings = this.value("velmura.pings", objectList, "nothing", "here");
  readonly upiVpa = this.value("velmura.upi_vpa", text, "nothing", "here");

  // Profile, faces and stickers
  readonly myStatus = this.value("velmura.my_status", filledText, "same", "status");
  readonly myStatusPast = this.value("velmura.my_status_past", textList, "nothing", "here");
  readonly selfAvatar = this.value("velmura.self_avatar", text, "same", "picture");
  readonly avatarKeys = this.value("velmura.avatar_keys", textMap, "same", "here");
  readonly selfFaceCard = this.value("velmura.self_face_card", text, "nothing", "here");
  readonly faceAudience = this.value("velmura.face_audience", textSet, "nothing", "here");
  readonly faceStyle = this.value("velmura.face_style", text, "same", "here");
  /** The emoji that the user has picked from the sheet, the last one first. */
  readonly emojiRecents = this.value("velmura.emoji_recents", textList, "nothing", "here");
  /** Which of the five skins people have, or 0 for none of them. */
  readonly emojiTone = this.value("velmura.emoji_tone", integerOr(0), "same", "here");
  readonly flashAudience = this.value("velmura.flash_audience", FlashAudience, "nothing", "audience");
  readonly stickerPacks = this.value("velmura.sticker_packs", text, "nothing", "here");
  readonly packsAuto = this.value("velmura.packs_auto", onAtFirst, "same", "here");

  // Discovery and address book
  readonly abOn = this.value("velmura.ab_on", undecided, "nothing", "here");
  /** People are looked for in the system's own address book, and not in a file. */
  readonly abSystem = this.value("velmura.ab_system", mark, "nothing", "here");
  readonly abOffered = this.value("velmura.ab_offered", mark, "nothing", "here");
  readonly discAsked = this.value("velmura.disc_asked", mark, "nothing", "here");
  readonly discNumber = this.value("velmura.disc_number", filledText, "nothing", "numbers");
  readonly discMyTokens = this.value("velmura.disc_my_tokens", textList, "nothing", "numbers");
  readonly hellosSaid = this.value("velmura.cap.discoveryContactsPerWeek", text, "nothing", "here");
  readonly discKeyFp = this.value("velmura.disc_key_fp", filledText, "nothing", "numbers");
  readonly discKnock = this.value("velmura.disc_knock", text, "nothing", "numbers");
  readonly discBoxV = this.value("velmura.disc_box_v", integer, "nothing", "numbers");

  // Backup
  readonly backupPlan = this.value("velmura.backup_plan", text, "nothing", "here");
  readonly backupPlaces = this.value("velmura.backup_places", text, "nothing", "here");
  readonly backupStatus = this.value("velmura.backup_status", text, "nothing", "here");
  readonly backupRunAt = this.value("velmura.backup_run_at", integer, "nothing", "here");
  /** When the history here began empty, and up to when a restored backup has filled it. Those from in between are spared. */
  readonly backupsSparedBefore = this.value("velmura.backups_spared", due, "nothing", "here");
  readonly backupsRestoredUpTo = this.value("velmura.backups_restored", due, "nothing", "here");
  /** No backup opens with the account's new key yet. */
  readonly backupOwed = this.value("velmura.backup_owed", mark, "nothing", "here");
  /** Whose the chains of backups are that lie in the user's places, by their ids: "device", "account", or up to when one was restored here. */
  readonly backupChainsSeen = this.value("velmura.backup_chains_seen", textMap, "nothing", "here");
  /** What the last backup lacks since it can't be read any more: "files" or only "messages". */
  readonly backupLacks = this.value("velmura.backup_lacks", filledText, "nothing", "here");
  readonly backupRetryAt = this.value("velmura.backup_retry_at", due, "nothing", "here");
  readonly relayBackupEnabled = this.value("velmura.relay_backup", off, "nothing", "here");
  readonly backupTarget = this.value("velmura.backup_target", text, "nothing", "here");
  readonly backupFolder = this.value("velmura.backup_folder", filledText, "nothing", "here");

  // Calls
  readonly scheduleReminderMin = this.value("velmura.schedule_reminder_min", integerOr(5), "same", "here");
  readonly callsSeenAt = this.value("velmura.calls_seen_at", integer, "nothing", "here");
  readonly callerTune = this.value("velmura.caller_tune", text, "nothing", "tune");
  readonly ringtone = this.value("velmura.ringtone", text, "same", "here");
  readonly callToolsOff = this.value("velmura.call_tools_off", words, "same", "here");
  readonly answerNoUnlock = this.value("velmura.call_answer_no_unlock", on, "same", "here");
  readonly callHideMyId = this.value("velmura.call_hide_my_id", off, "same", "here");
  readonly callHidePeerId = this.value("velmura.call_hide_peer_id", off, "same", "here");
  readonly blockCallRec = this.value("velmura.block_call_rec", off, "same", "here");
  readonly noiseCancel = this.value("velmura.noise_cancel", on, "same", "here");
  readonly fsiAskedAt = this.value("velmura.fsi_asked_at", integerOr(0), "same", "here");

  // Zidure
  readonly echoOptOut = this.value("velmura.echo_optout", textSet, "nothing", "unfollowed");
  readonly echoConsent = this.value("velmura.echo_consent", textOrEmpty, "nothing", "here");

  // Display and behaviour settings
  readonly themeMode = this.value("velmura.theme_mode", oneOf("system", "light", "dark"), "same", "here");
  readonly themeId = this.value("velmura.theme_id", text, "same", "here");
  readonly chatSkin = this.value("velmura.chat_skin", text, "same", "here");
  readonly surfaceSkin = this.value("velmura.surface_skin", text, "same", "here");
  readonly chatLine2 = this.value("velmura.chat_line2", chatLine2, "same", "here");
  readonly chatSwipe = this.value("velmura.chat_swipe", chatSwipe, "same", "here");
  readonly doubleTapAction = this.value(
    "velmura.double_tap",
    oneOf("forward", "off", "copy", "share"),
    "same",
    "here",
  );
  readonly quickActions = this.value("velmura.quick_actions", wordsOrNone, "same", "here");
  readonly messageMenuOff = this.value("velmura.msg_menu_off", words, "same", "here");
  readonly messageOrder = this.value("velmura.message_order", oneOf(...messageOrders), "same", "here");
  readonly locale = this.value("velmura.locale", text, "same", "here");
  readonly transcriptLang = this.value("velmura.transcript_lang", textOrEmpty, "same", "here");
  readonly transcriptTranslateTo = this.value("velmura.transcript_translate", textOrEmpty, "same", "here");
  readonly notifySound = this.value("velmura.notify_sound", text, "same", "here");
  readonly notifyPolicy = this.value("notify_policy", oneOf("all", "bg", "off"), "same", "here");
  readonly scheduledNotices = this.value("velmura.scheduled_notices", objectList, "nothing", "here");
  readonly wakeTrail = this.value("velmura.wake_trail", textList, "nothing", "here");
  readonly viewOnceRevealSec = this.value("view_once_reveal_sec", integerOr(0), "same", "here");
  readonly msgPreviews = this.value("velmura.msg_previews", on, "same", "here");
  readonly notifAvatars = this.value("velmura.notif_avatars", on, "same", "here");
  readonly richPreviews = this.value("velmura.rich_previews", on, "same", "here");
  readonly linkPreviews = this.value("velmura.link_previews", on, "same", "here");
  readonly e2eBanner = this.value("velmura.e2e_banner", on, "same", "here");
  readonly calmMode = this.value("velmura.calm_mode", off, "same", "here");
  readonly lowPower = this.value("velmura.low_power", off, "same", "here");
  readonly confirmDeletes = this.value("velmura.confirm_deletes", on, "same", "here");
  readonly sendFullQuality = this.value("velmura.send_full_quality", on, "same", "here");
  readonly saveToGallery = this.value("velmura.save_to_gallery", off, "same", "here");
  readonly autoDownloadCellular = this.value("velmura.auto_dl_cellular", off, "same", "here");
  readonly safetyBlur = this.value("velmura.safety_blur", onAtFirst, "same", "here");
  readonly safetyMediaBlur = this.value("velmura.safety_media_blur", on, "same", "here");
  readonly safetyNudge = this.value("velmura.safety_nudge", onAtFirst, "same", "here");
  /** Off until it is chosen on a computer, where people read one window while they write in another. */
  readonly switcherPrivacy = this.value("velmura.switcher_privacy", off, "same", "here");
  readonly testingTools = this.value("velmura.testing_tools", off, "same", "here");
  readonly desktopListHidden = this.value("velmura.desktop_list_hidden", off, "same", "here");
  readonly mediaMaxBytes = this.value("velmura.media_max_bytes", integer, "same", "here");
  readonly dataCards = this.value("velmura.data_cards", text, "same", "here");
  readonly actionSounds = this.value("velmura.action_sounds", text, "nothing", "here");

  #dataRegion = this.value("velmura.data_region", text, "nothing", "here");
  #discNumbers = this.value("velmura.disc_numbers", text, "nothing", "numbers");

  abstract read(name: string): Promise<string | undefined>;
  abstract write(name: string, text: string): Promise<void>;
  abstract remove(name: string): Promise<void>;
  abstract keep(name: string, text: string | undefined): Promise<void>;

  /** What opens one place for backups. */
  backupSecret(place: string): StoredValue<string | undefined> {
    return new StoredValue(this, `velmura.backup_secret.${place}`, text);
  }

  /** What an organisation keeps with its member. */
  org(name: string): StoredValue<string | undefined> {
    return new StoredValue(this, `org_${name}`, text);
  }

  async saveAccount(accountId: string, token: string): Promise<void> {
    await Promise.all([this.accountId.save(accountId), this.token.save(token)]);
  }

  async clearAccount(): Promise<void> {
    await removeAll(this.accountId, this.token, this.deviceToken, this.deletedEverywhere);
  }

  /** The one before still opens what was sealed with it, and the `former` ones what other devices have sealed. */
  async savePinShare(share: string, former: readonly string[] = []): Promise<void> {
    const before = await this.pinShare.read();
    await this.keepEarlierShares(before && before !== share ? [before, ...former] : former);
    await this.pinShare.save(share);
  }

  async keepEarlierShares(shares: readonly string[]): Promise<void> {
    const kept = await this.pinSharesPrev.read();
    const all = [...new Set([...shares, ...kept])];
    if (all.length > kept.length) await this.pinSharesPrev.save(all);
  }

  /** When this device last had all that the relay had for it, also where an earlier version has noted that. */
  async lastInAt(): Promise<number> {
    return (await this.lastIn.read()) || (await this.bookMetAt.read());
  }

  /** Forgets what this device could do for the account before it was restored or linked. */
  async clearAccountControl(): Promise<void> {
    await removeAll(
      this.pinVerifier,
      this.pinShare,
      this.accountPinSet,
      this.pinMissed,
      this.pinShareOutdated,
      this.removedHere,
      this.pinChangedAt,
      this.noticeCursor,
      this.securityAlerts,
      this.pinPending,
      this.pinPendingLock,
      this.pinRecoveryPending,
      this.pinRecoveryOwed,
      this.pinSharesPrev,
      this.oldBackupsAt,
      this.oldBackupsTaken,
      this.pinResetDue,
      this.pinMustChange,
      this.webKey,
      this.devCert,
      this.ark,
      this.ownCertHashes,
      this.devicesRemoved,
      this.shedStage,
      this.rotationPending,
      this.identityEpoch,
      this.formerKeys,
      this.rotationKeysOwed,
      this.rotationNews,
      this.rotationOldCloud,
      this.rotationOldCloudSeen,
      this.echoSuccessions,
    );
  }

  /** Call once the settings of the former single place for backups have been migrated. */
  async clearOldBackupKeys(): Promise<void> {
    const lastRelayBackup = new StoredValue(this, "velmura.last_relay_backup", text);
    await removeAll(this.relayBackupEnabled, lastRelayBackup, this.backupTarget, this.backupFolder);
  }

  saveDataRegion(accountId: string, region: string): Promise<void> {
    return this.#dataRegion.save(`${accountId}|${region}`);
  }

  /** Nothing when it was kept for another account. */
  async readDataRegion(accountId: string | undefined): Promise<string | undefined> {
    const stored = await this.#dataRegion.read();
    return accountId && stored?.startsWith(`${accountId}|`) ? stored.slice(accountId.length + 1) : undefined;
  }

  /** The relay has confirmed them, so they count whatever the disk says. */
  async saveDiscNumbers([first, second]: readonly (string | undefined)[]): Promise<void> {
    const one = first ?? second;
    await Promise.all([
      this.#discNumbers.keep(one === undefined ? "" : JSON.stringify([first ?? null, second ?? null])),
      // Where earlier versions kept the only one.
      this.keep(this.discNumber.name, one ?? ""),
    ]);
  }

  async readDiscNumbers(): Promise<Pair> {
    const stored = readJsonList((await this.#discNumbers.read()) ?? "");
    return stored ? pairOf(stored) : [await this.discNumber.read(), undefined];
  }

  /** By the phone number that each belongs to. */
  async readDiscMyTokensBySlot(): Promise<Pair> {
    return pairOf(readJsonList((await this.read(this.discMyTokens.name)) ?? "") ?? []);
  }

  saveDiscMyTokensBySlot([first, second]: Readonly<Pair>): Promise<void> {
    return this.keep(this.discMyTokens.name, JSON.stringify([first ?? null, second ?? null]));
  }

  readOrCreateStoreBKey(): Promise<string> {
    return this.#readOrCreate(this.storeBKey.name, 32);
  }

  readOrCreateDuressSalt(): Promise<string> {
    return this.#readOrCreate("velmura.duress_salt", 16);
  }

  /** All that the quiet session reads, by name. `chosen` has the ids of its chats and of the people in them. */
  async quietTexts(chosen: ReadonlySet<string>): Promise<Map<string, string>> {
    const texts = new Map<string, string>();
    for (const [name, { form, view }] of this.#quietViews) {
      const stored = view === "nothing" ? undefined : await this.read(name);
      const shown = stored !== undefined && view === "chosen" ? onlyChosen(stored, form, chosen) : stored;
      if (shown !== undefined) texts.set(name, shown);
    }
    return texts;
  }

  /** The only values whose changes in the quiet session reach the disk. */
  get sharedNames(): string[] {
    return [...this.#quietViews].flatMap(([name, { view }]) => (view === "shared" ? name : []));
  }

  /** So many random bytes in hex, made when they are missing. */
  async #readOrCreate(name: string, length: number): Promise<string> {
    const stored = await this.read(name);
    if (stored?.length === 2 * length) return stored;
    const fresh = toHex(randomBytes(length));
    await this.write(name, fresh);
    return fresh;
  }

  private value<Value, Given>(
    name: string,
    form: Form<Value, Given>,
    view: QuietViewOf<NoInfer<Value>>,
    _decision: Decided,
  ): StoredValue<Value, Given> {
    this.#quietViews.set(name, { form, view });
    return new StoredValue(this, name, form);
  }
}

async function removeAll(...values: { remove(): Promise<void> }[]): Promise<void> {
  await Promise.all(values.map((value) => value.remove()));
}

function pairOf([first, second]: unknown[]): Pair {
  const textOf = (value: unknown) => (typeof value === "string" && value ? value : undefined);
  return [textOf(first), textOf(second)];
}

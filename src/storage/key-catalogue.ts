import { readJsonList } from "#core/json.ts";
import { toHex } from "#crypto/primitives/encoding.ts";
import { randomBytes } from "#crypto/primitives/primitives.ts";
import { messageOrders } from "#records/message-clock.ts";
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
 */
export abstract class KeyCatalogue implements Texts {
  // Account, identity and secrets
  readonly accountId = this.value("velmura.account_id", text);
  readonly token = this.value("velmura.token", text);
  readonly deviceToken = this.value("velmura.device_token", text);
  readonly pushToken = this.value("velmura.push_token", text);
  readonly deviceSeed = this.value("velmura.device_seed", text);
  readonly mnemonic = this.value("velmura.mnemonic", text);
  readonly dbKey = this.value("velmura.db_key", text);
  readonly wordsDbKey = this.value("velmura.words_db_key", text);
  readonly rowsKey = this.value("velmura.rows_key", text);
  readonly linkedSecrets = this.value("velmura.linked_secrets", text);
  readonly ark = this.value("velmura.ark", text);
  readonly npk = this.value("velmura.npk", text);
  readonly webKey = this.value("velmura.web_key", text);
  readonly relayUrl = this.value("velmura.relay_url", text);
  readonly handle = this.value("velmura.handle", text);
  readonly inSim = this.value("velmura.in_sim", text);
  readonly linkedDevice = this.value("velmura.is_linked", mark);
  readonly connected = this.value("velmura.connected", onAtFirst);
  readonly linkSession = this.value("velmura.link_session", text);
  readonly onboarded = this.value("velmura.onboarded", mark);
  readonly eulaAccepted = this.value("velmura.eula_accepted", mark);
  readonly rulesNoticeAt = this.value("velmura.rules_notice_at", integer);
  readonly tourSeen = this.value("velmura.tour_seen", on);
  readonly preAuth = this.value("velmura.preauth", text);
  readonly corpus = this.value("velmura.corpus", text);
  readonly frontends = this.value("velmura.frontends", textListMap);

  // PIN, app lock and duress
  readonly appPin = this.value("velmura.app_pin", text);
  readonly appPinFail = this.value("velmura.app_pin_fail", text);
  readonly appLock = this.value("velmura.app_lock", off);
  readonly locked = this.value("velmura.locked", off);
  readonly pinVerifier = this.value("velmura.pin_verifier", text);
  readonly pinShare = this.value("velmura.pin_share", text);
  readonly pinSharePrev = this.value("velmura.pin_share_prev", text);
  readonly pinPending = this.value("velmura.pin_pending", text);
  readonly pinRecoveryPending = this.value("velmura.pin_recovery_pending", text);
  readonly pinResetDue = this.value("velmura.pin_reset_due", due);
  readonly pinMustChange = this.value("velmura.pin_must_change", mark);
  readonly pinLastTyped = this.value("velmura.pin_last_typed", integerOr(0));
  readonly noticeCursor = this.value("velmura.security_notice_cursor", integer);
  readonly duressCheck = this.value("velmura.duress_check", text);
  readonly duressContact = this.value("velmura.duress_contact", text);
  readonly duressVisible = this.value("velmura.duress_visible", lines);

  // Recovery and restore
  readonly recoveryCodeAt = this.value("velmura.recovery_code_at", integer);
  readonly phrasePending = this.value("velmura.phrase_pending", integer);
  readonly phraseNudgeOff = this.value("velmura.phrase_nudge_off", mark);
  readonly renewNudgeOff = this.value("velmura.renew_nudge_off", text);
  readonly restoreOfferDue = this.value("velmura.restore_offer_due", mark);
  readonly postRestoreNotice = this.value("velmura.post_restore_notice", off);
  readonly bioRecovery = this.value("velmura.bio_recovery", off);
  readonly heldShares = this.value("velmura.held_shares", text);
  readonly shareHolders = this.value("velmura.share_holders", text);
  readonly passkeyCred = this.value("velmura.passkey_cred", text);
  readonly lostVerifierFor = this.value("velmura.lost_verifier_for", text);

  // Own devices, certificates and key rotation
  readonly devCert = this.value("velmura.dev_cert", text);
  readonly ownCertHashes = this.value("velmura.own_cert_hashes", textList);
  /** The text of the last own device list that the account really signed. */
  readonly ownDeviceList = this.value("velmura.own_devlist", text);
  readonly shedStage = this.value("velmura.shed_stage", text);
  readonly identityEpoch = this.value("velmura.identity_epoch", integerOr(0));
  readonly rotationPending = this.value("velmura.rotation_pending", text);
  readonly rotationKeysOwed = this.value("velmura.rotation_keys_owed", text);
  readonly rotationOldCloud = this.value("velmura.rotation_old_cloud", text);
  readonly echoSuccessions = this.value("velmura.echo_successions", text);
  readonly rosterAsked = this.value("velmura.roster_asked", text);

  // People, conversations and presence
  readonly requests = this.value("velmura.requests", textSet);
  readonly blocked = this.value("velmura.blocked", textSet);
  readonly blockFlags = this.value("velmura.block_flags", integerMap);
  readonly archived = this.value("velmura.archived", textSet);
  readonly peerArchived = this.value("velmura.peer_archived", textMap);
  readonly muted = this.value("velmura.muted", textSet);
  readonly pins = this.value("velmura.pins", textSetMap);
  readonly starred = this.value("velmura.starred", textSet);
  readonly circles = this.value("velmura.circles", text);
  readonly circleOf = this.value("velmura.circle_of", textMap);
  readonly disappearing = this.value("velmura.disappearing", integerMap);
  readonly noSave = this.value("velmura.nosave", textSet);
  readonly keepOriginals = this.value("velmura.keep_originals", textSet);
  readonly peersKeepOriginals = this.value("velmura.peers_keep_originals", textSet);
  readonly protectedByMe = this.value("velmura.protected_me", textSet);
  readonly protectedByPeer = this.value("velmura.protected_peer", textSet);
  readonly protectOverridden = this.value("velmura.protect_overridden", textSet);
  readonly protectDefault = this.value("velmura.protect_default", off);
  readonly scheduledSends = this.value("velmura.scheduled_sends", objectList);
  readonly outboxFails = this.value("velmura.outbox_fails", integerPairMap);
  readonly knocks = this.value("velmura.knocks", text);
  readonly safetyMuted = this.value("velmura.safety_muted", words);
  readonly galleryByHandle = this.value("velmura.gallery_by_handle", flagMap);
  readonly contactRingtones = this.value("velmura.contact_ringtones", textMap);
  readonly peerCallerTunes = this.value("velmura.peer_caller_tunes", text);
  readonly peerLastSeen = this.value("velmura.peer_last_seen", text);
  readonly presPolicy = this.value("velmura.pres_policy", text);
  readonly presShare = this.value("velmura.pres_share", on);
  readonly lsShare = this.value("velmura.ls_share", on);
  readonly presHidden = this.value("velmura.pres_hidden", text);
  readonly pings = this.value("velmura.pings", objectList);
  readonly upiVpa = this.value("velmura.upi_vpa", text);

  // Profile, faces and stickers
  readonly myStatus = this.value("velmura.my_status", filledText);
  readonly myStatusPast = this.value("velmura.my_status_past", textList);
  readonly selfAvatar = this.value("velmura.self_avatar", text);
  readonly avatarKeys = this.value("velmura.avatar_keys", textMap);
  readonly peerAvatars = this.value("velmura.peer_avatars", textMap);
  readonly pfpViews = this.value("velmura.pfp_views", integerMap);
  readonly selfFaceCard = this.value("velmura.self_face_card", text);
  readonly peerFaceCards = this.value("velmura.peer_face_cards", text);
  readonly faceAudience = this.value("velmura.face_audience", textSet);
  readonly faceStyle = this.value("velmura.face_style", text);
  readonly flashAudience = this.value("velmura.flash_audience", text);
  readonly stickerPacks = this.value("velmura.sticker_packs", text);
  readonly packsAuto = this.value("velmura.packs_auto", onAtFirst);

  // Discovery and address book
  readonly abOn = this.value("velmura.ab_on", undecided);
  readonly abOffered = this.value("velmura.ab_offered", mark);
  readonly abLinks = this.value("velmura.ab_links", text);
  readonly discAsked = this.value("velmura.disc_asked", mark);
  readonly discNumber = this.value("velmura.disc_number", filledText);
  readonly discMyTokens = this.value("velmura.disc_my_tokens", textList);
  readonly discTokens = this.value("velmura.disc_tokens", text);
  readonly discKeyFp = this.value("velmura.disc_key_fp", filledText);
  readonly discKnock = this.value("velmura.disc_knock", text);
  readonly discBoxV = this.value("velmura.disc_box_v", integer);

  // Backup
  readonly backupPlan = this.value("velmura.backup_plan", text);
  readonly backupPlaces = this.value("velmura.backup_places", text);
  readonly backupStatus = this.value("velmura.backup_status", text);
  readonly backupRunAt = this.value("velmura.backup_run_at", integer);
  readonly backupRetryAt = this.value("velmura.backup_retry_at", due);
  readonly relayBackupEnabled = this.value("velmura.relay_backup", off);
  readonly backupTarget = this.value("velmura.backup_target", text);
  readonly backupFolder = this.value("velmura.backup_folder", filledText);

  // Calls
  readonly callAttachments = this.value("velmura.call_attachments", text);
  readonly callNotes = this.value("velmura.call_notes", text);
  readonly transcripts = this.value("velmura.transcripts", text);
  readonly recIndex = this.value("velmura.rec_index", text);
  readonly callSchedules = this.value("velmura.call_schedules", text);
  readonly scheduleReminderMin = this.value("velmura.schedule_reminder_min", integerOr(5));
  readonly callsSeenAt = this.value("velmura.calls_seen_at", integer);
  readonly callerTune = this.value("velmura.caller_tune", text);
  readonly ringtone = this.value("velmura.ringtone", text);
  readonly callToolsOff = this.value("velmura.call_tools_off", words);
  readonly answerNoUnlock = this.value("velmura.call_answer_no_unlock", on);
  readonly callHideMyId = this.value("velmura.call_hide_my_id", off);
  readonly callHidePeerId = this.value("velmura.call_hide_peer_id", off);
  readonly blockCallRec = this.value("velmura.block_call_rec", off);
  readonly noiseCancel = this.value("velmura.noise_cancel", on);
  readonly fsiAskedAt = this.value("velmura.fsi_asked_at", integerOr(0));
  readonly fsiSeenOn = this.value("velmura.fsi_seen_on", mark);
  readonly ringOemCheckAsked = this.value("velmura.ring_oem_check_asked", mark);

  // Zidure
  readonly echoesV4 = this.value("velmura.echoes_v4", text);
  readonly echoPublic = this.value("velmura.echo_public", text);
  readonly echoHandles = this.value("velmura.echo_handles", text);
  readonly echoRequests = this.value("velmura.echo_requests", text);
  readonly echoOptOut = this.value("velmura.echo_optout", textSet);
  readonly echoConsent = this.value("velmura.echo_consent", textOrEmpty);
  readonly echoHintsSeen = this.value("velmura.echo_hints", off);

  // Display and behaviour settings
  readonly themeMode = this.value("velmura.theme_mode", oneOf("system", "light", "dark"));
  readonly themeId = this.value("velmura.theme_id", text);
  readonly chatSkin = this.value("velmura.chat_skin", text);
  readonly surfaceSkin = this.value("velmura.surface_skin", text);
  readonly chatLine2 = this.value("velmura.chat_line2", chatLine2);
  readonly chatSwipe = this.value("velmura.chat_swipe", chatSwipe);
  readonly doubleTapAction = this.value("velmura.double_tap", oneOf("forward", "off", "copy", "share"));
  readonly quickActions = this.value("velmura.quick_actions", wordsOrNone);
  readonly messageMenuOff = this.value("velmura.msg_menu_off", words);
  readonly messageOrder = this.value("velmura.message_order", oneOf(...messageOrders));
  readonly locale = this.value("velmura.locale", text);
  readonly transcriptLang = this.value("velmura.transcript_lang", textOrEmpty);
  readonly transcriptTranslateTo = this.value("velmura.transcript_translate", textOrEmpty);
  readonly notifySound = this.value("velmura.notify_sound", text);
  readonly notifyPolicy = this.value("notify_policy", oneOf("all", "bg", "off"));
  readonly scheduledNotices = this.value("velmura.scheduled_notices", objectList);
  readonly wakeTrail = this.value("velmura.wake_trail", textList);
  readonly viewOnceRevealSec = this.value("view_once_reveal_sec", integerOr(0));
  readonly msgPreviews = this.value("velmura.msg_previews", on);
  readonly notifAvatars = this.value("velmura.notif_avatars", on);
  readonly richPreviews = this.value("velmura.rich_previews", on);
  readonly linkPreviews = this.value("velmura.link_previews", on);
  readonly e2eBanner = this.value("velmura.e2e_banner", on);
  readonly calmMode = this.value("velmura.calm_mode", off);
  readonly lowPower = this.value("velmura.low_power", off);
  readonly confirmDeletes = this.value("velmura.confirm_deletes", on);
  readonly switcherPrivacy = this.value("velmura.switcher_privacy", on);
  readonly sendFullQuality = this.value("velmura.send_full_quality", on);
  readonly saveToGallery = this.value("velmura.save_to_gallery", off);
  readonly autoDownloadCellular = this.value("velmura.auto_dl_cellular", off);
  readonly safetyBlur = this.value("velmura.safety_blur", onAtFirst);
  readonly safetyMediaBlur = this.value("velmura.safety_media_blur", on);
  readonly safetyNudge = this.value("velmura.safety_nudge", onAtFirst);
  readonly testingTools = this.value("velmura.testing_tools", off);
  readonly desktopListHidden = this.value("velmura.desktop_list_hidden", off);
  readonly mediaMaxBytes = this.value("velmura.media_max_bytes", integer);
  readonly dataCards = this.value("velmura.data_cards", text);
  readonly actionSounds = this.value("velmura.action_sounds", text);

  #dataRegion = this.value("velmura.data_region", text);
  #discNumbers = this.value("velmura.disc_numbers", text);

  abstract read(name: string): Promise<string | undefined>;
  abstract write(name: string, text: string): Promise<void>;
  abstract remove(name: string): Promise<void>;

  /** What opens one place for backups. */
  backupSecret(place: string): StoredValue<string | undefined> {
    return this.value(`velmura.backup_secret.${place}`, text);
  }

  /** What an organisation keeps with its member. */
  org(name: string): StoredValue<string | undefined> {
    return this.value(`org_${name}`, text);
  }

  async saveAccount(accountId: string, token: string): Promise<void> {
    await Promise.all([this.accountId.save(accountId), this.token.save(token)]);
  }

  async clearAccount(): Promise<void> {
    await removeAll(this.accountId, this.token, this.deviceToken);
  }

  /** Forgets what this device could do for the account before it was restored or linked. */
  async clearAccountControl(): Promise<void> {
    await removeAll(
      this.pinVerifier,
      this.pinShare,
      this.noticeCursor,
      this.pinPending,
      this.pinRecoveryPending,
      this.pinSharePrev,
      this.pinResetDue,
      this.pinMustChange,
      this.webKey,
      this.devCert,
      this.ark,
      this.ownCertHashes,
      this.ownDeviceList,
      this.shedStage,
      this.rotationPending,
      this.identityEpoch,
      this.rotationKeysOwed,
      this.rotationOldCloud,
      this.echoSuccessions,
    );
  }

  /** Call once the settings of the former single place for backups have been migrated. */
  async clearOldBackupKeys(): Promise<void> {
    const lastRelayBackup = this.value("velmura.last_relay_backup", text);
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

  async saveDiscNumbers([first, second]: readonly (string | undefined)[]): Promise<void> {
    const one = first ?? second;
    await Promise.all([
      this.#discNumbers.save(one === undefined ? "" : JSON.stringify([first ?? null, second ?? null])),
      // Where earlier versions kept the only one.
      this.write(this.discNumber.name, one ?? ""),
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

  readOrCreateStoreBKey(): Promise<string> {
    return this.#readOrCreate("velmura.store_b_key", 32);
  }

  readOrCreateDuressSalt(): Promise<string> {
    return this.#readOrCreate("velmura.duress_salt", 16);
  }

  /** So many random bytes in hex, made when they are missing. */
  async #readOrCreate(name: string, length: number): Promise<string> {
    const stored = await this.read(name);
    if (stored?.length === 2 * length) return stored;
    const fresh = toHex(randomBytes(length));
    await this.write(name, fresh);
    return fresh;
  }

  private value<Value, Given>(name: string, form: Form<Value, Given>): StoredValue<Value, Given> {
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

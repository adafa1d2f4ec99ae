import { Family } from "#core/family.ts";
import { asInteger, asObject, asText, asTexts } from "#core/json.ts";
import { readKeptTicket } from "#records/board.ts";
import { callAttachmentsFromJson, callAttachmentsToJson } from "#records/calls/call-attachment.ts";
import { callNoteFromJson } from "#records/calls/call-note.ts";
import { callRecordingFromJson, callRecordingToJson } from "#records/calls/call-recording.ts";
import { scheduleFromJson, scheduleToJson } from "#records/calls/call-schedule.ts";
import { ringingCallFromJson } from "#records/calls/ringing-call.ts";
import { runningCallFromJson } from "#records/calls/running-call.ts";
import { readSharedItem } from "#records/cards/shared-item.ts";
import { circleFromJson, circleToJson } from "#records/circle.ts";
import { type Decided, decisionFromJson } from "#records/decision.ts";
import { readEarlierTry } from "#records/earlier-try.ts";
import { formerMemberFromJson, groupExitFromJson, signedStateFromJson } from "#records/group.ts";
import { readBegunUpload } from "#records/media/begun-upload.ts";
import {
  type AwaitedPicture,
  type ChatPicture,
  chatPictureFromJson,
  chatPictureToJson,
} from "#records/media/chat-picture.ts";
import {
  type PeerRotation,
  readAwaitedAvatar,
  readDeviceSeen,
  readKeptAvatar,
  readPeerDeviceList,
  readPeerDevices,
  readPreviewKeys,
  readSealInfo,
  writePeerDeviceList,
} from "#records/peer.ts";
import { readStoryPosting } from "#records/story-posting.ts";
import { readTimerSettings } from "#records/timer-setting.ts";
import { readUnsent } from "#records/unsent.ts";
import { provenVoiceFromJson } from "#records/zidure/communities/proven-voice.ts";
import { varoViaFromJson } from "#records/zidure/echo-key.ts";
import { readUnposted } from "#records/zidure/unposted.ts";
import type { QuietView } from "../quiet-view.ts";
import { LargeRows } from "./large-rows.ts";
import type { RowTable } from "./row-file.ts";
import { integer, mapOf, mark, type RowForm, text, textSet } from "./row-forms.ts";
import { type RowKeeper, Rows } from "./rows.ts";

type RowView = Extract<QuietView, "chosen" | "nothing">;

/**
 * Everything that an account keeps for each person or each chat, one line for each table:
 *
 *     app.rows.peerStatuses.set(account, "at the sea");
 *
 * What the key store has under a table's name is taken over, so a key moves here with its line. A line also says
 * whether the quiet session has the rows of its own chats and their people, in doubt "nothing", and last of which decision they are part
 * that all devices of the account share (`Decided`).
 */
export abstract class RowCatalogue extends Family {
  protected readonly tables = new Map<RowTable, Rows<unknown> | LargeRows<unknown>>();
  protected readonly chatTables: Rows<unknown>[] = [];
  protected readonly quietTables = new Map<string, Rows<unknown>>();

  // Peers' keys
  readonly peerIdKeys = this.byPerson("velmura.peer_idkeys", text, "nothing", "here");
  readonly peerSigningKeys = this.byPerson("velmura.peer_signkeys", text, "nothing", "here");
  /** Whose signing key doesn't fit what they sign themselves. */
  readonly falseSigningKeys = this.byPerson("velmura.false_signkeys", mark, "nothing", "here");
  readonly peerPqSigningKeys = this.large("velmura.peer_pqsignkeys", text, "here");
  readonly peerPqPinned = this.byPerson("velmura.peer_pqpinned", mark, "nothing", "here");
  readonly peerRotations = this.byPerson<PeerRotation>(
    "velmura.peer_rotations",
    { read: asObject },
    "nothing",
    "here",
  );
  /** What the chat with them has yet to say about their keys, and since when. */
  readonly keyNoticesDue = this.byPerson("velmura.key_notices_due", mapOf(asInteger), "nothing", "here");
  readonly peerKeymaps = this.byPerson("velmura.peer_keymaps", integer, "nothing", "here");
  /** Kept with the keys that were compared, so that it can't outlast them. */
  readonly verified = this.byPerson("velmura.verified", mark, "chosen", "here");
  readonly verifySeen = this.byPerson("velmura.verify_seen", integer, "nothing", "here");

  // Peers' devices
  readonly peerDevices = this.byPerson("velmura.peer_devices", { read: readPeerDevices }, "nothing", "here");
  readonly peerDeviceSpk = this.byPerson("velmura.peer_device_spk", mapOf(asText), "nothing", "here");
  readonly peerSignedDevices = this.byPerson("velmura.peer_signed_devices", textSet, "nothing", "here");
  readonly peerDevSeen = this.byPerson("velmura.peer_dev_seen", mapOf(readDeviceSeen), "nothing", "here");
  readonly peerDeviceLists = this.byPerson(
    "velmura.peer_devlists",
    { read: readPeerDeviceList, write: writePeerDeviceList },
    "nothing",
    "here",
  );
  /** Devices that have left their account, and what they wrote before may still wait to be read. */
  readonly formerDevices = this.byPerson("velmura.former_devices", mapOf(asInteger), "nothing", "here");
  /** ML-KEM-1024, by the address of a device. */
  readonly peerDeviceKems = this.large("velmura.peer_device_kems", text, "here");

  /** Accounts that have said that all their devices begin sessions with their certificates. The user's own is one as well. */
  readonly certifiedOnly = this.byPerson("velmura.certified_only", mark, "nothing", "here");
  /** Devices that have said so of themselves, and the keys with which each began its sessions without certificates. */
  readonly certifiedDevices = this.byPerson("velmura.certified_devices", mapOf(asTexts), "nothing", "here");
  /** The keys with which this device began sessions without certificates with the user's other ones. */
  readonly olderStarts = this.byPerson("velmura.older_starts", mapOf(asTexts), "nothing", "here");
  /** Those to whom this account has said so of itself. */
  readonly certifiedTold = this.byPerson("velmura.certified_told", mark, "nothing", "here");

  // Sealing
  readonly peerSeal = this.byPerson("velmura.peer_seal", { read: readSealInfo }, "nothing", "here");
  /** What accounts have said themselves that they can do. */
  readonly peerCaps = this.byPerson("velmura.peer_caps", textSet, "nothing", "here");
  /** ML-KEM-1024. */
  readonly peerSealKems = this.large("velmura.peer_seal_kems", text, "here");
  readonly x3v2Devs = this.byPerson("velmura.x3v2_devs", textSet, "nothing", "here");
  readonly sb2Devs = this.byPerson("velmura.sb2_devs", textSet, "nothing", "here");
  readonly pv3Devs = this.byPerson("velmura.pv3_devs", textSet, "nothing", "here");
  readonly gk1Devs = this.byPerson("velmura.gk1_devs", textSet, "nothing", "here");
  readonly peerNpks = this.byPerson(
    "velmura.peer_npks",
    { ...mapOf(asText), read: readPreviewKeys },
    "nothing",
    "here",
  );
  /** The number of the build that told them how to seal to this account. */
  readonly sealAnnounced = this.byPerson("velmura.sealed_announced", integer, "nothing", "here");
  /** When a session with somebody who is neither a contact nor in a group of the user's was last repaired. They go after a day. */
  readonly strangersRepaired = this.byPerson("velmura.strangers_repaired", integer, "nothing", "here");

  // Names and profiles
  readonly peerHandles = this.byPerson("velmura.peer_handles", text, "chosen", "here");
  readonly peerStatuses = this.byPerson("velmura.peer_statuses", text, "chosen", "here");
  readonly peerCallerTunes = this.byPerson("velmura.peer_caller_tunes", text, "nothing", "here");
  /** Which profile of the user they have. */
  readonly avatarSent = this.byPerson("velmura.avatar_sent", text, "nothing", "here");
  readonly renamedContacts = this.byChat("velmura.renamed_contacts", mark, "chosen", "here");

  /** The names under which the user has met them on the public side. */
  readonly echoHandles = this.byPerson("velmura.echo_handles", text, "nothing", "here");

  /** Chats that were photographed although the user had asked not to, until they have shown it. */
  readonly photographed = this.byChat("velmura.photographed", mark, "nothing", "here");

  // Circles. They are rows, by their own ids, so that one and its members change in one transaction.
  readonly circles = this.byPerson(
    "velmura.circles",
    { read: circleFromJson, write: circleToJson },
    "nothing",
    "here",
  );
  readonly circleOf = this.byChat("velmura.circle_of", text, "nothing", "here");

  // Profile pictures
  readonly peerAvatars = this.byPerson("velmura.peer_avatars", { read: readKeptAvatar }, "chosen", "here");
  readonly awaitedAvatars = this.byPerson(
    "velmura.peer_avatars_awaited",
    { read: readAwaitedAvatar },
    "nothing",
    "here",
  );
  /** The faces that are drawn into people's reactions. */
  readonly peerFaceCards = this.byPerson(
    "velmura.peer_face_cards",
    { read: readKeptAvatar },
    "nothing",
    "here",
  );
  /** When they last looked at the user's picture. */
  readonly pfpViews = this.byPerson("velmura.pfp_views", integer, "nothing", "here");

  // Presence
  readonly peerLastSeen = this.byPerson("velmura.peer_last_seen", integer, "nothing", "here");
  /** How many ephemeral words of presence they were sent since the last one that the relay keeps. */
  readonly presenceSent = this.byPerson("velmura.presence_sent", integer, "nothing", "here");

  /** Until when they may have one of the user's Flashes. */
  readonly storyReaders = this.byPerson("velmura.story_readers", integer, "nothing", "here");
  /** The user's Flashes that are under way, by their ids. */
  readonly storyPostings = this.byPerson(
    "velmura.story_postings",
    { read: readStoryPosting },
    "nothing",
    "here",
  );

  /** The address book and what was learnt by it, under four names. Their readers check them. */
  readonly discovery = this.large<unknown>("velmura.discovery", { read: (json) => json }, "here");

  // The pictures behind chats
  readonly chatPictures = this.byChat<ChatPicture>(
    "velmura.chat_pictures",
    { read: chatPictureFromJson, write: chatPictureToJson },
    "chosen",
    "here",
  );
  readonly awaitedChatPictures = this.byChat<AwaitedPicture>(
    "velmura.chat_pictures_awaited",
    { read: chatPictureFromJson, write: chatPictureToJson },
    "nothing",
    "here",
  );

  /** Own messages that the user has taken back from the others and kept here, by their wire ids. */
  readonly withdrawn = this.byChat("velmura.withdrawn", textSet, "nothing", "here");

  /** The user has sent something there that isn't a message yet, such as photos that are being scaled. */
  readonly beingMadeReady = this.byChat("velmura.being_made_ready", mark, "nothing", "here");

  /** By the wire ids of messages, what the relay has of films and files that are on their way to it. */
  readonly begunUploads = this.byChat("velmura.begun_uploads", mapOf(readBegunUpload), "nothing", "here");

  /** Who is back and may still lack what the user has written, and since when. */
  readonly lacking = this.byPerson("velmura.lacking", integer, "nothing", "here");

  /** What the other side was last told to delete, by wire id, and when. */
  readonly unsent = this.byChat("velmura.unsent", mapOf(asInteger), "nothing", "here");

  /** The last settings of a chat's timer. */
  readonly timerSettings = this.byChat(
    "velmura.disappearing_at",
    { read: readTimerSettings },
    "nothing",
    "timer",
  );
  /** Until when this device may lack settings of a chat's timer that the others know. They tell it, but some are off for days. */
  readonly timerGaps = this.byChat("velmura.disappearing_gaps", integer, "nothing", "here");

  // Groups
  /** When each admin last wrote there. Their messages may have disappeared since. */
  readonly adminsHeard = this.byChat("velmura.group_admins_heard", mapOf(asInteger), "nothing", "here");
  /** Groups by their ids, until they are forgotten. */
  readonly groupWelcomes = this.byPerson("velmura.group_welcomes", mark, "nothing", "here");
  /** Contacts who have yet to be told again of the groups in which they are with the user. */
  readonly groupsUntold = this.byPerson("velmura.groups_untold", mark, "nothing", "here");
  /** Private Varos that this device asked for because of a group, by their ids, until they answer. */
  readonly varoVias = this.byPerson("velmura.echo_via", { read: varoViaFromJson }, "nothing", "here");
  /** The states of a group that made somebody an admin, by who that was. */
  readonly appointments = this.byChat(
    "velmura.group_appointments",
    mapOf(signedStateFromJson),
    "nothing",
    "here",
  );
  /** Who isn't in a group any more. They may not know it: the relay has dropped what told them, or they have restored an old backup. */
  readonly formerMembers = this.byChat(
    "velmura.group_former_members",
    mapOf(formerMemberFromJson),
    "nothing",
    "here",
  );
  /** By the ids of groups in which the user isn't any more. It outlasts the chat of a group that they have left. */
  readonly groupExits = this.byPerson("velmura.group_exits", { read: groupExitFromJson }, "nothing", "here");
  /** By the keys under which others post as their @handles in communities. */
  readonly provenVoices = this.byPerson(
    "velmura.proven_voices",
    { read: provenVoiceFromJson },
    "nothing",
    "here",
  );

  // Calls
  /** By the names of their sealed files, as are transcripts. */
  readonly recordings = this.byPerson(
    "velmura.rec_index",
    { read: callRecordingFromJson, write: callRecordingToJson },
    "nothing",
    "here",
  );
  /** So that no other device of the user brings them back. */
  readonly deletedRecordings = this.byPerson("velmura.rec_deleted", mark, "nothing", "here");
  readonly transcripts = this.byPerson("velmura.transcripts", { read: asObject }, "nothing", "here");
  readonly callNotes = this.byPerson("velmura.call_notes", { read: callNoteFromJson }, "nothing", "here");
  /** By the ids of calls, which peers choose. */
  readonly callAttachments = this.byPerson(
    "velmura.call_attachments",
    { read: callAttachmentsFromJson, write: callAttachmentsToJson },
    "nothing",
    "here",
  );
  /** So that a call of a group is still there after a start. */
  readonly groupCalls = this.byChat("velmura.group_calls", { read: runningCallFromJson }, "nothing", "here");
  /** The calls of groups that ring here, with the moment at which each began to. */
  readonly groupRings = this.byChat("velmura.group_rings", { read: runningCallFromJson }, "nothing", "here");
  /** The call between two that rings here, until it is answered or over. */
  readonly ringingCall = this.large("velmura.ringing_call", { read: ringingCallFromJson }, "here");
  /** By the ids of the calls: with whom, and under which name this device has answered. */
  readonly callsBeingSetUp = this.byPerson("velmura.calls_set_up", { read: asTexts }, "nothing", "here");
  readonly callSchedules = this.byPerson(
    "velmura.call_schedules",
    { read: scheduleFromJson, write: scheduleToJson },
    "nothing",
    "planned",
  );

  /** What the user has decided for all of their devices, by kind and subject. */
  readonly decisions = this.byPerson("velmura.decisions", { read: decisionFromJson }, "nothing", "here");

  // What other programs have handed over, by the ids of the items, until it is sent or discarded.
  readonly sharedItems = this.byPerson("velmura.shared_items", { read: readSharedItem }, "nothing", "here");

  // What the user is writing. Whoever owns it changes it through `WordRows`.
  readonly drafts = this.byChat("velmura.drafts", { read: readUnsent }, "nothing", "here");
  /** By the names of the public fields. */
  readonly unposted = this.byPerson("velmura.unposted", { read: readUnposted }, "nothing", "here");
  /** The only one has no name. */
  readonly supportTicket = this.byPerson(
    "velmura.support_ticket",
    { read: readKeptTicket },
    "nothing",
    "here",
  );
  /** What of all this may have arrived, by its content. The only row has no name. */
  readonly earlierTries = this.byPerson("velmura.earlier_tries", mapOf(readEarlierTry), "nothing", "here");

  protected abstract keeperOf(table: RowTable): RowKeeper;

  /** By the id of an account. They stay when the chat with that person is deleted. */
  private byPerson<Value>(
    name: string,
    form: RowForm<Value>,
    view: RowView,
    _decision: Decided,
  ): Rows<Value> {
    const table = { name, large: false };
    const rows = new Rows(form, this.keeperOf(table));
    if (view === "chosen") this.quietTables.set(name, rows);
    this.tables.set(table, rows);
    return rows;
  }

  /** Values of a kilobyte and more, each of which is read when it is needed. The quiet session has none. */
  private large<Value>(name: string, form: RowForm<Value>, _decision: Decided): LargeRows<Value> {
    const table = { name, large: true };
    const rows = new LargeRows(form, this.keeperOf(table));
    this.tables.set(table, rows);
    return rows;
  }

  /** By the id of a chat's contact. A row goes with its chat. */
  private byChat<Value>(name: string, form: RowForm<Value>, view: RowView, decision: Decided): Rows<Value> {
    const rows = this.byPerson(name, form, view, decision);
    this.chatTables.push(rows);
    return rows;
  }
}

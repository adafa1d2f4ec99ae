import { Family } from "#core/family.ts";
import { asInteger, asObject, asText, asTexts } from "#core/json.ts";
import { callAttachmentsFromJson, callAttachmentsToJson } from "#records/calls/call-attachment.ts";
import { callNoteFromJson } from "#records/calls/call-note.ts";
import { callRecordingFromJson, callRecordingToJson } from "#records/calls/call-recording.ts";
import { scheduleFromJson, scheduleToJson } from "#records/calls/call-schedule.ts";
import { readSharedItem } from "#records/cards/shared-item.ts";
import { circleFromJson, circleToJson } from "#records/circle.ts";
import { groupExitFromJson } from "#records/group.ts";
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
  readSealInfo,
  writePeerDeviceList,
} from "#records/peer.ts";
import { readStoryPosting } from "#records/story-posting.ts";
import { varoViaFromJson } from "#records/zidure/echo-key.ts";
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
 * What the key store has under a table's name is taken over, so a key moves here with its line. The last word of
 * a line says whether the quiet session has the rows of its own chats and their people. In doubt, "nothing".
 */
export abstract class RowCatalogue extends Family {
  protected readonly tables = new Map<RowTable, Rows<unknown> | LargeRows<unknown>>();
  protected readonly chatTables: Rows<unknown>[] = [];
  protected readonly quietTables = new Map<string, Rows<unknown>>();

  // Peers' keys
  readonly peerIdKeys = this.byPerson("velmura.peer_idkeys", text, "nothing");
  readonly peerSigningKeys = this.byPerson("velmura.peer_signkeys", text, "nothing");
  /** Whose signing key doesn't fit what they sign themselves. */
  readonly falseSigningKeys = this.byPerson("velmura.false_signkeys", mark, "nothing");
  readonly peerPqSigningKeys = this.large("velmura.peer_pqsignkeys", text);
  readonly peerPqPinned = this.byPerson("velmura.peer_pqpinned", mark, "nothing");
  readonly peerRotations = this.byPerson<PeerRotation>(
    "velmura.peer_rotations",
    { read: asObject },
    "nothing",
  );
  /** What the chat with them has yet to say about their keys, and since when. */
  readonly keyNoticesDue = this.byPerson("velmura.key_notices_due", mapOf(asInteger), "nothing");
  readonly peerKeymaps = this.byPerson("velmura.peer_keymaps", integer, "nothing");
  /** Kept with the keys that were compared, so that it can't outlast them. */
  readonly verified = this.byPerson("velmura.verified", mark, "chosen");
  readonly verifySeen = this.byPerson("velmura.verify_seen", integer, "nothing");

  // Peers' devices
  readonly peerDevices = this.byPerson("velmura.peer_devices", { read: readPeerDevices }, "nothing");
  readonly peerDeviceSpk = this.byPerson("velmura.peer_device_spk", mapOf(asText), "nothing");
  readonly peerSignedDevices = this.byPerson("velmura.peer_signed_devices", textSet, "nothing");
  readonly peerDevSeen = this.byPerson("velmura.peer_dev_seen", mapOf(readDeviceSeen), "nothing");
  readonly peerDeviceLists = this.byPerson(
    "velmura.peer_devlists",
    { read: readPeerDeviceList, write: writePeerDeviceList },
    "nothing",
  );
  /** ML-KEM-1024, by the address of a device. */
  readonly peerDeviceKems = this.large("velmura.peer_device_kems", text);

  /** Accounts that have said that all their devices begin sessions with their certificates. The user's own is one as well. */
  readonly certifiedOnly = this.byPerson("velmura.certified_only", mark, "nothing");
  /** Which devices have said so, and with which keys each began the sessions before. */
  readonly certifiedDevices = this.byPerson("velmura.certified_devices", mapOf(asTexts), "nothing");
  /** With which keys this device began such sessions with the user's others. */
  readonly olderStarts = this.byPerson("velmura.older_starts", mapOf(asTexts), "nothing");
  /** To whom this account has said so. */
  readonly certifiedTold = this.byPerson("velmura.certified_told", mark, "nothing");

  // Sealing
  readonly peerSeal = this.byPerson("velmura.peer_seal", { read: readSealInfo }, "nothing");
  /** ML-KEM-1024. */
  readonly peerSealKems = this.large("velmura.peer_seal_kems", text);
  readonly x3v2Devs = this.byPerson("velmura.x3v2_devs", textSet, "nothing");
  readonly sb2Devs = this.byPerson("velmura.sb2_devs", textSet, "nothing");
  readonly pv3Devs = this.byPerson("velmura.pv3_devs", textSet, "nothing");
  readonly gk1Devs = this.byPerson("velmura.gk1_devs", textSet, "nothing");
  readonly peerNpks = this.byPerson("velmura.peer_npks", text, "nothing");
  /** The number of the build that told them how to seal to this account. */
  readonly sealAnnounced = this.byPerson("velmura.sealed_announced", integer, "nothing");
  /** When a session with somebody who is neither a contact nor in a group of the user's was last repaired. They go after a day. */
  readonly strangersRepaired = this.byPerson("velmura.strangers_repaired", integer, "nothing");

  // Names and profiles
  readonly peerHandles = this.byPerson("velmura.peer_handles", text, "chosen");
  readonly peerStatuses = this.byPerson("velmura.peer_statuses", text, "chosen");
  readonly peerCallerTunes = this.byPerson("velmura.peer_caller_tunes", text, "nothing");
  /** Which profile of the user they have. */
  readonly avatarSent = this.byPerson("velmura.avatar_sent", text, "nothing");
  readonly renamedContacts = this.byChat("velmura.renamed_contacts", mark, "chosen");

  /** The names under which the user has met them on the public side. */
  readonly echoHandles = this.byPerson("velmura.echo_handles", text, "nothing");

  // Circles. They are rows, by their own ids, so that one and its members change in one transaction.
  readonly circles = this.byPerson(
    "velmura.circles",
    { read: circleFromJson, write: circleToJson },
    "nothing",
  );
  readonly circleOf = this.byChat("velmura.circle_of", text, "nothing");

  // Profile pictures
  readonly peerAvatars = this.byPerson("velmura.peer_avatars", { read: readKeptAvatar }, "chosen");
  readonly awaitedAvatars = this.byPerson(
    "velmura.peer_avatars_awaited",
    { read: readAwaitedAvatar },
    "nothing",
  );
  /** The faces that are drawn into people's reactions. */
  readonly peerFaceCards = this.byPerson("velmura.peer_face_cards", { read: readKeptAvatar }, "nothing");
  /** When they last looked at the user's picture. */
  readonly pfpViews = this.byPerson("velmura.pfp_views", integer, "nothing");

  // Presence
  readonly peerLastSeen = this.byPerson("velmura.peer_last_seen", integer, "nothing");
  /** How many ephemeral words of presence they were sent since the last one that the relay keeps. */
  readonly presenceSent = this.byPerson("velmura.presence_sent", integer, "nothing");

  /** Until when they may have one of the user's Flashes. */
  readonly storyReaders = this.byPerson("velmura.story_readers", integer, "nothing");
  /** The user's Flashes that are under way, by their ids. */
  readonly storyPostings = this.byPerson("velmura.story_postings", { read: readStoryPosting }, "nothing");

  /** The address book and what was learnt by it, under four names. Their readers check them. */
  readonly discovery = this.large<unknown>("velmura.discovery", { read: (json) => json });

  // The pictures behind chats
  readonly chatPictures = this.byChat<ChatPicture>(
    "velmura.chat_pictures",
    { read: chatPictureFromJson, write: chatPictureToJson },
    "chosen",
  );
  readonly awaitedChatPictures = this.byChat<AwaitedPicture>(
    "velmura.chat_pictures_awaited",
    { read: chatPictureFromJson, write: chatPictureToJson },
    "nothing",
  );

  /** Own messages that the user has taken back from the others and kept here, by their wire ids. */
  readonly withdrawn = this.byChat("velmura.withdrawn", textSet, "nothing");

  /** When the timer of a chat was set last. */
  readonly timerSetAt = this.byChat("velmura.disappearing_at", integer, "nothing");

  // Groups
  /** When each admin last wrote there. Their messages may have disappeared since. */
  readonly adminsHeard = this.byChat("velmura.group_admins_heard", mapOf(asInteger), "nothing");
  /** Private Varos that this device asked for because of a group, by their ids, until they answer. */
  readonly varoVias = this.byPerson("velmura.echo_via", { read: varoViaFromJson }, "nothing");
  /** Who isn't in a group any more. Whoever restores an old backup may not know it. */
  readonly formerMembers = this.byChat("velmura.group_former_members", textSet, "nothing");
  /** By the ids of groups in which the user isn't any more. It outlasts the chat of a group that they have left. */
  readonly groupExits = this.byPerson("velmura.group_exits", { read: groupExitFromJson }, "nothing");

  // Calls
  /** By the names of their sealed files, as are transcripts. */
  readonly recordings = this.byPerson(
    "velmura.rec_index",
    { read: callRecordingFromJson, write: callRecordingToJson },
    "nothing",
  );
  readonly transcripts = this.byPerson("velmura.transcripts", { read: asObject }, "nothing");
  readonly callNotes = this.byPerson("velmura.call_notes", { read: callNoteFromJson }, "nothing");
  /** By the ids of calls, which peers choose. */
  readonly callAttachments = this.byPerson(
    "velmura.call_attachments",
    { read: callAttachmentsFromJson, write: callAttachmentsToJson },
    "nothing",
  );
  readonly callSchedules = this.byPerson(
    "velmura.call_schedules",
    { read: scheduleFromJson, write: scheduleToJson },
    "nothing",
  );

  // What other programs have handed over, by the ids of the items, until it is sent or discarded.
  readonly sharedItems = this.byPerson("velmura.shared_items", { read: readSharedItem }, "nothing");

  protected abstract keeperOf(table: RowTable): RowKeeper;

  /** By the id of an account. They stay when the chat with that person is deleted. */
  private byPerson<Value>(name: string, form: RowForm<Value>, view: RowView): Rows<Value> {
    const table = { name, large: false };
    const rows = new Rows(form, this.keeperOf(table));
    if (view === "chosen") this.quietTables.set(name, rows);
    this.tables.set(table, rows);
    return rows;
  }

  /** The same for values of a kilobyte and more, which are read when they are needed. The quiet session has none. */
  private large<Value>(name: string, form: RowForm<Value>): LargeRows<Value> {
    const table = { name, large: true };
    const rows = new LargeRows(form, this.keeperOf(table));
    this.tables.set(table, rows);
    return rows;
  }

  /** By the id of a chat's contact. A row goes with its chat. */
  private byChat<Value>(name: string, form: RowForm<Value>, view: RowView): Rows<Value> {
    const rows = this.byPerson(name, form, view);
    this.chatTables.push(rows);
    return rows;
  }
}

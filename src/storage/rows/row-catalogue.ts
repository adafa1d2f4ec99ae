import { Family } from "#core/family.ts";
import { asInteger, asObject, asText } from "#core/json.ts";
import {
  type AwaitedPicture,
  type ChatPicture,
  chatPictureFromJson,
  chatPictureToJson,
} from "#records/chat-picture.ts";
import { groupLeavesFromJson } from "#records/group.ts";
import {
  type PeerRotation,
  readDeviceSeen,
  readPeerDeviceList,
  readPeerDevices,
  readSealInfo,
  writePeerDeviceList,
} from "#records/peer.ts";
import { LargeRows } from "./large-rows.ts";
import type { RowTable } from "./row-file.ts";
import { integer, mapOf, mark, type RowForm, text, textSet } from "./row-forms.ts";
import { type RowKeeper, Rows } from "./rows.ts";

/**
 * Everything that an account keeps for each person or each chat, one line for each table:
 *
 *     app.rows.peerStatuses.set(account, "at the sea");
 *
 * What the key store has under a table's name is taken over, so a key moves here with its line.
 */
export abstract class RowCatalogue extends Family {
  protected readonly tables = new Map<RowTable, Rows<unknown> | LargeRows<unknown>>();
  protected readonly chatTables: Rows<unknown>[] = [];

  // Peers' keys
  readonly peerIdKeys = this.byPerson("velmura.peer_idkeys", text);
  readonly peerSigningKeys = this.byPerson("velmura.peer_signkeys", text);
  readonly peerPqSigningKeys = this.large("velmura.peer_pqsignkeys", text);
  readonly peerPqPinned = this.byPerson("velmura.peer_pqpinned", mark);
  readonly peerRotations = this.byPerson<PeerRotation>("velmura.peer_rotations", { read: asObject });
  readonly peerKeymaps = this.byPerson("velmura.peer_keymaps", integer);
  /** Kept with the keys that were compared, so that it can't outlast them. */
  readonly verified = this.byPerson("velmura.verified", mark);
  readonly verifySeen = this.byPerson("velmura.verify_seen", integer);

  // Peers' devices
  readonly peerDevices = this.byPerson("velmura.peer_devices", { read: readPeerDevices });
  readonly peerDeviceSpk = this.byPerson("velmura.peer_device_spk", mapOf(asText));
  readonly peerSignedDevices = this.byPerson("velmura.peer_signed_devices", textSet);
  readonly peerDevSeen = this.byPerson("velmura.peer_dev_seen", mapOf(readDeviceSeen));
  readonly peerDeviceLists = this.byPerson("velmura.peer_devlists", {
    read: readPeerDeviceList,
    write: writePeerDeviceList,
  });
  /** ML-KEM-1024, by the address of a device. */
  readonly peerDeviceKems = this.large("velmura.peer_device_kems", text);

  // Sealing
  readonly peerSeal = this.byPerson("velmura.peer_seal", { read: readSealInfo });
  /** ML-KEM-1024. */
  readonly peerSealKems = this.large("velmura.peer_seal_kems", text);
  readonly x3v2Devs = this.byPerson("velmura.x3v2_devs", textSet);
  readonly sb2Devs = this.byPerson("velmura.sb2_devs", textSet);
  readonly pv3Devs = this.byPerson("velmura.pv3_devs", textSet);
  readonly gk1Devs = this.byPerson("velmura.gk1_devs", textSet);
  readonly peerNpks = this.byPerson("velmura.peer_npks", text);
  /** The number of the build that told them how to seal to this account. */
  readonly sealAnnounced = this.byPerson("velmura.sealed_announced", integer);

  // Names and profiles
  readonly peerHandles = this.byPerson("velmura.peer_handles", text);
  readonly peerStatuses = this.byPerson("velmura.peer_statuses", text);
  /** Which profile of the user they have. */
  readonly avatarSent = this.byPerson("velmura.avatar_sent", text);
  readonly renamedContacts = this.byChat("velmura.renamed_contacts", mark);

  // The pictures behind chats
  readonly chatPictures = this.byChat<ChatPicture>("velmura.chat_pictures", {
    read: chatPictureFromJson,
    write: chatPictureToJson,
  });
  readonly awaitedChatPictures = this.byChat<AwaitedPicture>("velmura.chat_pictures_awaited", {
    read: chatPictureFromJson,
    write: chatPictureToJson,
  });

  // Groups
  /** When each admin last wrote there. Their messages may have disappeared since. */
  readonly adminsHeard = this.byChat("velmura.group_admins_heard", mapOf(asInteger));
  readonly groupLeaves = this.byChat("velmura.group_leaves", { read: groupLeavesFromJson });

  protected abstract keeperOf(table: RowTable): RowKeeper;

  /** By the id of an account. They stay when the chat with that person is deleted. */
  private byPerson<Value>(name: string, form: RowForm<Value>): Rows<Value> {
    const table = { name, large: false };
    const rows = new Rows(form, this.keeperOf(table));
    this.tables.set(table, rows);
    return rows;
  }

  /** The same for values of a kilobyte and more, which are read when they are needed. */
  private large<Value>(name: string, form: RowForm<Value>): LargeRows<Value> {
    const table = { name, large: true };
    const rows = new LargeRows(form, this.keeperOf(table));
    this.tables.set(table, rows);
    return rows;
  }

  /** By the id of a chat's contact. A row goes with its chat. */
  private byChat<Value>(name: string, form: RowForm<Value>): Rows<Value> {
    const rows = this.byPerson(name, form);
    this.chatTables.push(rows);
    return rows;
  }
}

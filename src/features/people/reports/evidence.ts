import { Family } from "#core/family.ts";
import { utf8 } from "#crypto/primitives/encoding.ts";
import { messageKinds } from "#features/messaging/kinds/message-kinds.ts";
import { logError } from "#platform/log-error.ts";
import type { Conversation } from "#records/conversation.ts";
import { type Message, noSave } from "#records/message.ts";
import { safeName } from "#storage/velmura-storage.ts";

/** Temporary files, which whoever asked for them disposes of: the evidence, and a plain copy of the media. */
export type EvidenceExport =
  | { path: string; file: string | undefined; why?: undefined }
  | { why: "not_received" | "no_proof" | "write_failed"; path?: undefined };

/** Disks take names of 255 bytes. */
const longestId = 150;

/** Whether this is a message of somebody else's, as they sent it. */
export function isProvable({ deleted, mediaKind, mine, system, viewOnce, wireId }: Message): boolean {
  return Boolean(wireId) && !mine && !system && !viewOnce && !deleted && messageKinds[mediaKind].provable;
}

/** Writes down who sent a message to the user, with the proof that came with it. */
export class Evidence extends Family {
  async exportEvidence(conversation: Conversation, message: Message): Promise<EvidenceExport> {
    const { contact, group } = conversation;
    const { clock, contacts, log, messageStore, program, relayAccountId: recipient, storage } = this.app;
    const { mediaKind, perms, senderId, wireId = "" } = message;
    const sender = group ? senderId : contact.accountId;
    if (!recipient || !isProvable(message) || !sender || contacts.isOfficial(sender))
      return { why: "not_received" };
    const item = (await messageStore.franksByWire(contact.id, sender, wireId)).get(wireId);
    if (!item) return { why: "no_proof" };

    const held = mediaKind !== "none" && (perms & noSave) !== 0;
    const copy = held ? undefined : await this.#plainCopy(conversation, message);
    const chat = group ? "group" : "direct";
    const evidence = {
      kind: "velmura-evidence",
      v: 1,
      exported_at: new Date(clock.now()).toISOString(),
      recipient,
      sender,
      chat,
      item,
      file: copy && { name: copy.path.split("/").at(-1), sha256: copy.sha256 },
      file_held: held ? "no_save" : undefined,
    };
    // The sender chose the wire id, so it is made safe before it becomes part of a path.
    const path = `${storage.dirFor("tmp")}/velmura-evidence-${safeName(wireId).slice(0, longestId)}.json`;
    try {
      await program.platform.files.write(path, utf8(JSON.stringify(evidence, undefined, 2)));
    } catch (error) {
      logError(log, "evidence_write", error);
      await storage.disposeTmp(copy?.path);
      return { why: "write_failed" };
    }
    log("trust", "evidence_export", { chat, kind: mediaKind, file: copy !== undefined });
    return { path, file: copy?.path };
  }

  /** A decrypted copy of the media, if one can be made. The evidence is valid without it. */
  async #plainCopy(conversation: Conversation, message: Message) {
    const { log, media, program, storage } = this.app;
    const { mediaKey, mediaKind, mediaName = mediaKind } = message;
    let path: string | undefined;
    try {
      const mediaPath = await media.downloads.ensureMediaLocal(conversation, message);
      if (!mediaPath || !mediaKey) return undefined;
      // Whoever is being reported must not be able to take it back by an unsend.
      path = await storage.tmpPlainCopy(mediaPath, mediaKey, mediaName, { outlivesFile: true });
      return path ? { path, sha256: await program.platform.jobs.digestFile({ path }) } : undefined;
    } catch (error) {
      logError(log, "evidence_copy", error);
      await storage.disposeTmp(path);
      return undefined;
    }
  }
}

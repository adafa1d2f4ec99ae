import { Family } from "#core/family.ts";
import { utf8 } from "#crypto/primitives/encoding.ts";
import { concatBytes } from "#crypto/primitives/primitives.ts";
import { logError } from "#platform/log-error.ts";
import { errorText } from "#platform/log-text.ts";
import { isOver } from "#platform/over.ts";
import type { Conversation } from "#records/conversation.ts";
import { type Message, messageToJson } from "#records/message.ts";
import { wholeChat } from "#storage/history/whole-chat.ts";
import { sortableWhen } from "#ui/language/time-labels.ts";
import { chatTranscript } from "./chat-transcript.ts";

/** Disks take names of 255 bytes, and these hold a time as well. */
const longestName = 150;

/**
 * Writes single chats into files for the user to take along. Each operation gives the path of a temporary file, which
 * whoever asked for it disposes of, or nothing when there is none.
 */
export class ChatExport extends Family {
  /** For people to read. */
  async exportChatTranscript(conversation: Conversation): Promise<string | undefined> {
    const { clock, connection, contacts, log, messageStore } = this.app;
    try {
      const now = clock.now();
      const stored = await wholeChat(messageStore, conversation, connection.sharedNow);
      const messages = stored.length > 0 ? stored : conversation.messages;
      const writerOf = (message: Message) => (message.mine ? "Me" : contacts.writerOf(conversation, message));
      const who = contacts.contactDisplay(conversation.contact);
      const { text, count } = chatTranscript(messages, who, writerOf, now);
      const path = await this.#write(`velmura_chat_${this.#fileName(conversation)}_${now}.txt`, utf8(text));
      log("msg", "export_chat", { count });
      return path;
    } catch (error) {
      logError(log, "chat_transcript", error);
      return undefined;
    }
  }

  /** For this account alone: it comes back like a backup. */
  async exportChatArchive(conversation: Conversation): Promise<string | undefined> {
    const { clock, log, program } = this.app;
    try {
      const key = await this.app.backups.keys.forSealing();
      if (!key) return undefined;
      const now = clock.now();
      const { document, count } = await this.#document(conversation, now);
      const { blob: sealed } = await program.platform.seals.seal(utf8(JSON.stringify(document)), key);
      const when = sortableWhen(now).replace(/[ :]/g, "");
      const path = await this.#write(
        `velmura-chat-${this.#fileName(conversation)}-${when}.velmura`,
        concatBytes(utf8("VLMC1\n"), sealed),
      );
      log("backup", "chat_export_ok", { msgs: count });
      return path;
    } catch (error) {
      if (!isOver(error)) log("backup", "chat_export_fail", { err: errorText(error) });
      return undefined;
    }
  }

  async #document(conversation: Conversation, now: number) {
    const { connection, disappearing, messageStore, requests, rows } = this.app;
    const { accountId, handle, id, nickname } = conversation.contact;
    const messages = await wholeChat(messageStore, conversation, connection.sharedNow);
    const timer = disappearing.disappearForId(id);
    const withdrawn = rows.withdrawn.get(id);
    const document = {
      v: 1,
      created: now,
      contacts: [{ id, nickname, handle, account: accountId }],
      messages: { [id]: messages.map(messageToJson) },
      ...(timer > 0 && { disappearing: { [id]: timer } }),
      // As in a backup: what was taken back from the other side would be sent there again, and a stranger come back as a friend.
      ...(withdrawn && { withdrawn: { [id]: [...withdrawn] } }),
      ...(requests.isRequest(accountId) && { requests: [accountId] }),
    };
    return { document, count: messages.length };
  }

  #fileName({ contact }: Conversation): string {
    const name = this.app.contacts.contactDisplay(contact);
    return name.replace(/[^\w-]/g, "_").slice(0, longestName);
  }

  async #write(name: string, bytes: Uint8Array): Promise<string> {
    const { program, storage } = this.app;
    const path = `${storage.dirFor("tmp")}/${name}`;
    await program.platform.files.write(path, bytes);
    return path;
  }
}

import { Family } from "#core/family.ts";
import { logError } from "#platform/log-error.ts";
import type { Contact, Conversation } from "#records/conversation.ts";
import type { Message } from "#records/message.ts";

/** What viewers list, and which chat the Data tab is limited to. */
export class MediaLists extends Family {
  /** The id of a chat; none for all chats. */
  dataScope: string | undefined;
  /** The way back from the Data tab leads to that chat. */
  dataScopeFromChat = false;

  override chatDeleted({ contact }: Conversation): void {
    if (this.dataScope === contact.id) this.clearDataScope();
  }

  /**
   * The pictures and videos of a chat, the oldest first. A loaded one is given as the object that the chat has, and
   * may be deleted or view-once.
   */
  async loadConversationMedia(conversation: Conversation): Promise<Message[]> {
    const { log, messageStore } = this.app;
    const stored = await messageStore.loadMediaFor(conversation.contact.id).catch((error) => {
      logError(log, "media_list_fail", error);
      return [];
    });
    const { messages, removed } = conversation;
    const loaded = messages.filter(({ mediaKind }) => mediaKind === "image" || mediaKind === "video");
    // An entry that is set again keeps its place.
    const byId = new Map([...stored, ...loaded].map((message) => [message.id, message]));
    return [...byId.values()].filter(({ id }) => !removed.has(id)).sort((a, b) => a.ts - b.ts);
  }

  /** Brings the copy of a message up to date. Listed messages that aren't loaded are copies, which hear of no unsend and no download. */
  async catchUp(conversation: Conversation, copy: Message): Promise<void> {
    const { conversations, messageStore } = this.app;
    if (conversations.asItStands(conversation, copy) === copy) return;
    const message = await messageStore.messageRef(conversation.contact.id, `local:${copy.id}`);
    Object.assign(copy, message ?? { deleted: true }, { rev: copy.rev });
    this.app.changed(copy);
  }

  /** Leads to the Data tab, with only this chat in it. */
  openDataFor(contact: Contact): void {
    void this.app.reruv.hydrateFocus({ contact });
    this.dataScope = contact.id;
    this.dataScopeFromChat = true;
    this.app.log("ui", "data_scope", { on: true });
    this.app.navigation.openData();
  }

  /** Leads to the Data tab, with the files of all chats in it. */
  openAllData(): void {
    this.clearDataScope();
    this.app.navigation.openData();
  }

  /** Leads to where files are deleted, and says what else helps: whoever has none here would find an empty tab. */
  makeRoom(): void {
    this.openAllData();
    const how =
      "Delete files here, or anything else on this computer. Photos and files come once more than 200 MB are free.";
    this.app.snacks.showVelmuraSnack(how, { duration: 8000 });
  }

  backToChatFromData(): void {
    const chat = this.dataScope;
    this.clearDataScope({ back: true });
    if (chat !== undefined) this.app.navigation.openChatAt(chat);
  }

  clearDataScope(why: { back?: true } = {}): void {
    if (this.dataScope === undefined) return;
    this.dataScope = undefined;
    this.dataScopeFromChat = false;
    this.app.log("ui", "data_scope", { on: false, ...why });
    this.app.changed();
  }
}

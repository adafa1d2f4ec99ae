import { minute } from "#core/durations.ts";
import { Family } from "#core/family.ts";
import { tabs } from "#core/tabs.ts";
import { shortId } from "#platform/log-text.ts";
import type { Conversation } from "#records/conversation.ts";

/** A request to open a chat is dropped after so many milliseconds. */
const patience = minute;

/** Where the user is, and where links, notices and shared things ask to lead. */
export class Navigation extends Family {
  /** The chat on the screen, by its id. */
  openChatId: string | undefined;
  /** Asks the home screen for its Data tab. */
  navToData = false;
  /** By its id, or by the account that it is with. */
  #openTarget: { chat: string; at: number } | undefined;
  #jumpWire: string | undefined;
  #toChats = false;
  #toCalls = false;
  #callPeer: string | undefined;
  #callRecords: string | undefined;
  #toVidovArs = false;
  #toEcho: string | undefined;
  #backToChat: string | undefined;

  /** The tab of the home screen that is in front. Callers know the shop as tab 5. */
  get homeTab(): number {
    const { tab } = this.app.home;
    return tab === tabs.shop ? 5 : tab;
  }

  /** Leads from any page to the list of chats. */
  goHome(): void {
    this.#toChats = true;
    this.app.log("nav", "home_mark");
    this.app.pages.closeLayer("main");
    this.app.changed();
  }

  /** Asks the home screen to open a chat, at a message when its wire id is given. */
  openChatAt(chat: string, { jumpWire }: { jumpWire?: string | undefined } = {}): void {
    this.#openTarget = { chat, at: this.app.clock.now() };
    this.#jumpWire = jumpWire;
    this.#toChats = true;
    this.app.log("nav", "chat_at", { jump: jumpWire !== undefined });
    this.app.changed();
  }

  /** Takes the chat that was asked for. The request stays while that chat isn't loaded yet. */
  takeNavToConvo(): Conversation | undefined {
    const target = this.#openTarget;
    if (!target) return undefined;
    const { clock, conversations, log } = this.app;
    if (clock.now() - target.at > patience) {
      this.#openTarget = undefined;
      log("notif", "open_target_expired", { to: shortId(target.chat) });
      return undefined;
    }
    const found = conversations.byAccount(target.chat) ?? conversations.byId(target.chat);
    if (found) this.#openTarget = undefined;
    return found;
  }

  /** The wire id of the message to show in the chat that was asked for. */
  get jumpWire(): string | undefined {
    return this.#jumpWire;
  }

  /** Gives the id of the message to which a link or notice has led, if it is loaded. */
  takeNavJumpMessage({ messages }: Conversation): string | undefined {
    const wire = this.#jumpWire;
    this.#jumpWire = undefined;
    return wire && messages.find(({ wireId }) => wireId === wire)?.id;
  }

  /** Asks the home screen for the list of chats, and leaves open pages alone. */
  openChats(): void {
    this.#toChats = true;
    this.app.changed();
  }

  /** Asks the home screen for its Calls tab: at the newest call of `peer`, and with a way back to a chat. */
  openCalls({ peer, backToChat }: { peer?: string | undefined; backToChat?: string } = {}): void {
    this.#toCalls = true;
    this.#callPeer = peer;
    this.#backToChat = backToChat;
    this.app.changed();
  }

  /** Asks for the Calls tab, at what one call has left here. */
  openCallRecords(call: string, backToChat: string): void {
    this.#toCalls = true;
    this.#callRecords = call;
    this.#backToChat = backToChat;
    this.app.log("nav", "call_records", { from: "card" });
    this.app.changed();
  }

  takeNavToCallRecords(): string | undefined {
    const call = this.#callRecords;
    this.#callRecords = undefined;
    return call;
  }

  /** Asks for the Calls tab, at the planned calls. */
  openVidovArs(): void {
    this.#toCalls = true;
    this.#toVidovArs = true;
    this.#backToChat = undefined;
    this.app.changed();
  }

  takeNavToVidovArs(): boolean {
    const asked = this.#toVidovArs;
    this.#toVidovArs = false;
    return asked;
  }

  takeNavToCallPeer(): string | undefined {
    const peer = this.#callPeer;
    this.#callPeer = undefined;
    return peer;
  }

  /** The id of the chat whose call card led to the Calls tab, while that chat is there. */
  get backToChat(): string | undefined {
    return this.#backToChat && this.app.conversations.byId(this.#backToChat)?.contact.id;
  }

  backToChatFromCalls(): void {
    const chat = this.backToChat;
    this.#backToChat = undefined;
    this.app.log("nav", "call_records", { back: true });
    if (chat) this.openChatAt(chat);
  }

  takeNavToCalls(): boolean {
    const asked = this.#toCalls;
    this.#toCalls = false;
    return asked;
  }

  /** Asks the home screen for its Zidure tab, where the echo is. */
  openEcho(echo: string): void {
    this.#toEcho = echo;
    this.app.changed();
  }

  takeNavToEcho(): string | undefined {
    const echo = this.#toEcho;
    this.#toEcho = undefined;
    return this.app.orgs.isWorkAccount ? undefined : echo;
  }

  openData(): void {
    this.navToData = true;
    this.app.changed();
  }

  takeNavToData(): boolean {
    const asked = this.navToData;
    this.navToData = false;
    return asked;
  }

  /** Whether the home screen is asked to show the list of chats. */
  takeNavToChats(): boolean {
    const asked = this.#toChats;
    this.#toChats = false;
    return asked;
  }
}

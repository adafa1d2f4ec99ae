/*
 * Holds the chat skin in memory, and keeps it in the secure store, from which `load` brings it
 * back.
 */
import {
  type ChatSkin,
  decodeChatSkin,
  encodeChatSkin,
  isPlain,
  plainChats,
  sameChatSkin,
} from "../ui/theme/chat-skin.ts";
import { Family } from "./family.ts";

/** Theme, light or dark, skins and calm mode. */
export class Appearance extends Family {
  chatSkin = plainChats;

  async load(): Promise<void> {
    this.chatSkin = decodeChatSkin(await this.app.secureStore.chatSkin.read());
  }

  wipe(): void {
    this.chatSkin = plainChats;
  }

  async setChatSkin(skin: ChatSkin): Promise<void> {
    if (sameChatSkin(skin, this.chatSkin)) return;
    // Set and announced before the save, so that the new look needn't wait for the store.
    this.chatSkin = skin;
    this.app.changed();
    this.app.log("ui", "chat_skin", { preset: skin.preset, default: isPlain(skin) });
    await this.app.secureStore.chatSkin.save(encodeChatSkin(skin));
  }
}

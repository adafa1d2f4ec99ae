import { Family } from "#core/family.ts";
import type { Conversation } from "#records/conversation.ts";
import { type Ping, pingFromJson, pingToJson } from "#records/ping.ts";

/** The reminders that the user has set on messages. */
export class Pings extends Family {
  pings: Ping[] = [];

  override async load(): Promise<void> {
    const stored = await this.app.secureStore.pings.read();
    this.pings = stored.map(pingFromJson).filter((ping) => ping !== undefined);
  }

  /** A reminder quotes its message, which is gone with the chat. */
  override async chatDeleted({ contact }: Conversation): Promise<void> {
    const ofChat = this.pings.filter(({ conversationId }) => conversationId === contact.id);
    await Promise.all(ofChat.map((ping) => this.deletePing(ping)));
  }

  /** Its message stays. */
  async deletePing({ id }: Ping): Promise<void> {
    const { log, notices, secureStore } = this.app;
    this.pings = this.pings.filter((ping) => ping.id !== id);
    await notices.scheduled.cancelPing(id);
    await secureStore.pings.save(this.pings.map(pingToJson));
    log("ping", "delete");
    this.app.changed();
  }
}

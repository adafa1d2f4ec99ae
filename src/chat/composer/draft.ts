import type { Message } from "../../records/message.ts";
import type { Visit } from "../visit.ts";

/** The next message: its text, and what is armed for it. */
export class Draft {
  text = "";
  replyTo: Message | undefined;

  constructor(private readonly visit: Visit) {}

  /** The next message answers this one, and the cursor goes into the field. */
  armReply(message: Message): void {
    this.replyTo = message;
    this.visit.changed();
  }

  type(text: string): void {
    this.text = text;
    this.visit.changed();
  }

  send(): void {
    const { app, conversation, list } = this.visit;
    app.outgoing.sendMessage(conversation, this.text);
    this.type("");
    list.scrollToBottom();
  }
}

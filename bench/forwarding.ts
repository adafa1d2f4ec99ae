import { randomUUID } from "node:crypto";
import type { Conversation } from "#records/conversation.ts";
import { timed } from "./history/transfers.ts";
import { newPhone } from "./phone.ts";
import { median, report } from "./report.ts";

const manyChats = 100;
const text = "See you at eight?";

/**
 * One text forwarded to 100 chats against 100 texts written to them, until all are on the disk. At most 1.5 times is fine.
 * From there on both take the same way, so the people are made up.
 */
export async function benchForwarding(relay: string): Promise<void> {
  const { app, stop } = await newPhone(relay);
  const chats = Array.from({ length: manyChats }, () => {
    const contact = { id: app.conversations.newChatId(), nickname: "Bea", handle: "", online: false };
    return app.conversations.create({ ...contact, accountId: randomUUID() });
  });
  const toAll = (send: (chat: Conversation) => Promise<boolean>) =>
    timed(async () => {
      for (const chat of chats) if (!(await send(chat))) throw new Error("a text was refused");
    });
  const write = (chat: Conversation) => app.outgoing.sendMessage(chat, text);
  await toAll(write);
  const [conversation] = chats;
  const message = conversation?.messages.find(({ mine }) => mine);
  if (!message) throw new Error("nothing to forward");
  const [forwarded, written]: [number[], number[]] = [[], []];
  for (let round = 0; round < 7; round++) {
    forwarded.push(
      await toAll((chat) =>
        app.sharing.forwarding.forwardMessage(chat, { conversation, messages: [message] }),
      ),
    );
    written.push(await toAll(write));
  }
  report(`a text to ${manyChats} chats`, ["forwarded", median(forwarded)], ["written", median(written)]);
  await stop();
}

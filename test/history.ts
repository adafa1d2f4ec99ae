import { onTestFinished } from "vitest";
import { databasesIn } from "#platform/node/database.ts";
import { type Contact, newConversation } from "#records/conversation.ts";
import { type Message, newMessage } from "#records/message.ts";
import { MessageStore } from "#storage/message-store.ts";
import { emptyFolder } from "./folder.ts";

export const historyKey = "0123456789abcdef".repeat(4);

/** A history without the thread around it. `reports` is what it has to say. */
export async function history({ key = historyKey, slot = "", databases = databasesIn("") } = {}) {
  const place = databases.folder ? databases : databasesIn(await emptyFolder());
  const store = new MessageStore(slot, place);
  const reports: string[] = [];
  store.onError((operation, detail) => reports.push(`${operation}: ${detail}`));
  const opening = store.open(key, 1);
  onTestFinished(() => store.close());
  return { store, databases: place, reports, opening };
}

export function person(id: string, accountId: string | undefined = `acc-${id}`): Contact {
  return { id, nickname: id, handle: `velmura:${id}`, online: false, accountId };
}

/** Somebody else's message, whose id is its text. */
export function heard(text: string, ts: number, more: Partial<Message> = {}): Message {
  return newMessage(text, false, text, ts, { wireId: `w-${text}`, sentAt: ts, ...more });
}

/** A chat in which such messages came one second after the other. */
export function chat(contact: Contact, ...texts: string[]) {
  const messages = texts.map((text, index) => heard(text, 1000 * (index + 1)));
  return newConversation(contact, undefined, messages);
}

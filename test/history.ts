import { onTestFinished } from "vitest";
import type { Databases } from "../src/platform/database.ts";
import { databasesIn } from "../src/platform/node/database.ts";
import { type Contact, newConversation } from "../src/records/conversation.ts";
import { type Message, newMessage } from "../src/records/message.ts";
import { MessageStore } from "../src/storage/message-store.ts";
import { emptyFolder } from "./folder.ts";

export const historyKey = "0123456789abcdef".repeat(4);

/** A history of its own, open, without the thread around it. `reports` is what it has to say. */
export async function openHistory(databases?: Databases, slot = "") {
  const place = databases ?? databasesIn(await emptyFolder());
  const store = new MessageStore(slot, place);
  const reports: string[] = [];
  store.onError((operation, detail) => reports.push(`${operation}: ${detail}`));
  store.open(historyKey, 0);
  onTestFinished(() => store.close());
  return { store, databases: place, reports };
}

export function person(id: string, accountId: string | undefined = `acc-${id}`): Contact {
  return { id, nickname: id, handle: `velmura:${id}`, online: false, accountId };
}

/** A chat whose messages are given as texts; they come a second apart, and the id of each is its text. */
export function chat(contact: Contact, ...texts: string[]) {
  return newConversation(
    contact,
    undefined,
    texts.map((text, index) => heard(text, 1000 * (index + 1))),
  );
}

export function heard(text: string, ts: number, more: Partial<Message> = {}): Message {
  return newMessage(text, false, text, ts, { wireId: `w-${text}`, sentAt: ts, ...more });
}

/*
 * Runs inside a thread, and offers its message store over the link under a name.
 */
import { MessageStore } from "../../storage/message-store.ts";
import { openDatabase } from "./database.ts";
import { insideThread } from "./thread.ts";

const { data, link } = insideThread<{ folder: string; slot: string }>();
link.offer("messageStore", new MessageStore(data.folder, data.slot, openDatabase));

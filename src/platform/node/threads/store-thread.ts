/*
 * Runs the message store of one slot in a thread, offered over the bridge.
 */
import { MessageStore } from "#storage/message-store.ts";
import { databasesIn } from "../database.ts";
import { insideThread } from "./thread.ts";

const { data, bridge } = insideThread<{ folder: string; slot: string }>();
bridge.offer("messageStore", new MessageStore(data.slot, databasesIn(data.folder)));

/*
 * Runs the row file of one slot in a thread and offers it over the bridge.
 */
import { RowFile } from "#storage/rows/row-file.ts";
import { databasesIn } from "../database.ts";
import { insideThread } from "./thread.ts";

const { data, bridge } = insideThread<{ folder: string; slot: string }>();
bridge.offer("rowFile", new RowFile(data.slot, databasesIn(data.folder)));

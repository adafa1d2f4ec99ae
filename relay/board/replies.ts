import { existsSync } from "node:fs";
import { toHex } from "#crypto/primitives/encoding.ts";
import { digestOf } from "../server/digest.ts";
import { type BoardFile, boardFileIn, openBoardFile } from "./board-file.ts";

export type Reply = { readonly at: number; readonly text: string };

export function repliesTo(file: BoardFile, code: string): Reply[] {
  return file.prepare<string, Reply>("SELECT at, text FROM replies WHERE ticket = ? ORDER BY at").all(code);
}

/**
 * What whoever runs the relay calls a ticket. Its code is the key of the person who filed it, and what a command is given
 * stays in logs and in the shell's history.
 */
export function ticketName(code: string): string {
  return toHex(digestOf(code).subarray(0, 4));
}

/** Gives a line for the terminal. The relay may be running meanwhile. */
export function replyToTicket(folder: string, name: string, text: string): string {
  if (!text.trim()) return "Say with --note what you reply.";
  if (!existsSync(boardFileIn(folder))) return `There is no board in ${folder}.`;
  const file = openBoardFile(folder);
  try {
    const codes = file.prepare<[], string>("SELECT code FROM tickets").pluck().all();
    const code = codes.find((one) => ticketName(one) === name);
    if (!code) return "There is no such ticket.";
    file.prepare("INSERT INTO replies VALUES (?, ?, ?)").run(code, Date.now(), text.trim());
    return "The reply stands on the support page, at /support.html on your relay.";
  } finally {
    file.close();
  }
}

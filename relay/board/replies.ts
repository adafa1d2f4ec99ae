import { toHex } from "#crypto/primitives/encoding.ts";
import { digestOf } from "../server/digest.ts";
import { Unable } from "../server/unable.ts";
import { type BoardFile, withBoard } from "./board-file.ts";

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

/** Gives a line for the terminal. */
export function replyToTicket(folder: string, name: string, text: string): string {
  if (!text.trim()) throw new Unable("Say with --note what you reply.");
  return withBoard(folder, (file) => {
    const codes = file.prepare<[], string>("SELECT code FROM tickets").pluck().all();
    const code = codes.find((one) => ticketName(one) === name);
    if (!code) throw new Unable("There is no such ticket.");
    file
      .prepare("INSERT INTO replies (ticket, at, text) VALUES (?, ?, ?)")
      .run(code, Date.now(), text.trim());
    return "The reply stands on the support page, at /support.html on your relay.";
  });
}

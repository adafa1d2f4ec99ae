import { existsSync } from "node:fs";
import { asText, readJsonObject } from "#core/json.ts";
import { harmless, quoted } from "../server/printed.ts";
import { iso } from "../server/times.ts";
import { type BoardFile, boardFileIn, openBoardFile } from "./board-file.ts";
import { type Reply, repliesTo, ticketName } from "./replies.ts";
import type { ReportEntry } from "./report.ts";

type Row<Texts extends string, Numbers extends string> = Record<Texts, string> & Record<Numbers, number>;
type Ticket = Row<"code" | "category" | "title" | "body" | "build", "at"> & { log: string | null };
type Review = Row<"feedback" | "platform" | "build", "day" | "rating">;
type KeptReport = Row<"id" | "reporter" | "about" | "reason" | "scope" | "entries", "at">;

/** The lines that show the board in this folder to whoever runs it. The relay may be running meanwhile. */
export function* printBoard(folder: string): Generator<string> {
  if (!existsSync(boardFileIn(folder))) return yield `There is no board in ${folder}.`;
  const file = openBoardFile(folder);
  try {
    yield* section(file, "tickets", (ticket: Ticket) => ticketLines(ticket, repliesTo(file, ticket.code)));
    yield* section(file, "reviews", reviewLines);
    yield* section(file, "reports", reportLines);
  } finally {
    file.close();
  }
}

function* section<Kept>(file: BoardFile, table: string, linesOf: (row: Kept) => string[]): Generator<string> {
  // Row by row: a read that stayed open while a pager waits would hold up the relay's next sweep.
  const ids = file.prepare<[], number>(`SELECT rowid FROM ${table} ORDER BY rowid`).pluck().all();
  const byId = file.prepare<[number], Kept>(`SELECT * FROM ${table} WHERE rowid = ?`);
  yield `== ${ids.length} ${table} ==`;
  for (const id of ids) {
    const row = byId.get(id);
    if (!row) continue;
    yield "";
    for (const line of linesOf(row)) yield harmless(line);
  }
  yield "";
}

function ticketLines({ at, body, build, category, code, log, title }: Ticket, replies: Reply[]): string[] {
  const attached = log === null ? [] : ["  log:", ...quoted(log)];
  return [
    `Ticket ${ticketName(code)} · ${iso(at)} · ${category} · ${build}`,
    ...quoted(`${title}\n\n${body}`),
    ...attached,
    ...replies.flatMap(({ at, text }) => [`  your reply · ${iso(at)}:`, ...quoted(text)]),
  ];
}

function reviewLines({ build, day, feedback, platform, rating }: Review): string[] {
  return [`Review ${rating}/5 · ${iso(day).slice(0, 10)} · ${platform} · ${build}`, ...quoted(feedback)];
}

function reportLines({ about, at, entries, id, reason, reporter, scope }: KeptReport): string[] {
  const messages: ReportEntry[] = JSON.parse(entries);
  const isProved = messages.some((entry) => "verified" in entry && entry.verified);
  return [
    `Report ${id} · ${iso(at)} · ${scope}`,
    `  about: ${about}`,
    `  ${isProved ? "from" : "UNPROVED, said to be from"}: ${reporter}`,
    `  reason: ${reason}`,
    ...messages.flatMap(entryLines),
  ];
}

function entryLines(entry: ReportEntry): string[] {
  if ("dir" in entry) return [`  UNPROVED (${entry.dir}, ${entry.kind}):`, ...quoted(entry.text)];
  const text = asText(readJsonObject(entry.p)?.text) ?? entry.p;
  return [
    entry.verified ? "  verified:" : "  UNPROVED (its proof doesn't hold, or was used already):",
    ...quoted(text),
  ];
}

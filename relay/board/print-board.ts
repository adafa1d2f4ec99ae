/*
 * Turns the posts on the board into lines for the terminal of whoever runs the relay. Each table
 * is described by a `Kind`: which columns the list reads, how a row is named, and how it looks in
 * brief and in full. The list and the search for one post run the same query and the same
 * `nameOf`, so a name copied from the list finds its row again. Lines made from posts go through
 * `harmless` last.
 */
import { asText, readJsonObject } from "#core/json.ts";
import { forwardHopsOfWire } from "#records/forward-hops.ts";
import { harmless, quoted } from "../server/printed.ts";
import { iso } from "../server/times.ts";
import { Unable } from "../server/unable.ts";
import { type BoardFile, withBoard } from "./board-file.ts";
import { type Reply, repliesTo, ticketName } from "./replies.ts";
import type { ReportEntry } from "./report.ts";

type Row<Texts extends string, Numbers extends string> = Record<Texts, string> & Record<Numbers, number>;
type Ticket = Row<"code" | "category" | "title" | "body" | "build", "at"> & { log: string | null };
type Review = Row<"feedback" | "platform" | "build", "day" | "rating" | "rowid">;
type KeptReport = Row<"id" | "reporter" | "about" | "reason" | "scope" | "entries", "at">;

/** About what a terminal shows in one. */
const longestLine = 120;

interface Kind<Kept> {
  /**
   * Goes into the SQL as it stands, like `columns`, so both must stay constants of this code.
   */
  readonly table: string;
  /** What its line in the list takes. */
  readonly columns: string;
  /**
   * Sees just `columns` and the rowid, also when `printPost` searches, so it can't use another
   * column.
   */
  readonly nameOf: (row: Kept) => string;
  readonly briefly: (row: Kept) => string;
  readonly whole: (row: Kept, file: BoardFile) => string[];
}

const tickets: Kind<Ticket> = {
  table: "tickets",
  columns: "code, at, category, title",
  nameOf: ({ code }) => ticketName(code),
  briefly: ({ at, category, title }) => `${dayOf(at)} · ${category} · ${title}`,
  whole: (ticket, file) => ticketLines(ticket, repliesTo(file, ticket.code)),
};

const reviews: Kind<Review> = {
  table: "reviews",
  columns: "day, rating, feedback",
  // A review has no code, so its name is the digest of, say, "review 12": eight hex digits, like a
  // ticket's.
  nameOf: ({ rowid }) => ticketName(`review ${rowid}`),
  briefly: ({ day, feedback, rating }) => `${dayOf(day)} · ${rating}/5 · ${feedback}`,
  whole: reviewLines,
};

const reports: Kind<KeptReport> = {
  table: "reports",
  columns: "id, at, about, reason",
  nameOf: ({ id }) => id.slice(0, 8),
  briefly: ({ about, at, reason }) => `${dayOf(at)} · about ${about} · ${reason}`,
  whole: reportLines,
};

/**
 * `never` lets kinds with different rows share one list. Its order is that of the printout, and
 * decides which post wins if two names are equal.
 */
const kinds: readonly Kind<never>[] = [tickets, reviews, reports];

/** One line for each post on the board in this folder, the newest first. */
export function listBoard(folder: string): string[] {
  return withBoard(folder, (file) =>
    kinds.flatMap((kind) => {
      const rows = rowsOf(file, kind);
      const lines = rows.map((row) => harmless(inOneLine(`${kind.nameOf(row)} · ${kind.briefly(row)}`)));
      return [`== ${rows.length} ${kind.table} ==`, ...lines, ""];
    }),
  );
}

/** All of one post, by the name that the list gives it. */
export function printPost(folder: string, name: string): string[] {
  return withBoard(folder, (file) => {
    for (const kind of kinds)
      for (const row of rowsOf(file, kind)) {
        if (kind.nameOf(row) !== name) continue;
        const { rowid } = row as { rowid: number };
        // The row from the list lacks columns such as `body`, so all of it is read here. `*`
        // doesn't bring an implicit rowid, hence its mention.
        const whole = file.prepare<[number], never>(`SELECT rowid, * FROM ${kind.table} WHERE rowid = ?`);
        return kind.whole(whole.get(rowid) ?? row, file).map(harmless);
      }
    throw new Unable(`Nothing on the board is called ${name}.`);
  });
}

/**
 * Reviews keep only their day, so the rowid is what orders those of one day.
 */
function rowsOf(file: BoardFile, { columns, table }: Kind<never>): never[] {
  return file.prepare<[], never>(`SELECT rowid, ${columns} FROM ${table} ORDER BY rowid DESC`).all();
}

/**
 * The ellipsis marks that something was left out: "Help\nIt fails" becomes "Help…", and 130
 * letters become 120 and "…". The limit counts the name and date as well.
 */
function inOneLine(text: string): string {
  const [line = ""] = text.split("\n");
  return line.length < text.length || line.length > longestLine ? `${line.slice(0, longestLine)}…` : line;
}

function dayOf(time: number): string {
  // The sample date only supplies the length, 10, which cuts an ISO time down to its date.
  return iso(time).slice(0, "2026-12-31".length);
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
  return [`Review ${rating}/5 · ${dayOf(day)} · ${platform} · ${build}`, ...quoted(feedback)];
}

function reportLines({ about, at, entries, id, reason, reporter, scope }: KeptReport): string[] {
  const messages: ReportEntry[] = JSON.parse(entries);
  // A proof is bound to the reporter as well, so a single verified item also bears out who
  // reported. Context has no `verified`, and a report of context alone stays unproved.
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
  // Only context has `dir`; items are built from a fixed set of fields without it.
  if ("dir" in entry) return [`  UNPROVED (${entry.dir}, ${entry.kind}):`, ...quoted(entry.text)];
  // `p` is whatever the sender wrote. If it isn't a JSON object with a text, it is printed raw
  // below.
  const body = readJsonObject(entry.p);
  // Somebody else may have written it.
  const verified = forwardHopsOfWire(body ?? {}) > 0 ? "  verified, passed on:" : "  verified:";
  return [
    entry.verified ? verified : "  UNPROVED (its proof doesn't hold, or was used already):",
    ...quoted(asText(body?.text) ?? entry.p),
  ];
}

/*
 * Sends a backup as an attachment through the user's mail server. check and upload both go through
 * #send, which refuses settings with line breaks, fills in defaults and hands one letter to the
 * platform. Failures are translated in two steps: refusalOf picks out answers whose text or status
 * says more, then inWords gives remaining platform errors a sentence from the table. Since nothing
 * can be read back, list is empty, delete does nothing, and download fails with a hint on
 * restoring.
 */
import { minute } from "#core/durations.ts";
import { type MailLetter, type Platform, PlatformError } from "#platform/platform.ts";
import { BackupNames } from "../backup-names.ts";
import { BackupDestError, type BackupDestination, type OnProgress } from "../destination.ts";
import type { PlaceSettings } from "../place.ts";
import { inWords, refuseLines, type Sentences } from "./failures.ts";

const mib = 1_048_576;
/** In MiB. With what encoding adds, more would be refused by many providers. */
export const largestMail = 18;

/**
 * "answered" has no entry: refusalOf has already replaced it by the time inWords looks here.
 */
const sentences: Sentences = {
  denied: [
    "auth",
    "Your mail server did not accept the address or password. Many providers need an app password for this (Gmail: Google Account → Security → App passwords).",
  ],
  "not-available": ["config", "Your mail server does not offer a secure connection, so nothing was sent."],
  tls: ["network", "A secure connection to your mail server could not be made."],
  unreachable: ["network", "Could not reach your mail server. Check its address and port."],
  timeout: ["network", "Your mail server did not answer in time."],
  // The server may deliver the letter all the same, so it gets no other one soon.
  unanswered: ["refused", "Your mail server did not answer in time."],
};

/** Mails each backup to the user. What was sent can't be seen or fetched from here. */
export class EmailDestination implements BackupDestination {
  readonly kind = "email";
  readonly canList = false;

  constructor(
    private readonly platform: Platform,
    private readonly settings: PlaceSettings,
    private readonly password = "",
  ) {}

  async check(): Promise<void> {
    await this.#send("message", {
      subject: "Velmura can send your backups here",
      text: "This address will receive your encrypted Velmura backups. Only your 12 words can open them.",
      limit: 45_000,
    });
  }

  async list(): Promise<[]> {
    return [];
  }

  async upload(path: string, name: string, onProgress?: OnProgress): Promise<void> {
    const size = (await this.platform.files.stat(path))?.size ?? 0;
    // Decided before anything is sent. Exactly 18_874_368 bytes still pass; one more is refused.
    if (size > largestMail * mib)
      throw new BackupDestError(
        "too_large",
        `This backup is ${Math.round(size / mib)} MB; email carries at most ${largestMail} MB.`,
      );
    // The mail call is given no progress callback, so there are just two reports: nothing sent,
    // and all of it.
    onProgress?.(0, size);
    await this.#send("backup", {
      subject: `Velmura backup · ${whenOf(name)}`,
      text: 'Your encrypted Velmura backup is attached. Only your 12 words can open it.\n\nTo restore: open Velmura on any device, enter your 12 words, choose "A backup file", and pick this attachment.',
      attachment: { path, name },
      limit: 5 * minute,
    });
    onProgress?.(size, size);
  }

  async download(): Promise<void> {
    throw new BackupDestError(
      "config",
      'A backup sent by email is restored from the attachment: save it, then choose "A backup file".',
    );
  }

  async delete(): Promise<void> {}

  async #send(
    what: "message" | "backup",
    letter: Pick<MailLetter, "subject" | "text" | "attachment" | "limit">,
  ): Promise<void> {
    const { host = "", port = "", ssl, user = "", to = "" } = this.settings;
    // SMTP is read line by line, so a line break in an address could begin a command or header of
    // its own. This has to come before the connection.
    refuseLines(host, user, this.password, to);
    // An empty or non-numeric port parses to NaN and becomes 587, as does 0. Only "1" asks for TLS
    // from the first byte.
    const server = { host, port: Number.parseInt(port, 10) || 587, ssl: ssl === "1" };
    await inWords(sentences, async () => {
      try {
        const login = { user, password: this.password, from: user, to };
        await this.platform.servers.mail({ ...server, ...login, ...letter });
      } catch (error) {
        // This happens inside inWords on purpose of order: a BackupDestError passes through it
        // unchanged, while a PlatformError still gets its sentence.
        throw refusalOf(error, what);
      }
    });
  }
}

/** Where the server's own answer says more than how it has failed. */
function refusalOf(error: unknown, what: string): unknown {
  if (!(error instanceof PlatformError)) return error;
  const { code, message, status } = error;
  // Microsoft's number for it.
  if (code === "denied" && message.includes("5.7.139"))
    return new BackupDestError("auth", "Microsoft lets no program in by password. Choose another place.");
  // The other codes go back as they are, for the table to put into words.
  if (code !== "answered") return error;
  if (status === 552)
    return new BackupDestError("too_large", "This backup is too large for your mail server.");
  return new BackupDestError("refused", `Your mail server refused the ${what} (${message}).`);
}

/** "2026-01-05 09:30", by the user's own clock. */
function whenOf(name: string): string {
  const time = BackupNames.timeOf(name);
  // A name that tells no time goes into the subject as it is.
  if (time === undefined) return name;
  const at = new Date(time);
  const two = (part: number) => String(part).padStart(2, "0");
  // getMonth counts from 0, so January is 0 + 1, padded to "01".
  const day = [at.getFullYear(), two(at.getMonth() + 1), two(at.getDate())].join("-");
  return `${day} ${two(at.getHours())}:${two(at.getMinutes())}`;
}

import { minute } from "#core/durations.ts";
import { fromUtf8, utf8 } from "#crypto/primitives/encoding.ts";
import { concatBytes } from "#crypto/primitives/primitives.ts";
import { type FileTransfer, type Platform, PlatformError, type Socket } from "#platform/platform.ts";
import { BackupDestError } from "../destination.ts";
import { tooManyFiles } from "./failures.ts";

const replyLimit = 30_000;
const connectLimit = 15_000;
const handshakeLimit = 20_000;
const byeLimit = 2000;
/** Nothing has moved for so long: the transfer has died. */
const silence = 2 * minute;
const longestReply = 65_536;
const mostFiles = 100_000;

export interface FtpServer {
  readonly host: string;
  readonly port: number;
  readonly user: string;
  readonly password: string;
  readonly tls: boolean;
}

export interface FtpReply {
  /** 0 for a line without a number. */
  readonly code: number;
  readonly text: string;
}

const begins = new Set([150, 125]);
const completes = new Set([226, 250]);

/** A control connection to an FTP server, and one transfer at a time beside it. */
export class FtpSession {
  readonly #lines: LineReader;

  private constructor(
    private readonly platform: Platform,
    private readonly server: FtpServer,
    private readonly control: Socket,
  ) {
    this.#lines = new LineReader(control);
  }

  /** Connects and signs in. */
  static async open(platform: Platform, server: FtpServer): Promise<FtpSession> {
    const { host, port } = server;
    const control = await platform.net.dial({ host, port, secure: false, limit: connectLimit });
    const session = new FtpSession(platform, server, control);
    try {
      await session.#signIn();
      return session;
    } catch (error) {
      await session.close();
      throw error;
    }
  }

  /** Never fails: whatever was to be done is done. */
  async close(): Promise<void> {
    const { clock } = this.platform;
    await clock.within(byeLimit, () => this.control.write(utf8("QUIT\r\n"))).catch(() => {});
    await this.control.close().catch(() => {});
  }

  async cmd(command: string): Promise<FtpReply> {
    await this.control.write(utf8(`${command}\r\n`));
    return this.#read();
  }

  /** Fails unless the server gives one of these codes. */
  async must(command: string, ...codes: number[]): Promise<FtpReply> {
    return expected(await this.cmd(command), ...codes);
  }

  /** Into a file of Velmura's. Gives its length. */
  async retrieve(path: string, file: string, onProgress?: FileTransfer["onProgress"]): Promise<number> {
    const data = await this.#data(`RETR ${path}`);
    const length = await closing(data, () =>
      data.saveTo(file, { silence, ...(onProgress && { onProgress }) }),
    );
    expected(await this.#read(), ...completes);
    return length;
  }

  /** So many of a file's first bytes. Nothing else can be asked after that. */
  async readStart(path: string, length: number): Promise<Uint8Array> {
    const data = await this.#data(`RETR ${path}`);
    return closing(data, async () => {
      let start = new Uint8Array();
      while (start.length < length) {
        const piece = await this.platform.clock.within(silence, () => data.read());
        if (!piece) break;
        start = concatBytes(start, piece);
      }
      return start.slice(0, length);
    });
  }

  /** From a file of Velmura's. */
  async store(path: string, file: string, onProgress?: FileTransfer["onProgress"]): Promise<void> {
    const data = await this.#data(`STOR ${path}`);
    const how = { silence, ...(onProgress && { onProgress }) };
    const failure = await closing(data, () => data.sendFile(file, how)).then(
      () => undefined,
      (error: unknown) => ({ error }),
    );
    // A server that cuts the transfer off says why, if it can.
    const reply = await this.#read().catch((error) => {
      throw failure?.error ?? error;
    });
    if (reply.code === 425 || reply.code === 522) throw lacksReuse();
    if (failure && completes.has(reply.code)) throw failure.error;
    // Many say no more than this where their disk is full.
    if (reply.code === 451) throw outOfSpace();
    expected(reply, ...completes);
  }

  /** Nothing for a folder that isn't there. Not every server shows hidden files. */
  async names(folder: string, { hidden = false } = {}): Promise<string[]> {
    const command = ["NLST", hidden ? "-a" : "", folder].filter(Boolean).join(" ");
    const data = await this.#data(command, { mayBeMissing: true });
    // Some take the option for the name of a folder.
    if (!data) return hidden ? this.names(folder) : [];
    const lines = new LineReader(data);
    const names: string[] = [];
    await closing(data, async () => {
      for (let count = 0; ; count++) {
        if (count > mostFiles) throw new BackupDestError("refused", tooManyFiles);
        const line = lines.take() ?? (await this.platform.clock.within(silence, () => lines.next()));
        if (line === undefined) return;
        const name = line.trim();
        if (name) names.push(name.slice(name.lastIndexOf("/") + 1));
      }
    });
    expected(await this.#read(), ...completes);
    return names;
  }

  async #signIn(): Promise<void> {
    const { host, password, tls, user } = this.server;
    expected(await this.#read(), 220);
    if (tls) {
      const { code } = await this.cmd("AUTH TLS");
      if (code !== 234)
        throw new BackupDestError(
          "config",
          "Your server does not offer TLS (FTPS). Turn TLS on there, or switch it off for this server in Velmura.",
        );
      // What was sent behind the answer, unprotected, must not be read as if it were.
      if (this.#lines.holds)
        throw new PlatformError("tls", "something came before the connection was secure");
      await this.control.secure(host, { handshake: handshakeLimit });
      await this.cmd("PBSZ 0");
      await this.must("PROT P", 200);
    }
    let reply = await this.cmd(`USER ${user}`);
    if (reply.code === 331) reply = await this.cmd(`PASS ${password}`);
    if (reply.code !== 230 && reply.code !== 202) throw notLetIn();
    await this.must("TYPE I", 200);
  }

  async #read(): Promise<FtpReply> {
    const next = () => this.platform.clock.within(replyLimit, () => this.#lines.next());
    const first = await next();
    if (first === undefined) throw new BackupDestError("network", "Your server closed the connection.");
    const code = /^\d{3}/.test(first) ? Number(first.slice(0, 3)) : 0;
    let text = first.slice(4);
    if (first[3] !== "-") return { code, text };
    for (;;) {
      const line = await next();
      if (line === undefined || line.startsWith(`${code} `)) return { code, text };
      text += `${line}\n`;
      if (text.length > longestReply) throw new PlatformError("too-long", "the server's reply has no end");
    }
  }

  /** Opens a connection beside this one, over which the transfer goes. */
  async #data(command: string): Promise<Socket>;
  async #data(command: string, how: { mayBeMissing: true }): Promise<Socket | undefined>;
  async #data(command: string, { mayBeMissing = false } = {}): Promise<Socket | undefined> {
    const { host, tls } = this.server;
    const port = await this.#passivePort();
    // Never to the address in the reply, which could be anybody's.
    const data = await this.platform.net.dial({ host, port, secure: false, limit: connectLimit });
    try {
      const reply = await this.cmd(command);
      if (!begins.has(reply.code)) {
        await data.close();
        if (mayBeMissing && (reply.code === 450 || reply.code === 550)) return undefined;
        throw refusalOf(reply);
      }
      if (tls)
        await data.secure(host, { handshake: handshakeLimit }).catch(() => {
          throw lacksReuse();
        });
      return data;
    } catch (error) {
      await data.close();
      throw error;
    }
  }

  async #passivePort(): Promise<number> {
    const extended = await this.cmd("EPSV");
    const port = extended.code === 229 && /\(\|\|\|(\d+)\|\)/.exec(extended.text)?.[1];
    if (port) return Number(port);
    if (extended.code === 229) throw refusalOf(extended);
    const reply = await this.must("PASV", 227);
    const numbers = /(\d+),(\d+),(\d+),(\d+),(\d+),(\d+)/.exec(reply.text);
    if (!numbers) throw refusalOf(reply);
    return Number(numbers[5]) * 256 + Number(numbers[6]);
  }
}

/** Lines of a connection, however they end. */
class LineReader {
  #rest = new Uint8Array();
  #skipsFeed = false;

  constructor(private readonly socket: Socket) {}

  /** Whether there is something that nobody has read yet. */
  get holds(): boolean {
    return this.#rest.length > 0;
  }

  /** The next line, if all of it has come already. */
  take(): string | undefined {
    if (this.#skipsFeed && this.#rest[0] === 10) this.#rest = this.#rest.subarray(1);
    if (this.#rest.length > 0) this.#skipsFeed = false;
    const end = this.#rest.findIndex((byte) => byte === 10 || byte === 13);
    if (end < 0) return undefined;
    const line = this.#rest.subarray(0, end);
    this.#skipsFeed = this.#rest[end] === 13;
    this.#rest = this.#rest.subarray(end + 1);
    if (this.#skipsFeed && this.#rest[0] === 10) {
      this.#rest = this.#rest.subarray(1);
      this.#skipsFeed = false;
    }
    return fromUtf8(line);
  }

  /** Waits for it. Nothing at the end. */
  async next(): Promise<string | undefined> {
    for (;;) {
      const line = this.take();
      if (line !== undefined) return line;
      if (this.#rest.length > longestReply) throw new PlatformError("too-long", "a line without an end");
      const piece = await this.socket.read();
      if (!piece) {
        const last = this.#rest;
        this.#rest = new Uint8Array();
        return last.length > 0 ? fromUtf8(last) : undefined;
      }
      const joined = new Uint8Array(this.#rest.length + piece.length);
      joined.set(this.#rest);
      joined.set(piece, this.#rest.length);
      this.#rest = joined;
    }
  }
}

export function expected(reply: FtpReply, ...codes: number[]): FtpReply {
  if (!codes.includes(reply.code)) throw refusalOf(reply);
  return reply;
}

function refusalOf({ code }: FtpReply): BackupDestError {
  if (code === 530) return notLetIn();
  if (code === 552 || code === 452) return outOfSpace();
  if (code === 550)
    return new BackupDestError(
      "refused",
      "Your server refused the file operation. Check the folder and its permissions.",
    );
  // The protocol keeps these numbers for what passes, such as too many users at once.
  const passes = code >= 400 && code < 500;
  return new BackupDestError(passes ? "network" : "refused", `Your server refused the request (${code}).`);
}

function notLetIn(): BackupDestError {
  return new BackupDestError("auth", "Your server did not accept the user name or password.");
}

function outOfSpace(): BackupDestError {
  return new BackupDestError("space", "Your server is out of space.");
}

function lacksReuse(): BackupDestError {
  return new BackupDestError(
    "tls_reuse",
    "This server requires a TLS feature (session reuse) that Velmura cannot offer. Switch it off on the server (vsftpd: require_ssl_reuse=NO) or use SFTP instead.",
  );
}

async function closing<Result>(data: Socket, work: () => Promise<Result>): Promise<Result> {
  try {
    return await work();
  } finally {
    await data.close();
  }
}

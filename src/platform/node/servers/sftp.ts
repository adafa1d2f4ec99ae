/*
 * Opens an SSH connection over a socket from net.dial, signs in, starts SFTP, and wraps the result
 * in a session with promises for the library's callbacks. Each request of the session goes through
 * #ask, which fails it when the socket closes and destroys the socket when the server stays silent
 * too long. Transfers keep many pieces under way through Row, so pieces may finish out of order,
 * and each carries its own offset. Failures end up as PlatformError, where "answered" with a
 * number means that the server itself refused.
 */
import { createHash } from "node:crypto";
import type { Client, FileEntryWithStats, SFTPWrapper } from "ssh2";
import { minute } from "#core/durations.ts";
import { type FileTransfer, PlatformError, type SftpLogin, type SftpSession } from "../../platform.ts";
import { platformError } from "../errors.ts";
import type { NodeSocket } from "../net/net.ts";
import type { ServerParts } from "./own-servers.ts";

/** As newer versions of SFTP count their answers. */
const noSpace = 14;
/** What servers read and write at once. */
const pieceSize = 32_768;
/** A server that has answered nothing for so long won't any more. */
const longestSilence = 2 * minute;
/** So many pieces are on their way together, or a distant server would wait most of the time. */
const mostUnderWay = 32;

export async function openSftp(parts: ServerParts, to: SftpLogin): Promise<SftpSession> {
  const { default: ssh2 } = await import("ssh2");
  // Not secure here, since SSH does its own encryption inside this plain connection.
  const socket = await parts.net.dial({
    host: to.host,
    port: to.port,
    secure: false,
    limit: to.limits.connect,
    until: to.until,
  });
  const client = new ssh2.Client();
  try {
    // The order matters: SFTP can only be started on a connection that is signed in. Until a
    // session is returned, nobody else can close the client and the socket, so the catch block
    // does it.
    await signedIn(parts, client, socket, to);
    return new NodeSftp(parts, client, socket, await filesOf(parts, client, socket, to.limits.signIn));
  } catch (error) {
    client.end();
    await socket.close();
    throw failureOf(error);
  }
}

/** Begins SFTP within a time limit: a server may let somebody in, and then say nothing. */
async function filesOf(
  { clock }: ServerParts,
  client: Client,
  { raw }: NodeSocket,
  limit: number,
): Promise<SFTPWrapper> {
  // The error given to destroy becomes raw.errored, and the close handler below rejects with it.
  // So a timeout is told apart from a connection that simply broke.
  const timer = clock.after(limit, () =>
    raw.destroy(new PlatformError("timeout", "opening the files timed out")),
  );
  try {
    return await new Promise((resolve, reject) => {
      raw.once("close", () => reject(raw.errored ?? new PlatformError("reset", "connection reset")));
      client.sftp((error, opened) => (error ? reject(error) : resolve(opened)));
    });
  } finally {
    timer.stop();
  }
}

function signedIn(
  { clock }: ServerParts,
  client: Client,
  { raw }: NodeSocket,
  { user, password, privateKey, passphrase, trusts, limits }: SftpLogin,
): Promise<void> {
  return new Promise((resolve, reject) => {
    const late = () => reject(new PlatformError("timeout", "signing in timed out"));
    // Not a constant, because the host key check stops this timer and starts another. settle and
    // the check both act on whichever is current.
    let timer = clock.after(limits.signIn, late);
    const settle = (done: () => void) => {
      timer.stop();
      done();
    };
    // The library reports a refused key as an ordinary error, so this remembers that the refusal
    // came from our side.
    let isRefused = false;
    client.once("ready", () => settle(resolve));
    // Stays for the life of the client, unlike the other two: in Node an "error" event without a
    // listener is thrown. After signing in, the reject in it has no effect any more.
    client.on("error", (error) =>
      settle(() =>
        reject(isRefused ? new PlatformError("untrusted", "the server's key was not accepted") : error),
      ),
    );
    client.once("close", () => settle(() => reject(new PlatformError("reset", "connection reset"))));
    // Many servers ask for the password in this way only.
    client.on("keyboard-interactive", (_name, _instructions, _language, prompts, answer) =>
      answer(prompts.map(() => password ?? "")),
    );
    client.connect({
      sock: raw,
      username: user,
      ...(password !== undefined && { password, tryKeyboard: true }),
      ...(privateKey && { privateKey, ...(passphrase && { passphrase }) }),
      // Ours stands still while the user compares the server's key.
      readyTimeout: 0,
      keepaliveInterval: 0,
      hostVerifier: (key: Buffer, answer: (trusted: boolean) => void) => {
        // The time that the user takes to compare keys doesn't count. Once there is an answer, the
        // full sign-in limit begins anew.
        timer.stop();
        // The key starts with the length of its type's name in four bytes, then the name. For
        // "ssh-ed25519" the length is 11, so the name is bytes 4 to 14.
        const type = key.subarray(4, 4 + key.readUInt32BE(0)).toString("latin1");
        // The form in which OpenSSH shows fingerprints: 32 bytes make 44 characters of base64, and
        // 43 without the "=" at the end.
        const digest = createHash("sha256").update(key).digest("base64").replace(/=+$/, "");
        trusts(type, `SHA256:${digest}`).then(
          (trusted) => {
            isRefused = !trusted;
            timer = clock.after(limits.signIn, late);
            answer(trusted);
          },
          () => answer(false),
        );
      },
    });
  });
}

class NodeSftp implements SftpSession {
  /** The library's callbacks never come once the connection is gone. */
  readonly #waiting = new Set<(why: PlatformError) => void>();
  /**
   * One timer for all requests together, and none while nothing is waiting.
   */
  #silence: { stop(): void } | undefined;

  constructor(
    private readonly parts: ServerParts,
    private readonly client: Client,
    private readonly socket: NodeSocket,
    private readonly server: SFTPWrapper,
  ) {
    // Each entry is the reject of one unanswered request. Without this, those promises would stay
    // pending for good.
    socket.raw.once("close", () => {
      for (const fail of this.#waiting) fail(this.#gone());
      this.#silence?.stop();
    });
  }

  async exists(path: string): Promise<boolean> {
    return this.#ask((done) => this.server.stat(path, done)).then(
      () => true,
      (error: PlatformError) => {
        // A numbered refusal, such as 2 for no such file, counts as not there. A timeout or a lost
        // connection says nothing about the file, so it is passed on.
        if (error.code !== "answered") throw error;
        return false;
      },
    );
  }

  async makeFolder(path: string): Promise<void> {
    await this.#ask((done) => this.server.mkdir(path, done));
  }

  async list(path: string): Promise<{ name: string; size: number; modifiedAt?: number }[]> {
    const entries = await this.#ask<FileEntryWithStats[]>((done) => this.server.readdir(path, done));
    return entries.map(({ filename, attrs: { size = 0, mtime } }) => ({
      name: filename,
      size,
      ...(mtime !== undefined && { modifiedAt: mtime * 1000 }),
    }));
  }

  async send(from: string, path: string, how: FileTransfer = {}): Promise<void> {
    const { net } = this.parts;
    const file = await this.#ask<Buffer>((done) => this.server.open(path, "w", done));
    const row = new Row(mostUnderWay);
    try {
      // Resolves as soon as the row has taken the piece, not when the server has it. That lets
      // net.move go on reading while up to 32 writes are under way, and is why row.done has to
      // follow.
      const put = (piece: Uint8Array, at: number) =>
        row.add(() =>
          this.#ask((done) => this.server.write(file, Buffer.from(piece), 0, piece.length, at, done)),
        );
      await net.move(net.piecesOf(from, pieceSize), put, how, this.socket.raw);
      await row.done();
    } catch (error) {
      // The disk is asked about only after a failure. If it can't be asked, as when the connection
      // is gone, the first error stands.
      throw (await this.#hasRoom(path, from)) ? error : new PlatformError("answered", "no space", noSpace);
    } finally {
      // Pieces may still be under way after a failure, and the handle must stay open until they
      // have ended. Their error is dropped here because it has been dealt with above.
      await row.done().catch(() => {});
      await this.#ask((done) => this.server.close(file, done));
    }
  }

  async fetch(path: string, to: string, how: FileTransfer = {}): Promise<number> {
    const { files, net } = this.parts;
    const source = await this.#ask<Buffer>((done) => this.server.open(path, "r", done));
    const target = await files.open(to, "write");
    const row = new Row(mostUnderWay);
    try {
      const { size } = await this.#ask<{ size: number }>((done) => this.server.fstat(source, done));
      // The size is taken once, at the start. A file of 70,000 bytes gives the places 0 and 32,768
      // with 32,768 bytes each, then 65,536 with the last 4,464. An empty file gives none.
      const places = async function* () {
        for (let at = 0; at < size; at += pieceSize) yield { at, length: Math.min(pieceSize, size - at) };
      };
      const take = async ({ at, length }: { at: number; length: number }) =>
        row.add(async () => target.write(at, await this.#readAll(source, at, length)));
      const length = await net.move(places(), take, how, this.socket.raw);
      // The last pieces may still be on their way when move returns, so flushing has to wait for
      // them.
      await row.done();
      await target.flush();
      return length;
    } finally {
      await row.done().catch(() => {});
      await target.close();
      await this.#ask((done) => this.server.close(source, done)).catch(() => {});
    }
  }

  async readStart(path: string, length: number): Promise<Uint8Array> {
    const file = await this.#ask<Buffer>((done) => this.server.open(path, "r", done));
    try {
      // Asks for exactly this length: a file that is shorter fails with "reset" and doesn't give a
      // shorter result.
      return await this.#readAll(file, 0, length);
    } finally {
      await this.#ask((done) => this.server.close(file, done)).catch(() => {});
    }
  }

  async rename(from: string, to: string): Promise<void> {
    await this.#ask((done) => this.server.rename(from, to, done));
  }

  async remove(path: string): Promise<void> {
    await this.#ask((done) => this.server.unlink(path, done));
  }

  async close(): Promise<void> {
    this.client.end();
    await this.socket.close();
  }

  /** Most servers don't know the answer for a full disk, and say only that something failed. But they can be asked. */
  async #hasRoom(path: string, file: string): Promise<boolean> {
    const { size = 0 } = (await this.parts.files.stat(file)) ?? {};
    try {
      const disk = await this.#ask<Record<"f_blocks" | "f_bavail" | "f_frsize", number>>((done) =>
        this.server.ext_openssh_statvfs(path, done),
      );
      // A server that reports no blocks at all tells nothing, so it counts as having room.
      // Otherwise 1,000 free blocks of 4,096 bytes are 4,096,000 bytes, too few for a file of
      // 5,000,000.
      return disk.f_blocks === 0 || disk.f_bavail * disk.f_frsize >= size;
    } catch {
      return true;
    }
  }

  /** Reads a part of a file as a whole, though a server may give less than it was asked for. */
  async #readAll(source: Buffer, from: number, length: number): Promise<Uint8Array> {
    const bytes = Buffer.alloc(length);
    for (let read = 0; read < length; ) {
      // Each round asks for the rest. If 20,000 of 32,768 bytes came, the next one asks for
      // 12,768, both in the buffer and in the file 20,000 further on.
      const got = await this.#ask<number>((done) =>
        this.server.read(source, bytes, read, length - read, from + read, done),
      );
      // Without this, an answer of no bytes at the end of the file would keep the loop going
      // forever.
      if (!got) throw new PlatformError("reset", "the file ended too early");
      read += got;
    }
    return new Uint8Array(bytes);
  }

  #ask<Answer = unknown>(
    ask: (done: (error?: Error | null, answer?: Answer) => void) => unknown,
  ): Promise<Answer> {
    return new Promise((resolve, reject) => {
      // The close event has come or is about to, and may not reach a request that is added now.
      if (this.socket.raw.destroyed) return reject(this.#gone());
      this.#waiting.add(reject);
      this.#watch();
      ask((error, answer) => {
        this.#waiting.delete(reject);
        // Comes after the delete, so that the last answer leaves no timer behind. Each request and
        // each answer starts the wait anew, so a long transfer may take any time as long as
        // answers keep coming.
        this.#watch();
        if (error) reject(failureOf(error));
        else resolve(answer as Answer);
      });
    });
  }

  /** Begins to wait anew, while there is something to wait for. */
  #watch(): void {
    this.#silence?.stop();
    // Destroying the socket brings the close event, which fails all waiting requests with this
    // timeout.
    const late = () => this.socket.raw.destroy(new PlatformError("timeout", "the server stopped answering"));
    this.#silence = this.#waiting.size > 0 ? this.parts.clock.after(longestSilence, late) : undefined;
  }

  #gone(): PlatformError {
    return platformError(this.socket.raw.errored ?? new PlatformError("reset", "connection reset"));
  }
}

/** Lets so many run at once, and fails with the first that does. */
class Row {
  readonly #running = new Set<Promise<unknown>>();
  #failure: unknown;

  constructor(private readonly most: number) {}

  async add(work: () => Promise<unknown>): Promise<void> {
    // A loop, since several callers may wake up when one place gets free. The race can't reject,
    // because failures are caught below and kept in #failure.
    while (this.#running.size >= this.most) await Promise.race(this.#running);
    if (this.#failure) throw this.#failure;
    // The entry removes itself when it ends. Even for work that ends at once this happens after
    // the add below, since promise callbacks run later.
    const running: Promise<unknown> = work()
      .catch((error) => {
        this.#failure ??= error;
      })
      .finally(() => this.#running.delete(running));
    this.#running.add(running);
  }

  async done(): Promise<void> {
    // Waits for what is running at this moment, so it belongs after the last add.
    await Promise.all(this.#running);
    if (this.#failure) throw this.#failure;
  }
}

/** The library tells what went wrong in three ways: a number from the server, the step that failed, or Node's own code. */
function failureOf(error: unknown): PlatformError {
  if (error instanceof PlatformError) return error;
  const { code, level, message } = error as { code?: unknown; level?: string; message: string };
  if (typeof code === "number") return new PlatformError("answered", message, code);
  // The message is looked at too, since a key that can't be read or a wrong passphrase fails
  // before the server is asked.
  const isDenied = level === "client-authentication" || /private ?key|passphrase/i.test(message);
  return isDenied ? new PlatformError("denied", "the server did not let this user in") : platformError(error);
}

/*
 * Stores, lists, fetches and deletes backups in one folder of an FTP server. The operations run
 * inside #with, which opens a session for each, closes it however the work ends, and turns
 * platform errors into sentences for the user. Upload and check share #store: the bytes go to an
 * unfinished name, their size is compared, and a rename then gives the file its final name. An
 * upload first makes the folders and removes leftovers of abandoned tries.
 */
import type { Platform } from "#platform/platform.ts";
import type { Permit } from "../../chains/deletion.ts";
import { BackupNames, timeOfStamp } from "../backup-names.ts";
import {
  BackupDestError,
  type BackupDestination,
  type OnProgress,
  type RemoteBackup,
} from "../destination.ts";
import type { PlaceSettings } from "../place.ts";
import type { DestinationNeeds } from "../place-kind.ts";
import { inWords, refuseLines, refuseShort, type Sentences } from "./failures.ts";
import { expected, type FtpServer, FtpSession } from "./ftp-session.ts";
import { withTestFile } from "./write-test.ts";

const sentences: Sentences = {
  tls: [
    "network",
    "A secure connection to your server could not be made (its certificate was not accepted).",
  ],
  unreachable: ["network", "Could not reach your server. Check the address, the port and the connection."],
  timeout: ["network", "Your server did not answer in time."],
};

/** Keeps backups in a folder of an FTP server. */
export class FtpDestination implements BackupDestination {
  readonly kind = "ftp";
  readonly canList = true;
  readonly #server: FtpServer;
  /** Empty for the folder in which the server puts the user. */
  readonly #dir: string;
  readonly #ownChains: DestinationNeeds["ownChains"];

  constructor(
    private readonly platform: Platform,
    { host = "", port = "", user = "", dir = "Velmura Backups", tls }: PlaceSettings,
    { ownChains, secret: password = "" }: Pick<DestinationNeeds, "ownChains" | "secret">,
  ) {
    this.#ownChains = ownChains;
    // Without a usable number the port is 21. TLS is on unless the setting is exactly "0", so
    // leaving it out means on.
    this.#server = { host, port: Number.parseInt(port, 10) || 21, user, password, tls: tls !== "0" };
    this.#dir = dir.replace(/\/$/, "");
  }

  /**
   * Goes the same way as a real upload, so a missing right to write or rename shows here and not
   * at the first backup.
   */
  async check(): Promise<void> {
    await this.#with(async (session) => {
      await this.#makeFolders(session);
      await withTestFile(this.platform, async (path, name) => {
        await this.#store(session, path, name);
        await session.cmd(`DELE ${this.#path(name)}`);
      });
    });
  }

  list(): Promise<RemoteBackup[]> {
    return this.#with(async (session) => {
      const backups: RemoteBackup[] = [];
      for (const name of await session.names(this.#dir)) {
        if (!BackupNames.isOurs(name)) continue;
        const { code, text } = await session.cmd(`SIZE ${this.#path(name)}`);
        // Empty if the server doesn't answer with 213; the backup is then listed with size 0, for
        // which refuseShort compares nothing. A file that the server itself reports as "0" is left
        // out.
        const size = code === 213 ? text.trim() : "";
        if (size !== "0") backups.push({ name, size: Number.parseInt(size, 10) || 0 });
      }
      return BackupNames.newestFirst(backups);
    });
  }

  async upload(path: string, name: string, onProgress?: OnProgress): Promise<void> {
    await this.#with(async (session) => {
      await this.#makeFolders(session);
      // Clearing up is no condition for the upload: a server's refusal is let pass, while a
      // platform error, such as a timeout, ends it.
      await this.#removeAbandoned(session).catch((error) => {
        // Not every server lists hidden files.
        if (!(error instanceof BackupDestError)) throw error;
      });
      await this.#store(session, path, name, onProgress);
    });
  }

  async download({ name, size }: RemoteBackup, path: string, onProgress?: OnProgress): Promise<void> {
    const received = await this.#with((session) =>
      session.retrieve(this.#path(name), path, (bytes) => onProgress?.(bytes, size)),
    );
    refuseShort(received, size, "The connection to your server was cut during the download.");
  }

  readStart({ name }: RemoteBackup, length: number): Promise<Uint8Array> {
    // The session may be left in the middle of a transfer, which does no harm because #with closes
    // it next.
    return this.#with((session) => session.readStart(this.#path(name), length));
  }

  async delete({ name }: RemoteBackup, _permit: Permit): Promise<void> {
    if (!BackupNames.isOurs(name)) return;
    await this.#with((session) => session.must(`DELE ${this.#path(name)}`, 250));
  }

  async #with<Result>(work: (session: FtpSession) => Promise<Result>): Promise<Result> {
    const { host, password, user } = this.#server;
    // These end up in command lines that cmd closes with CR LF, so a line break in one would begin
    // a second command.
    refuseLines(host, user, password, this.#dir);
    return inWords(sentences, async () => {
      // Stands outside the try because open closes the connection itself when signing in fails.
      const session = await FtpSession.open(this.platform, this.#server);
      try {
        return await work(session);
      } finally {
        await session.close();
      }
    });
  }

  async #store(session: FtpSession, path: string, name: string, onProgress?: OnProgress): Promise<void> {
    const total = (await this.platform.files.stat(path))?.size ?? 0;
    const unfinished = this.#path(BackupNames.unfinished(name));
    await session
      .store(unfinished, path, (sent) => onProgress?.(sent, total))
      .catch(async (error) => {
        // What has arrived may fill the disk, and there would be no room for anything less.
        await session.cmd(`DELE ${unfinished}`).catch(() => {});
        throw error;
      });
    const size = await session.cmd(`SIZE ${unfinished}`);
    // For a file of 300001 bytes, a reply of "213 299990" counts as cut short. A server that
    // doesn't know SIZE gives another code, and the upload goes on without this comparison.
    if (size.code === 213 && size.text.trim() !== String(total)) {
      await session.cmd(`DELE ${unfinished}`);
      throw new BackupDestError(
        "network",
        "The upload to your server was cut short. It is tried again later.",
      );
    }
    // RNTO has to follow RNFR directly, on the same connection. Until both succeed, the bytes
    // stand under the unfinished name.
    await session.must(`RNFR ${unfinished}`, 350);
    await session.must(`RNTO ${this.#path(name)}`, 250);
    onProgress?.(total, total);
  }

  /** Each try has a name of its own, and a server would fill up with what was cut off. Where it doesn't tell times, those of others stay. */
  async #removeAbandoned(session: FtpSession): Promise<void> {
    const now = this.platform.clock.now();
    const own = this.#ownChains;
    for (const name of await session.names(this.#dir, { hidden: true })) {
      if (!BackupNames.isUnfinished(name)) continue;
      const { code, text } = await session.cmd(`MDTM ${this.#path(name)}`);
      // Fractions of a second may follow the 14 digits: "20260105093000.123" is cut to
      // "20260105093000".
      const isTold = code === 213 && /^\d{14}/.test(text);
      const writtenAt = isTold ? timeOfStamp(text.slice(0, 14)) : undefined;
      if (BackupNames.isAbandoned(name, { now, own, writtenAt }))
        await session.cmd(`DELE ${this.#path(name)}`);
    }
  }

  /** Makes the folders of a path. One that can't be made shows when something is stored in it. */
  async #makeFolders(session: FtpSession): Promise<void> {
    // Splitting drops a leading slash, so it is put back here: "/srv/backups" gives MKD /srv, then
    // MKD /srv/backups.
    let path = this.#dir.startsWith("/") ? "/" : "";
    for (const piece of this.#dir.split("/").filter(Boolean)) {
      path += piece;
      // Servers also answer 550 or 521 for a folder that exists already, so these don't stop the
      // walk; codes other than the three do.
      expected(await session.cmd(`MKD ${path}`), 257, 550, 521);
      path += "/";
    }
  }

  #path(name: string): string {
    return this.#dir ? `${this.#dir}/${name}` : name;
  }
}

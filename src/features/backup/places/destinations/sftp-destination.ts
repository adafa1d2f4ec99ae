/*
 * Keeps backups in a folder on an SSH server and opens a new session for each operation. The work
 * of each public operation runs inside #with, which signs in, has the server's key judged, closes
 * the session afterwards and turns platform errors into errors of a backup destination. A file is
 * sent under an unfinished name and renamed once it is whole, so a transfer that was cut off does
 * not bear the final name. Old unfinished files are cleared before the next upload.
 */
import { minute } from "#core/durations.ts";
import { asMap, readJsonObject } from "#core/json.ts";
import { toHex, utf8 } from "#crypto/primitives/encoding.ts";
import { type Platform, PlatformError, type SftpSession } from "#platform/platform.ts";
import type { Permit } from "../../chains/deletion.ts";
import { BackupNames } from "../backup-names.ts";
import {
  BackupDestError,
  type BackupDestination,
  type OnProgress,
  type RemoteBackup,
} from "../destination.ts";
import type { PlaceSettings } from "../place.ts";
import type { DestinationNeeds } from "../place-kind.ts";
import { inWords, refuseShort, type Sentences } from "./failures.ts";
import { withTestFile } from "./write-test.ts";

/** Of PuTTY's own files, only its oldest can be read. */
const unreadableKey = /^\s*PuTTY-User-Key-File-(?!2: ssh-rsa)/;
const limits = { connect: 15_000, signIn: 30_000 };
const silence = 2 * minute;
const cutShort = "The connection to your server was cut during the download.";

const sentences: Sentences = {
  denied: ["auth", "Your server did not accept the user name, password or key."],
  lookup: ["network", "Could not reach your server. Check the address, the port and the connection."],
  refused: ["network", "Could not reach your server. Check the address, the port and the connection."],
  reset: ["network", "Could not reach your server. Check the address, the port and the connection."],
  timeout: ["network", "Your server did not answer in time."],
};

/** Keeps backups in a folder of an SSH server. */
export class SftpDestination implements BackupDestination {
  readonly kind = "sftp";
  readonly canList = true;
  readonly #dir: string;
  readonly #secrets: ReadonlyMap<string, string>;

  constructor(
    private readonly platform: Platform,
    private readonly settings: PlaceSettings,
    { ownChains, secret = "", trustHostKey }: Pick<DestinationNeeds, "ownChains" | "secret" | "trustHostKey">,
  ) {
    this.#ownChains = ownChains;
    const { dir = "Velmura Backups" } = settings;
    // One slash at the end is cut, so "backups/" becomes "backups" and joining it with a name
    // gives a single slash. The root "/" is left as it is, since cutting it would leave nothing.
    // An empty setting becomes ".", the folder where the session starts; only a missing one gets
    // the default name.
    this.#dir = (dir.length > 1 ? dir.replace(/\/$/, "") : dir) || ".";
    this.#secrets = secretsIn(secret);
    this.#trustHostKey = trustHostKey;
  }
  readonly #ownChains: DestinationNeeds["ownChains"];
  readonly #trustHostKey: DestinationNeeds["trustHostKey"];

  /**
   * Goes the way of a real upload with a test file, so missing rights to make folders, write or
   * rename show up here. A test file that can't be deleted does not fail the check.
   */
  async check(): Promise<void> {
    await this.#with(async (session) => {
      await this.#makeFolders(session);
      await withTestFile(this.platform, async (path, name) => {
        await this.#store(session, path, name);
        await session.remove(`${this.#dir}/${name}`).catch(() => {});
      });
    });
  }

  list(): Promise<RemoteBackup[]> {
    return this.#with(async (session) => {
      const files = await session.list(this.#dir).catch((error) => {
        // There is no such folder yet. Any other refusal must not pass for an empty one.
        if (error instanceof PlatformError && error.code === "answered" && error.status === noSuchFile)
          return [];
        throw error;
      });
      const backups = files.map(({ name, size, modifiedAt }) => ({ name, size, created: modifiedAt }));
      // Files of zero bytes are dropped even when their names fit.
      return BackupNames.newestFirst(
        backups.filter(({ name, size }) => BackupNames.isOurs(name) && size > 0),
      );
    });
  }

  async upload(path: string, name: string, onProgress?: OnProgress): Promise<void> {
    await this.#with(async (session) => {
      await this.#makeFolders(session);
      // The folders must exist before they are listed, and cleaning before the sending gives back
      // the room that old parts take. The first refusal ends the cleaning, so later parts wait for
      // another upload. A lost connection still fails the upload.
      await this.#removeAbandoned(session).catch((error) => {
        // A folder that can't be read, or a part that can't be deleted, keeps no backup back.
        if (!(error instanceof PlatformError && error.code === "answered")) throw error;
      });
      await this.#store(session, path, name, onProgress);
    });
  }

  async download({ name, size }: RemoteBackup, path: string, onProgress?: OnProgress): Promise<void> {
    const how = { silence, onProgress: (bytes: number) => onProgress?.(bytes, size) };
    const received = await this.#with((session) => session.fetch(`${this.#dir}/${name}`, path, how));
    // Runs after the session is closed and outside #with, so its error does not pass through
    // refusalOf. The size is the one from the listing.
    refuseShort(received, size, cutShort);
  }

  readStart({ name }: RemoteBackup, length: number): Promise<Uint8Array> {
    return this.#with((session) => session.readStart(`${this.#dir}/${name}`, length));
  }

  async delete({ name }: RemoteBackup, _permit: Permit): Promise<void> {
    // For a name that isn't ours no session is opened, and the call ends without an error. The
    // permit isn't read; the signature only makes the caller hold one.
    if (BackupNames.isOurs(name)) await this.#with((session) => session.remove(`${this.#dir}/${name}`));
  }

  /** The fingerprint of a key as it is pinned: the hex digits spell the text "SHA256:…", though their label says otherwise. */
  static fingerprintOf(type: string, digest: string): string {
    // Type "ssh-ed25519" with a digest that begins "SHA2" gives "ssh-ed25519 MD5:53:48:41:32…".
    // Pins are compared as whole texts, so a change of this form would make the stored ones fail.
    return `${type} MD5:${toHex(utf8(digest)).match(/../g)?.join(":")}`;
  }

  async #with<Result>(work: (session: SftpSession) => Promise<Result>): Promise<Result> {
    const { host = "", port = "", user = "", hostkey } = this.settings;
    const privateKey = this.#secrets.get("key");
    // Tested before connecting. "PuTTY-User-Key-File-3:" and "PuTTY-User-Key-File-2: ssh-ed25519"
    // match and are refused, "PuTTY-User-Key-File-2: ssh-rsa" passes. Without a key the empty text
    // doesn't match.
    if (unreadableKey.test(privateKey ?? ""))
      throw new BackupDestError("auth", "This key is in PuTTY’s own format. Export it as an OpenSSH key.");
    const untrusted = hostkey
      ? "The server’s identity changed since you added it. If you did not change the server, someone may be in the way; remove it and add it again only if you trust it."
      : "The server’s identity was not accepted, so nothing was sent.";
    // With a pin, only the same text is accepted and nobody is asked. Without one, trustHostKey
    // decides, and where that is missing the answer is no.
    const trusts = async (type: string, digest: string) => {
      const pin = SftpDestination.fingerprintOf(type, digest);
      if (hostkey) return hostkey === pin;
      return (await this.#trustHostKey?.({ pin, shown: digest })) ?? false;
    };
    try {
      return await inWords({ ...sentences, untrusted: ["host_key", untrusted] }, async () => {
        const session = await this.platform.servers.sftp({
          host,
          port: Number.parseInt(port, 10) || 22,
          user,
          trusts,
          limits,
          password: this.#secrets.get("pw"),
          privateKey,
          passphrase: this.#secrets.get("pass"),
        });
        try {
          // The await matters: without it the session would be closed while the work still runs.
          return await work(session);
        } finally {
          await session.close();
        }
      });
    } catch (error) {
      // Stands outside inWords, so it sees what inWords lets through or throws itself.
      throw refusalOf(error);
    }
  }

  async #store(session: SftpSession, path: string, name: string, onProgress?: OnProgress): Promise<void> {
    const total = (await this.platform.files.stat(path))?.size ?? 0;
    const unfinished = `${this.#dir}/${BackupNames.unfinished(name)}`;
    try {
      await session.send(path, unfinished, { silence, onProgress: (sent) => onProgress?.(sent, total) });
      // The step that makes the backup count. If it fails, the unfinished file is removed and the
      // error of the rename, not of the removal, is thrown.
      await session.rename(unfinished, `${this.#dir}/${name}`);
    } catch (error) {
      // What has arrived may fill the disk, and there would be no room for anything less.
      await session.remove(unfinished).catch(() => {});
      throw error;
    }
    // Comes after the rename, so the caller hears the full count even if the sending never
    // reported it.
    onProgress?.(total, total);
  }

  /** Each try has a name of its own, and a server would fill up with what was cut off. */
  async #removeAbandoned(session: SftpSession): Promise<void> {
    const now = this.platform.clock.now();
    const own = this.#ownChains;
    // Both tests must hold before a file is deleted: the name is an unfinished one, and it counts
    // as abandoned by the present time, the own chains and the time of writing.
    for (const { modifiedAt: writtenAt, name } of await session.list(this.#dir))
      if (BackupNames.isUnfinished(name) && BackupNames.isAbandoned(name, { now, own, writtenAt }))
        await session.remove(`${this.#dir}/${name}`);
  }

  async #makeFolders(session: SftpSession): Promise<void> {
    if (this.#dir === "." || this.#dir === "/") return;
    // Folders are made from the top down, one level at a time: "/srv/phone" gives "/srv", then
    // "/srv/phone", and "a/b" gives "./a", then "./a/b".
    let path = this.#dir.startsWith("/") ? "" : ".";
    for (const piece of this.#dir.split("/").filter(Boolean)) {
      path += `/${piece}`;
      if (!(await session.exists(path))) await session.makeFolder(path);
    }
  }
}

/** As SFTP counts its answers. */
const noSuchFile = 2;
const noSpace = 14;
const overQuota = 15;

/** One JSON object, or only a password. */
function secretsIn(secret: string): ReadonlyMap<string, string> {
  if (!secret) return new Map();
  const several = readJsonObject(secret);
  // The names read later are "pw", "key" and "pass". Text that is no JSON object is taken whole as
  // "pw", and an empty value in an object counts as undefined.
  return several ? asMap(several, (value) => String(value) || undefined) : new Map([["pw", secret]]);
}

function refusalOf(error: unknown): unknown {
  if (!(error instanceof PlatformError)) return error;
  // Has to come before the general branch for "answered", which would otherwise take these two as
  // well.
  if (error.code === "answered" && (error.status === noSpace || error.status === overQuota))
    return new BackupDestError("space", "Your server is out of space.");
  if (error.code === "answered")
    return new BackupDestError(
      "refused",
      `Your server refused the file operation (${error.status}). Check the folder and its permissions.`,
    );
  // Other platform errors go on unchanged, as do errors of other kinds above, among them the
  // BackupDestError for an unreadable key.
  if (error.code !== "failed" && error.code !== "tls") return error;
  return new BackupDestError("network", `The connection to your server failed (${error.code}).`);
}

import { execFileSync, spawn } from "node:child_process";
import { chownSync, existsSync, readFileSync } from "node:fs";
import { chmod, mkdir, readdir, writeFile } from "node:fs/promises";
import { connect } from "node:net";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { onTestFinished } from "vitest";
import { emptyFolder } from "../folder.ts";
import { debianServer } from "./debian-servers.ts";
import { freePort } from "./free-port.ts";

export interface FileServer {
  readonly port: number;
  /** What its user sees. */
  readonly folder: string;
  /** The names in one of its folders, also of hidden files. */
  readonly names: (folder: string) => Promise<string[]>;
}

/** For localhost, with the key that belongs to it. */
export async function certificateIn(folder: string): Promise<{ key: string; cert: string; ca: string }> {
  const key = join(folder, "key.pem");
  const cert = join(folder, "cert.pem");
  const made = "req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -subj /CN=localhost -days 2";
  const names = ["-addext", "subjectAltName=DNS:localhost,IP:127.0.0.1"];
  execFileSync("openssl", [...made.split(" "), ...names, "-keyout", key, "-out", cert], { stdio: "ignore" });
  return { key, cert, ca: readFileSync(cert, "utf8") };
}

/** An SSH server that lets the user's key in, which has the passphrase "phrase". */
export async function sshServer(): Promise<FileServer & { key: string; fingerprint: string }> {
  const sshd = debianServer("usr/sbin/sshd");
  const folder = await reachable(await emptyFolder());
  const keygen = join(sshd.root, "usr/bin/ssh-keygen");
  const generate = (phrase: string, name: string) =>
    execFileSync(keygen, ["-q", "-t", "ed25519", "-N", phrase, "-f", join(folder, name)]);
  generate("", "host");
  generate("phrase", "user");
  await mkdir(join(folder, "sftp"));
  // The one thing that its package would have prepared.
  if (process.getuid?.() === 0) {
    await mkdir("/run/sshd", { recursive: true });
    if (!/^sshd:/m.test(readFileSync("/etc/passwd", "utf8")))
      execFileSync("useradd", ["--system", "--no-create-home", "--home-dir", "/run/sshd", "sshd"]);
  }
  const files = `internal-sftp -d ${folder}/sftp`;
  const port = await freePort();
  const settings = [
    "ListenAddress=127.0.0.1",
    "PidFile=none",
    "StrictModes=no",
    "UsePAM=no",
    `AuthorizedKeysFile=${folder}/user.pub`,
    `Subsystem=sftp ${files}`,
    `ForceCommand=${files}`,
  ].flatMap((setting) => ["-o", setting]);
  await start(
    sshd,
    ["-D", "-e", "-f", "/dev/null", "-h", join(folder, "host"), "-p", `${port}`, ...settings],
    port,
  );
  const [, fingerprint = ""] = execFileSync(keygen, ["-l", "-f", join(folder, "host")], {
    encoding: "utf8",
  }).split(" ");
  return {
    port,
    fingerprint,
    folder: join(folder, "sftp"),
    key: readFileSync(join(folder, "user"), "utf8"),
    names: (name) => namesIn(join(folder, "sftp", name)),
  };
}

/** An FTP server whose user "ftp" has the password "pw", and may write only into the folder "in". */
export async function ftpServer({
  tls = true,
  reuse = false,
  readOnly = false,
  keepsNames = false,
  isFull = false,
}: {
  tls?: boolean;
  reuse?: boolean;
  readOnly?: boolean;
  /** Nothing may be renamed or deleted. */
  keepsNames?: boolean;
  /** Writing fails once a file has a megabyte. */
  isFull?: boolean;
} = {}): Promise<FileServer & { ca: string }> {
  const vsftpd = debianServer("usr/sbin/vsftpd");
  const folder = await reachable(await emptyFolder());
  const { ca, cert, key } = await certificateIn(folder);
  for (const name of ["empty", "ftp", "ftp/in"]) await mkdir(join(folder, name));
  await writeFile(join(folder, "passwords"), "pw\n");
  const port = await freePort();
  const settings = {
    listen: "YES",
    listen_address: "127.0.0.1",
    listen_port: port,
    run_as_launching_user: "YES",
    secure_chroot_dir: `${folder}/empty`,
    anon_root: `${folder}/ftp`,
    write_enable: readOnly ? "NO" : "YES",
    anon_upload_enable: "YES",
    anon_mkdir_write_enable: "YES",
    anon_other_write_enable: keepsNames ? "NO" : "YES",
    anon_world_readable_only: "NO",
    secure_email_list_enable: "YES",
    anon_umask: "022",
    email_password_file: `${folder}/passwords`,
    seccomp_sandbox: "NO",
    ftp_username: "root",
    ...(tls && {
      ssl_enable: "YES",
      allow_anon_ssl: "YES",
      rsa_cert_file: cert,
      rsa_private_key_file: key,
      force_anon_logins_ssl: "YES",
      force_anon_data_ssl: "YES",
      require_ssl_reuse: reuse ? "YES" : "NO",
    }),
  };
  const lines = Object.entries(settings).map(([name, value]) => `${name}=${value}\n`);
  await writeFile(join(folder, "vsftpd.conf"), lines.join(""));
  const limit = isFull ? `trap "" XFSZ; ulimit -f 2048;` : "";
  const program = ["-c", `${limit} exec "$0" "$1"`, vsftpd.command, join(folder, "vsftpd.conf")];
  await start({ ...vsftpd, command: "/bin/sh" }, program, port);
  const at = join(folder, "ftp");
  return { ca, port, folder: at, names: (name) => namesIn(join(at, name)) };
}

/** Starts it, waits until it listens, and ends it with the test. */
async function start(
  { command, env }: { command: string; env: NodeJS.ProcessEnv },
  settings: readonly string[],
  port: number,
): Promise<void> {
  const server = spawn(command, settings, { env, stdio: ["ignore", "pipe", "pipe"] });
  let said = "";
  for (const stream of [server.stdout, server.stderr]) stream.on("data", (text) => (said += text));
  onTestFinished(() => void server.kill("SIGKILL"));
  for (;;) {
    if (server.exitCode !== null) throw new Error(`${command} ended: ${said}`);
    const listens = await new Promise<boolean>((resolve) => {
      const probe = connect(port, "127.0.0.1", () => resolve(true)).on("error", () => resolve(false));
      probe.once("connect", () => probe.destroy());
    });
    if (listens) return;
    await sleep(20);
  }
}

/** Servers give up their rights, and then may not enter a folder that is the tests' own. */
async function reachable(folder: string): Promise<string> {
  await chmod(folder, 0o755);
  if (process.getuid?.() === 0) chownSync(folder, 0, 0);
  return folder;
}

async function namesIn(folder: string): Promise<string[]> {
  return existsSync(folder) ? (await readdir(folder)).sort() : [];
}

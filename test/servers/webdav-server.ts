import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdir, writeFile } from "node:fs/promises";
import { connect } from "node:net";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { onTestFinished } from "vitest";
import { emptyFolder } from "../folder.ts";
import { debianServer } from "./debian-servers.ts";
import { freePort } from "./free-port.ts";

interface WebDav {
  readonly url: string;
  /** Its files. */
  readonly folder: string;
}

/** lighttpd on this computer, for the user "u" with the password "pw". It ends with the test. */
export async function webDavServer(): Promise<WebDav> {
  const { stop, ...server } = await startWebDav(await emptyFolder());
  onTestFinished(stop);
  return server;
}

export async function startWebDav(root: string): Promise<WebDav & { stop(): Promise<void> }> {
  const server = debianServer("usr/sbin/lighttpd");
  const [folder, port] = [join(root, "dav"), await freePort()];
  await mkdir(folder);
  await writeFile(join(root, "users"), "u:pw\n");
  const lines = [
    'server.modules=("mod_auth","mod_authn_file","mod_webdav")',
    'server.bind="127.0.0.1"',
    `server.port=${port}`,
    `server.document-root="${folder}"`,
    `server.upload-dirs=("${root}")`,
    'webdav.activate="enable"',
    'auth.backend="plain"',
    `auth.backend.plain.userfile="${root}/users"`,
    'auth.require=("/"=>("method"=>"basic","realm"=>"dav","require"=>"valid-user"))',
    // One that may only be read.
    '$HTTP["url"] =~ "^/shelf/" { webdav.is-readonly="enable" }',
  ];
  await writeFile(join(root, "conf"), lines.join("\n"));
  const program = spawn(
    server.command,
    ["-D", "-f", join(root, "conf"), "-m", join(server.root, "usr/lib/lighttpd")],
    { env: server.env, stdio: ["ignore", "ignore", "inherit"] },
  );
  const ended = once(program, "exit");
  const stop = async () => {
    program.kill("SIGKILL");
    await ended;
  };
  while (!(await answers(port))) {
    if (program.exitCode !== null) throw new Error("the WebDAV server ended");
    await sleep(20);
  }
  return { url: `http://127.0.0.1:${port}`, folder, stop };
}

async function answers(port: number): Promise<boolean> {
  const socket = connect(port, "127.0.0.1");
  try {
    await once(socket, "connect");
    return true;
  } catch {
    return false;
  } finally {
    socket.destroy();
  }
}

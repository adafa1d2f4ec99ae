import { spawn } from "node:child_process";
import { once } from "node:events";
import { chmod, mkdir, writeFile } from "node:fs/promises";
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

type WebDavProgram = keyof typeof programs;

/** A server on this computer, for the user "u" with the password "pw". It ends with the test. */
export async function webDavServer(program?: WebDavProgram): Promise<WebDav> {
  const { stop, ...server } = await startWebDav(await emptyFolder(), program);
  onTestFinished(stop);
  return server;
}

export async function startWebDav(
  root: string,
  name: WebDavProgram = "lighttpd",
): Promise<WebDav & { stop(): Promise<void> }> {
  const { path, settings, start } = programs[name];
  const server = debianServer(path);
  const folder = join(root, "dav");
  const port = await freePort();
  await mkdir(folder);
  await writeFile(join(root, "users"), "u:{SHA}GpHWL3ymc5liWkNopqtdSjuqYHM=\n");
  // Some give up their rights, and have to write there all the same.
  for (const one of [root, folder]) await chmod(one, 0o777);
  const conf = join(root, "conf");
  await writeFile(conf, settings({ folder, port, root, programs: server.root }).join("\n"));
  const program = spawn(server.command, start(conf, server.root), {
    env: server.env,
    stdio: ["ignore", "ignore", "inherit"],
  });
  const ended = once(program, "exit");
  const stop = async () => {
    // Not at once: it has processes of its own to end.
    program.kill("SIGTERM");
    await ended;
  };
  while (!(await answers(port))) {
    if (program.exitCode !== null) throw new Error("the WebDAV server ended");
    await sleep(20);
  }
  return { url: `http://127.0.0.1:${port}`, folder, stop };
}

interface Surroundings {
  readonly folder: string;
  readonly port: number;
  readonly root: string;
  /** Where the unpacked packages lie. */
  readonly programs: string;
}

const programs = {
  lighttpd: {
    path: "usr/sbin/lighttpd",
    start: (conf: string, root: string) => ["-D", "-f", conf, "-m", join(root, "usr/lib/lighttpd")],
    settings: ({ folder, port, root }: Surroundings) => [
      'server.modules=("mod_auth","mod_authn_file","mod_webdav")',
      'server.bind="127.0.0.1"',
      `server.port=${port}`,
      `server.document-root="${folder}"`,
      `server.upload-dirs=("${root}")`,
      'webdav.activate="enable"',
      'auth.backend="htpasswd"',
      `auth.backend.htpasswd.userfile="${root}/users"`,
      'auth.require=("/"=>("method"=>"basic","realm"=>"dav","require"=>"valid-user"))',
      // One that may only be read.
      '$HTTP["url"] =~ "^/shelf/" { webdav.is-readonly="enable" }',
    ],
  },
  apache: {
    path: "usr/sbin/apache2",
    start: (conf: string) => ["-f", conf, "-DFOREGROUND"],
    settings: ({ folder, port, programs, root }: Surroundings) => [
      ...[
        "mpm_event",
        "authn_core",
        "authn_file",
        "authz_core",
        "authz_user",
        "auth_basic",
        "dav",
        "dav_fs",
      ].map((name) => `LoadModule ${name}_module ${programs}/usr/lib/apache2/modules/mod_${name}.so`),
      // Once it has given up its rights, it can't load this any more, and crashes.
      `LoadFile ${programs}/usr/lib/${process.arch === "arm64" ? "aarch64" : "x86_64"}-linux-gnu/apr-util-1/apr_dbm_db-1.so`,
      `ServerRoot ${root}`,
      "ServerName localhost",
      `Listen 127.0.0.1:${port}`,
      `PidFile ${root}/pid`,
      "User nobody",
      "Group nogroup",
      `ErrorLog ${root}/log`,
      `DavLockDB ${root}/locks`,
      `DocumentRoot ${folder}`,
      "<Location />",
      "Dav On",
      "AuthType Basic",
      "AuthName dav",
      `AuthUserFile ${root}/users`,
      "Require valid-user",
      "</Location>",
    ],
  },
  nginx: {
    path: "usr/sbin/nginx",
    start: (conf: string) => ["-c", conf, "-e", "stderr"],
    settings: ({ folder, port, programs, root }: Surroundings) => [
      `load_module ${programs}/usr/lib/nginx/modules/ngx_http_dav_ext_module.so;`,
      `daemon off; worker_processes 1; pid ${root}/pid; events {}`,
      `http { access_log off; client_max_body_size 0; server { listen 127.0.0.1:${port}; root ${folder};`,
      `auth_basic dav; auth_basic_user_file ${root}/users;`,
      "dav_methods PUT DELETE MKCOL COPY MOVE; dav_ext_methods PROPFIND OPTIONS; } ",
      ...["client_body", "proxy", "fastcgi", "uwsgi", "scgi"].map((of) => `${of}_temp_path ${root}/${of};`),
      "}",
    ],
  },
};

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

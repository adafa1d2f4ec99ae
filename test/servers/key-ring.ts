import { spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync } from "node:fs";
import { mkdir, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { onTestFinished, vi } from "vitest";
import { orNone } from "#core/or-none.ts";
import { emptyFolder } from "../folder.ts";
import { debianServer } from "./debian-servers.ts";

/** A desktop's own key ring, on a bus of its own. It starts when it is asked for something. */
export class KeyRings {
  private constructor(private readonly folder: string) {}

  /** Until the test ends, this process finds them as the system's. */
  static async start(): Promise<KeyRings> {
    const folder = await emptyFolder();
    const service = "[D-BUS Service]\nName=org.freedesktop.secrets\nExec=";
    await writeFile(join(folder, "ring.service"), `${service}${join(folder, "start")}\n`);
    // This process keeps to the address that it was told first.
    const socket = join(tmpdir(), `key-ring-${process.pid}`);
    const address = `unix:path=${socket}`;
    const all = '<allow send_destination="*" eavesdrop="true"/><allow eavesdrop="true"/><allow own="*"/>';
    await writeFile(
      join(folder, "bus.conf"),
      `<busconfig><type>session</type><listen>${address}</listen><servicedir>${folder}</servicedir>
      <policy context="default">${all}</policy></busconfig>`,
    );
    const { command, env } = debianServer("usr/bin/dbus-daemon");
    const how = [`--config-file=${join(folder, "bus.conf")}`, "--nofork", "--nopidfile"];
    const bus = spawn(command, how, { env, stdio: "ignore" });
    const rings = new KeyRings(folder);
    onTestFinished(async () => {
      await rings.#end();
      bus.kill();
      await once(bus, "exit");
      await rm(socket, { force: true });
    });
    while (!existsSync(socket)) await sleep(10);
    vi.stubEnv("DBUS_SESSION_BUS_ADDRESS", address);
    return rings;
  }

  /** From now on the user has this one. A closed one asks them for a password that they don't know. */
  async use(name: string, { isClosed = false } = {}): Promise<void> {
    const { command, env } = debianServer("usr/bin/gnome-keyring-daemon");
    const home = join(this.folder, name);
    const how = `--components=secrets --foreground --control-directory='${home}' ${isClosed ? "" : "--unlock"}`;
    await mkdir(home, { recursive: true });
    await writeFile(join(home, "password"), "velmura");
    await this.#startWith(
      `export LD_LIBRARY_PATH='${env.LD_LIBRARY_PATH}' HOME='${home}' XDG_DATA_HOME='${home}'
      exec '${command}' ${how} < '${home}/password'`,
    );
  }

  /** The system has none. */
  useNone(): Promise<void> {
    return this.#startWith("exit 1");
  }

  async #startWith(script: string): Promise<void> {
    await this.#end();
    const whole = `#!/bin/sh\necho $$ > '${this.#pid}'\n${script}\n`;
    await writeFile(join(this.folder, "start"), whole, { mode: 0o700 });
  }

  async #end(): Promise<void> {
    const pid = Number(await readFile(this.#pid, "utf8").catch(() => "0"));
    await rm(this.#pid, { force: true });
    while (pid && orNone(() => process.kill(pid))) await sleep(10);
  }

  get #pid(): string {
    return join(this.folder, "pid");
  }
}

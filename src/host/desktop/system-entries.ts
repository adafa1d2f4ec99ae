import { createHash } from "node:crypto";
import { logError } from "#platform/log-error.ts";
import type { LoginItem } from "#platform/node/background.ts";
import type { Desktop } from "#platform/node/desktop/desktop.ts";
import { usualFolder } from "#platform/node/files/data-home.ts";
import type { OwnProgram } from "#platform/node/systems/system.ts";
import type { Platform } from "#platform/platform.ts";
import logo from "#ui/brand/velmura-logo.svg?raw";

/** What the system knows of the Velmura in this folder: how it starts it at login, from the menu, and for a link. */
export class SystemEntries implements LoginItem {
  /** Of several Velmuras, the menu and the links lead to the usual one. */
  readonly hasLinks: boolean;
  readonly #own: OwnProgram;

  constructor(
    folder: string,
    launcher: string,
    private readonly desktop: Desktop,
    private readonly log: Platform["log"],
  ) {
    this.hasLinks = folder === usualFolder;
    const { name, data } = this.hasLinks
      ? { name: "velmura", data: [] }
      : { name: `velmura-${shortHash(folder)}`, data: ["--data", folder] };
    // Homebrew and snaps remove the folder of a version after an upgrade, and keep a link to that of the newest.
    const node = process.execPath
      .replace(/\/Cellar\/([^/]+)\/[^/]+\//, "/opt/$1/")
      .replace(/^\/snap\/([^/]+)\/\d+\//, "/snap/$1/current/");
    this.#own = { name, launcher, icon: logo, command: [node, launcher, ...data] };
  }

  state() {
    return this.desktop.loginState(this.#own).catch((error) => {
      logError(this.log, "login_item", error);
      return "missing" as const;
    });
  }

  set(wanted: boolean): Promise<void> {
    return this.desktop.startAtLogin(this.#own, wanted);
  }

  /** Writes the command anew, since Node.js and this program may have moved. What the user has turned off stays off. */
  async renew(): Promise<void> {
    if ((await this.state()) === "enabled") await this.set(true);
    if (this.hasLinks) await this.desktop.enterMenu(this.#own);
  }
}

function shortHash(text: string): string {
  return createHash("sha256").update(text).digest("hex").slice(0, 8);
}

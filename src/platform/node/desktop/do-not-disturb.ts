/*
 * Tells whether the desktop is holding back notifications, and opens the page where the user can
 * change that. Reading and opening both ask KDE first and then GNOME through Machine.ask, where an
 * undefined answer passes the question on. Nothing is kept between calls, so each one asks the
 * desktop anew.
 */
import type { DisturbanceFacts, DoNotDisturb } from "../../platform.ts";
import type { Command } from "../systems/system.ts";
import type { Machine, Way } from "./machine.ts";

/** A desktop that tells, with the programs that may show its page of settings. */
interface Teller {
  readonly isOn: Way<boolean>;
  readonly pages: readonly Command[];
}

const kde: Teller = {
  async isOn(machine) {
    const service = machine.bus("session", "org.freedesktop.Notifications", "/org/freedesktop/Notifications");
    return orUnknown(await service.get("Inhibited"), true, false);
  },
  pages: [
    ["systemsettings", "kcm_notifications"],
    ["systemsettings5", "kcm_notifications"],
  ],
};

const gnome: Teller = {
  async isOn(machine, signal) {
    // Other desktops may have this setting too, and don't go by it.
    const { XDG_CURRENT_DESKTOP = "GNOME" } = machine.env;
    // An unset variable counts as GNOME, and a list such as "ubuntu:GNOME" matches too.
    if (!/\bgnome\b/i.test(XDG_CURRENT_DESKTOP)) return undefined;
    const shown = ["gsettings", "get", "org.gnome.desktop.notifications", "show-banners"] as const;
    // The setting is the reverse of the question: banners shown as "false" means quiet is on.
    return orUnknown(await machine.run(shown, signal), "false", "true");
  },
  pages: [["gnome-control-center", "notifications"]],
};

/** macOS and Windows don't tell. */
const tellers = [kde, gnome].map(({ isOn, pages }): Way<{ on: boolean; page: Command | undefined }> => {
  // Made once at load, because Machine remembers a way that hung by its function; a new one for
  // each call would never rest.
  return async (machine, signal) => {
    const on = await isOn(machine, signal);
    return on === undefined ? undefined : { on, page: await machine.installed(pages) };
  };
});

export class NodeDoNotDisturb implements DoNotDisturb {
  constructor(private readonly machine: Machine) {}

  async read(): Promise<DisturbanceFacts | undefined> {
    const found = await this.machine.ask(...tellers);
    return found && { on: found.on, hasSettings: found.page !== undefined };
  }

  async openSettings(): Promise<boolean> {
    // The page comes with the state, so where no desktop tells its state, nothing is started and
    // this gives false.
    const { page } = (await this.machine.ask(...tellers)) ?? {};
    return page !== undefined && this.machine.start(page);
  }
}

function orUnknown<T>(answer: unknown, on: T, off: T): boolean | undefined {
  return answer === on ? true : answer === off ? false : undefined;
}

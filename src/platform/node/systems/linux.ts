import { join } from "node:path";
import { atLogin, type OwnProgram, type System, type UserSide, usualFolders } from "./system.ts";

const linkType = "x-scheme-handler/velmura";

export const linux: System = {
  open: (target) => ["xdg-open", target],
  folderChoosers: [
    ["zenity", "--file-selection", "--directory"],
    ["kdialog", "--getexistingdirectory"],
  ],
  folders: usualFolders,
  players: [
    { command: (path) => ["pw-play", path] },
    { command: (path) => ["paplay", path] },
    { command: (path) => ["aplay", "-q", path], wavesOnly: true },
  ],
  findFolder: (folder) => ["xdg-user-dir", folder === "downloads" ? "DOWNLOAD" : folder.toUpperCase()],

  async enterMenu({ name, command, launcher, icon }, user) {
    const data = user.env.XDG_DATA_HOME || join(user.home, ".local/share");
    const picture = join(data, "icons/hicolor/scalable/apps", `${name}.svg`);
    await user.write(picture, icon);
    await user.write(
      join(data, "applications", `${name}.desktop`),
      entry({
        Comment: "A private messenger",
        // What is opened comes last, and can't be read as an option.
        Exec: `${execOf(command)} -- %U`,
        // Hides the entry once the program is gone.
        TryExec: launcher,
        Icon: picture,
        Categories: "Network;InstantMessaging;",
        // Nothing but links: with a type of files here, Velmura would become the usual program for them.
        MimeType: `${linkType};`,
      }),
    );
    const own = `${name}.desktop`;
    const taker = await user.ask(["xdg-mime", "query", "default", linkType]);
    // Chosen also where Velmura opens links already: some desktops go by this choice alone, and not by what the entry says.
    if (!taker || taker === own) await user.ask(["xdg-mime", "default", own, linkType]);
  },

  startAtLogin: (own, user) =>
    user.write(loginItemOf(own, user), entry({ Exec: execOf([...own.command, atLogin]) })),

  stayAwayAtLogin: (own, user) => user.remove(loginItemOf(own, user)),

  async loginState(own, user) {
    const item = await user.read(loginItemOf(own, user));
    if (item === undefined) return "missing";
    return /^(Hidden *= *true|X-GNOME-Autostart-enabled *= *false)\b/m.test(item) ? "disabled" : "enabled";
  },
};

function loginItemOf({ name }: OwnProgram, { env, home }: UserSide): string {
  return join(env.XDG_CONFIG_HOME || join(home, ".config"), "autostart", `${name}.desktop`);
}

function entry(values: Record<string, string>): string {
  const lines = Object.entries({ Type: "Application", Name: "Velmura", ...values }).map(
    ([key, value]) => `${key}=${value.replaceAll("\\", "\\\\").replaceAll("\n", "\\n")}\n`,
  );
  return `[Desktop Entry]\n${lines.join("")}`;
}

/** Only what needs it is quoted: where no desktop runs, `xdg-open` can't read quotes. */
function execOf(command: readonly string[]): string {
  const words = command.map((word) =>
    /[\s"'\\<>~|&;$*?#()`]/.test(word) ? `"${word.replace(/["`$\\]/g, "\\$&")}"` : word,
  );
  return words.join(" ").replaceAll("%", "%%");
}

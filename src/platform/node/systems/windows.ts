import { PlatformError } from "../../platform.ts";
import { atLogin, type Command, type OwnProgram, type System, usualFolders } from "./system.ts";

const [run, approved] = ["Run", "Explorer\\StartupApproved\\Run"].map(
  (name) => `HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\${name}`,
) as [string, string];
const links = "HKCU\\Software\\Classes\\velmura";
/** Windows ignores a longer command under its "Run" key. */
const longestCommand = 260;

/** Puts Velmura into the start menu, and among the places to which files are sent. */
const makeShortcuts = `
  $given = [Console]::In.ReadToEnd() | ConvertFrom-Json
  $shell = New-Object -ComObject WScript.Shell
  foreach ($folder in 'Programs', 'SendTo') {
    $shortcut = $shell.CreateShortcut((Join-Path ([Environment]::GetFolderPath($folder)) 'Velmura.lnk'))
    $shortcut.TargetPath = $given.program
    $shortcut.Arguments = $given.arguments
    $shortcut.Save()
  }`;

export const windows: System = {
  open: (target) => ["rundll32", "url.dll,FileProtocolHandler", target],
  openWith: (path) => ["openwith", path],
  folderChoosers: [
    [
      "powershell",
      "-NoProfile",
      "-Command",
      `[Console]::OutputEncoding = [Text.Encoding]::UTF8
      $folder = (New-Object -ComObject Shell.Application).BrowseForFolder(0, '', 0x41)
      if ($folder) { $folder.Self.Path } else { exit 1 }`,
    ],
  ],
  folders: usualFolders,

  async enterMenu({ command }, user) {
    const [program, ...args] = hidden([...command, "--"]);
    const given = { program, arguments: lineOf(args) };
    await user.ask(["powershell", "-NoProfile", "-Command", makeShortcuts], inAscii(given));
    const starter = `${links}\\shell\\open\\command`;
    const taker = await user.ask(["reg", "query", starter, "/ve"]).catch(() => "");
    // Every start of Velmura writes it, so it may name an earlier place of the launcher.
    if (taker && !taker.includes("launcher.js")) return;
    await user.ask(["reg", "add", links, "/ve", "/d", "URL:Velmura", "/f"]);
    await user.ask(["reg", "add", links, "/v", "URL Protocol", "/d", "", "/f"]);
    await user.ask(["reg", "add", starter, "/ve", "/d", `${lineOf([program, ...args])} "%1"`, "/f"]);
  },

  async startAtLogin({ name, command }, user) {
    const line = lineOf(hidden([...command, atLogin]));
    if (line.length > longestCommand)
      throw new PlatformError("too-long", "Windows starts no program that lies in so deep a folder");
    await user.ask(["reg", "add", run, "/v", name, "/d", line, "/f"]);
    await user.ask(["reg", "delete", approved, "/v", name, "/f"]).catch(() => {});
  },

  async stayAwayAtLogin(own, user) {
    if ((await windows.loginState(own, user)) !== "missing")
      await user.ask(["reg", "delete", run, "/v", own.name, "/f"]);
  },

  async loginState({ name }, user) {
    const item = await user.ask(["reg", "query", run, "/v", name]).catch(() => "");
    if (!item) return "missing";
    const choice = await user.ask(["reg", "query", approved, "/v", name]).catch(() => "");
    // The user's own choice is in the lowest bit of the first byte.
    return /REG_BINARY\s+.[13579BDF]/i.test(choice) ? "disabled" : "enabled";
  },
};

/** Node.js would show a console for as long as it runs. */
function hidden(command: OwnProgram["command"]): Command {
  return ["conhost.exe", "--headless", ...command];
}

/** A path can't have a quotation mark there. */
function lineOf(words: readonly string[]): string {
  return words.map((word) => (/\s/.test(word) ? `"${word.replace(/\\$/, "\\\\")}"` : word)).join(" ");
}

/** Whatever encoding the console has, it reads these letters right. */
function inAscii(value: object): string {
  return JSON.stringify(value).replace(
    /[^ -~]/g,
    (letter) => `\\u${letter.charCodeAt(0).toString(16).padStart(4, "0")}`,
  );
}

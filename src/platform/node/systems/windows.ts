import { dirname, join } from "node:path";
import { PlatformError } from "../../platform.ts";
import { atLogin, type Command, type OwnProgram, type System, type Toast, usualFolders } from "./system.ts";

const [run, approved] = ["Run", "Explorer\\StartupApproved\\Run"].map(
  (name) => `HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\${name}`,
) as [string, string];
const links = "HKCU\\Software\\Classes\\velmura";
/** Windows ignores a longer command under its "Run" key. */
const longestCommand = 260;

// Whatever varies reaches these scripts on their input, so that nothing that people write is ever read as a command. PowerShell reads
// that itself: the console has nothing left of it by then.
const readGiven = "$given = $input | ConvertFrom-Json";

const playSound = `
  ${readGiven}
  (New-Object Media.SoundPlayer $given).PlaySync()`;

const toastTypes = `
  $null = [Windows.UI.Notifications.ToastNotificationManager, Windows.UI.Notifications, ContentType = WindowsRuntime]
  $null = [Windows.Data.Xml.Dom.XmlDocument, Windows.Data.Xml.Dom.XmlDocument, ContentType = WindowsRuntime]
  $manager = [Windows.UI.Notifications.ToastNotificationManager]`;

const showToast = `
  ${readGiven}
  ${toastTypes}
  $program = 'HKCU:\\Software\\Classes\\AppUserModelId\\Velmura'
  if (-not (Test-Path $program)) { $null = New-Item $program -Force }
  Set-ItemProperty $program DisplayName 'Velmura'
  $xml = New-Object Windows.Data.Xml.Dom.XmlDocument
  $xml.LoadXml($given.xml)
  $toast = New-Object Windows.UI.Notifications.ToastNotification $xml
  $toast.Tag = $given.tag
  $toast.Group = 'velmura'
  $manager::CreateToastNotifier('Velmura').Show($toast)`;

const withdrawToasts = `
  ${readGiven}
  ${toastTypes}
  foreach ($tag in $given.tags) { $manager::History.Remove($tag, 'velmura', 'Velmura') }`;

const listToasts = `
  ${toastTypes}
  $manager::History.GetHistory('Velmura') | ForEach-Object { $_.Tag }`;

/**
 * Puts Velmura into the start menu, and among the places to which files are sent. What usually makes shortcuts takes only the letters of
 * the system's code page, and the user's folder may have others. So this one begins as a file that holds nothing but its head.
 */
const makeShortcuts = `
  ${readGiven}
  $shell = New-Object -ComObject Shell.Application
  [byte[]] $empty = @(76,0,0,0,1,20,2,0,0,0,0,0,192,0,0,0,0,0,0,70,128) + @(0) * 59
  foreach ($place in 'Programs', 'SendTo') {
    $folder = [Environment]::GetFolderPath($place)
    [IO.File]::WriteAllBytes((Join-Path $folder 'Velmura.lnk'), $empty)
    $shortcut = $shell.NameSpace($folder).ParseName('Velmura.lnk').GetLink
    $shortcut.Path = Join-Path ([Environment]::SystemDirectory) $given.program
    $shortcut.Arguments = $given.arguments
    $shortcut.SetIconLocation($given.icon, 0)
    $shortcut.ShowCommand = 1
    $shortcut.Save()
  }`;

const shellNames = { downloads: "Downloads", pictures: "My Pictures", videos: "My Video" };

export const windows: System = {
  open: (target) => ["rundll32", "url.dll,FileProtocolHandler", target],
  reveal: (path) => ["explorer", `/select,"${path}"`],
  openWith: (path) => ["openwith", path],
  folderChoosers: [
    powerShell(`[Console]::OutputEncoding = [Text.Encoding]::UTF8
      Add-Type -AssemblyName System.Windows.Forms
      $front = New-Object Windows.Forms.Form -Property @{ TopMost = $true }
      $folder = (New-Object -ComObject Shell.Application).BrowseForFolder([int] $front.Handle, '', 0x41)
      if ($folder) { $folder.Self.Path } else { exit 1 }`),
  ],
  folders: usualFolders,
  findFolder: (folder) =>
    powerShell(`[Console]::OutputEncoding = [Text.Encoding]::UTF8
      (New-Object -ComObject Shell.Application).NameSpace('shell:${shellNames[folder]}').Self.Path`),
  players: [{ command: () => powerShell(playSound), input: inAscii }],
  toasts: {
    opensLinks: true,
    show: async (toast, user) =>
      void (await user.ask(powerShell(showToast), { input: inAscii({ tag: toast.tag, xml: xmlOf(toast) }) })),
    withdraw: async (tags, user) =>
      void (await user.ask(powerShell(withdrawToasts), { input: inAscii({ tags }) })),
    left: async (user) => (await user.ask(powerShell(listToasts))).split(/\s+/).filter(Boolean),
  },

  async enterMenu({ command, launcher }, user) {
    const [program, ...args] = hidden([...command, "--"]);
    const starter = `${links}\\shell\\open\\command`;
    const taker = await user.ask(["reg", "query", starter, "/ve"]).catch(() => "");
    // Every start of Velmura writes it, so it may name an earlier place of the launcher.
    if (!taker || taker.includes("launcher.js")) {
      await user.ask(["reg", "add", links, "/ve", "/d", "URL:Velmura", "/f"]);
      await user.ask(["reg", "add", links, "/v", "URL Protocol", "/d", "", "/f"]);
      await user.ask(["reg", "add", starter, "/ve", "/d", `${lineOf([program, ...args])} "%1"`, "/f"]);
    }
    const icon = join(dirname(launcher), "../page/velmura.ico");
    const given = { program, arguments: lineOf(args), icon };
    await user.ask(powerShell(makeShortcuts), { input: inAscii(given) });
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

export function powerShell(script: string): Command {
  return ["powershell", "-NoProfile", "-Command", script];
}

function xmlOf({ title, body, silent, stays, link, buttons }: Toast): string {
  const actions = buttons.map(
    (button) =>
      `<action content="${escaped(button.title)}" activationType="protocol" arguments="${escaped(button.link)}"/>`,
  );
  // Only one that has buttons, and is to remind of something, stays.
  return `<toast activationType="protocol" launch="${escaped(link)}"${stays ? ' scenario="reminder"' : ""}>
<visual><binding template="ToastGeneric"><text>${escaped(title)}</text><text>${escaped(body)}</text></binding></visual>
<audio silent="${silent}"/><actions>${actions.join("")}</actions></toast>`;
}

/** Without what XML has no place for, since one such letter would cost the whole notice. */
function escaped(text: string): string {
  return text
    .replace(/[^\t\n\r\u0020-\uD7FF\uE000-\uFFFD\u{10000}-\u{10FFFF}]/gu, "")
    .replaceAll("&", "&amp;")
    .replaceAll("<", "&lt;")
    .replaceAll('"', "&quot;");
}

/** The command without the console that Node.js would show for as long as it runs. */
function hidden(command: OwnProgram["command"]): Command {
  return ["conhost.exe", "--headless", ...command];
}

/** A path can't have a quotation mark there. */
function lineOf(words: readonly string[]): string {
  return words.map((word) => (/\s/.test(word) ? `"${word.replace(/\\$/, "\\\\")}"` : word)).join(" ");
}

/** Whatever encoding the console has, it reads these letters right. */
function inAscii(value: object | string): string {
  return JSON.stringify(value).replace(
    /[^ -~]/g,
    (letter) => `\\u${letter.charCodeAt(0).toString(16).padStart(4, "0")}`,
  );
}

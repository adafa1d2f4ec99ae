import { fileURLToPath } from "node:url";
import { powerShell } from "../systems/windows.ts";
import { type Machine, patiently, type Way } from "./machine.ts";
import { xClipboard } from "./x-clipboard.ts";

const copiedOnMac = `
  ObjC.import("AppKit");
  const items = ObjC.unwrap($.NSPasteboard.generalPasteboard.pasteboardItems) || [];
  const links = items.map((item) => ObjC.unwrap(item.stringForType("public.file-url"))).filter(Boolean);
  JSON.stringify(links.map((link) => ObjC.unwrap($.NSURL.URLWithString(link).path)))`;

const mac = patiently<string[]>(5000, async (machine, signal) =>
  JSON.parse(await machine.run(["osascript", "-l", "JavaScript", "-e", copiedOnMac], signal)),
);

const copiedOnWindows = powerShell(`[Console]::OutputEncoding = [Text.Encoding]::UTF8
  Get-Clipboard -Format FileDropList | ForEach-Object { $_.FullName }`);

// PowerShell takes seconds to start.
const windows = patiently<string[]>(10_000, async (machine, signal) =>
  (await machine.run(copiedOnWindows, signal)).split(/\r?\n/).filter(Boolean),
);

const linux: Way<string[]> = async (machine, signal) => {
  const { DISPLAY, WAYLAND_DISPLAY, XDG_CURRENT_DESKTOP = "" } = machine.env;
  // Under Wayland, only GNOME tells the programs of X at once what others have copied.
  const asksX = DISPLAY && (!WAYLAND_DISPLAY || /\bgnome\b/i.test(XDG_CURRENT_DESKTOP));
  const type = "text/uri-list";
  const list = asksX
    ? await xClipboard(DISPLAY, type, signal)
    : await machine.run(["wl-paste", "--type", type], signal);
  return list?.split(/\r?\n/).flatMap(pathOf);
};

/** What the user has copied in any program. */
export class Clipboard {
  constructor(private readonly machine: Machine) {}

  /** The paths of files and folders. None where it holds something else, or the system doesn't tell. */
  async files(): Promise<string[]> {
    return (await this.machine.ask(mac, windows, linux)) ?? [];
  }
}

/** Nothing for what lies elsewhere, such as a page of the web. */
function pathOf(link: string): string[] {
  try {
    return [fileURLToPath(link)];
  } catch {
    return [];
  }
}

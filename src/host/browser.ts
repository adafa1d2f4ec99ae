import { type ChildProcess, spawn } from "node:child_process";
import { accessSync, constants } from "node:fs";
import { homedir } from "node:os";
import { delimiter, join } from "node:path";
import { Desktop } from "#platform/node/desktop/desktop.ts";
import { pageAddress, smsAddress } from "#platform/page-address.ts";
import { PlatformError } from "#platform/platform.ts";
import { type UpiPayment, upiLink } from "#platform/upi-link.ts";

const { env, platform } = process;

/** Chrome, Chromium, or Edge as every Windows has it: the one that VELMURA_BROWSER names, else the first that is installed. */
export function findChromium(): string | undefined {
  if (env.VELMURA_BROWSER) return env.VELMURA_BROWSER;
  return chromiumPlaces().find((path) => {
    try {
      accessSync(path, constants.X_OK);
      return true;
    } catch {
      return false;
    }
  });
}

function chromiumPlaces(): string[] {
  if (platform === "darwin") {
    return ["/Applications", join(homedir(), "Applications")].flatMap((folder) => [
      `${folder}/Google Chrome.app/Contents/MacOS/Google Chrome`,
      `${folder}/Chromium.app/Contents/MacOS/Chromium`,
    ]);
  }
  if (platform === "win32") {
    const folders = [env.PROGRAMFILES, env["PROGRAMFILES(X86)"], env.LOCALAPPDATA].filter(Boolean);
    const names = ["Google\\Chrome\\Application\\chrome.exe", "Chromium\\Application\\chrome.exe"];
    const edge = "Microsoft\\Edge\\Application\\msedge.exe";
    return [...names, edge].flatMap((name) => folders.map((folder) => `${folder}\\${name}`));
  }
  const names = ["google-chrome", "google-chrome-stable", "chromium", "chromium-browser"];
  const folders = (env.PATH ?? "").split(delimiter).filter(Boolean);
  return names.flatMap((name) => folders.map((folder) => join(folder, name)));
}

/** A hidden window must go on receiving messages and ringing. */
export const staysAwake = [
  "--disable-background-timer-throttling",
  "--disable-renderer-backgrounding",
  "--disable-backgrounding-occluded-windows",
];

/** Opens a window of its own, without the trimmings of a browser. */
export function startChromium(chromium: string, profile: string, address: string): ChildProcess {
  const asRoot = process.getuid?.() === 0 ? ["--no-sandbox"] : [];
  const args = [
    `--app=${address}`,
    `--user-data-dir=${profile}`,
    "--no-first-run",
    "--no-default-browser-check",
    // Edge signs itself in as the user of Windows, and may start itself anew, so that nobody sees when its window is closed.
    "--disable-sync",
    "--edge-skip-compat-layer-relaunch",
    // A call may ring before the user has touched the window.
    "--autoplay-policy=no-user-gesture-required",
    ...staysAwake,
    ...asRoot,
  ];
  const direct = () => spawn(chromium, args, { stdio: "ignore" });
  const application = applicationOf(chromium);
  if (!application) return direct();
  // macOS lets it use camera and microphone by the rights of whoever has started it, and Node.js, as started at the login, has none.
  const command = ["-n", "-W", "-a", application, "--args", ...args];
  // Detached, or Ctrl+C would end this command before the browser.
  const opened = spawn("open", command, { stdio: "ignore", detached: true });
  const refusedUntil = Date.now() + 3000;
  return opened.once("exit", (code) => {
    if (code && Date.now() < refusedUntil) direct().on("error", () => {});
  });
}

/** What macOS starts, where this is part of it. */
function applicationOf(chromium = ""): string | undefined {
  return platform === "darwin" ? /^.*\.app(?=\/)/.exec(chromium)?.[0] : undefined;
}

/** Shows a page in whatever browser the user has. Fails where there is none. */
export async function openTab(address: string): Promise<void> {
  const page = pageAddress(address) ?? smsAddress(address);
  if (!page) throw new PlatformError("outside", "only pages are opened");
  const desktop = new Desktop(env);
  if (!(await openInOwnProfile(page, desktop)) && !(await desktop.open(page)))
    throw new PlatformError("not-available", "no browser has taken the page");
}

const usualBrowser = `
  ObjC.import("AppKit");
  const page = $.NSURL.URLWithString("https://example.org");
  ObjC.unwrap($.NSWorkspace.sharedWorkspace.URLForApplicationToOpenURL(page).path)`;

/**
 * macOS hands a page to any browser of the usual kind that runs, so also to that of Velmura's window, in which the user is signed in to
 * nothing. One that is started without a profile hands it on to the user's own.
 */
async function openInOwnProfile(page: string, { machine }: Desktop): Promise<boolean> {
  const application = applicationOf(findChromium());
  if (!application || !pageAddress(page)) return false;
  const ask = ["osascript", "-l", "JavaScript", "-e", usualBrowser] as const;
  const usual = await machine.run(ask, AbortSignal.timeout(5000)).catch(() => "");
  return usual === application && machine.start(["open", "-n", "-a", application, "--args", page]);
}

/** The link is built here, so that a page can't have the system open an address of any other kind. */
export function openUpi(payment: UpiPayment): Promise<boolean> {
  return new Desktop(env).open(upiLink(payment));
}

/** Whether there is a screen to open a window on. */
export function hasScreen(): boolean {
  return platform === "darwin" || platform === "win32" || Boolean(env.DISPLAY || env.WAYLAND_DISPLAY);
}

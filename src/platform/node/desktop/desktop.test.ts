/*
 * Checks what Desktop writes and which programs it calls on Linux, macOS and Windows, whatever
 * system the tests run on. homeWith takes the system and the names of the programs that can be
 * called; a test sets what they print with answer(), and reads their calls back with commands().
 * These calls add up over a test, so some checks count them or look only at the later ones. Order
 * matters: an answer has to be set before the call that asks for it.
 */
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { homeWith } from "#test/home-with.ts";
import { linux } from "../systems/linux.ts";
import { mac } from "../systems/mac.ts";
import { windows } from "../systems/windows.ts";

/**
 * The apostrophe, blanks, percent sign and dollar sign in this path each mean something to a shell
 * or a menu entry, so a missing escape shows in the checks below.
 */
const own = {
  name: "velmura",
  launcher: "/opt/it's 100% $HOME/launcher.js",
  command: ["/usr/bin/node", "/opt/it's 100% $HOME/launcher.js"],
  icon: "<svg/>",
} as const;

test("on Linux, the menu entry takes links and no files, and leaves them to another program that has them", async () => {
  const { answer, commands, desktop, home, read } = await homeWith(linux, ["xdg-mime"]);
  await desktop.enterMenu(own);
  const entry = await read(".local/share/applications/velmura.desktop");
  // The file holds two backslashes before the dollar sign: reading the entry's value leaves one,
  // and the quoting of Exec uses that one up. A doubled percent sign stands for one, since %U and
  // its like are replaced. TryExec is a bare path and takes neither.
  expect(entry).toContain(
    `\nExec=/usr/bin/node "/opt/it's 100%% \\\\$HOME/launcher.js" -- %U\nTryExec=/opt/it's 100% $HOME/launcher.js\n`,
  );
  expect(entry).toContain("\nMimeType=x-scheme-handler/velmura;\n");
  expect(entry).toContain(`\nIcon=${home}/.local/share/icons/hicolor/scalable/apps/velmura.svg\n`);
  const links = "x-scheme-handler/velmura";
  const taking = ["xdg-mime", "default", "velmura.desktop", links];
  expect(await commands()).toContainEqual(taking);
  await answer("xdg-mime", "other.desktop\n");
  await desktop.enterMenu(own);
  // The list still holds the call of the first enterMenu, so one match means that the second made
  // none.
  expect((await commands()).filter((command) => command.join() === taking.join())).toHaveLength(1);
});

test("a start at login is seen to be off, however the user's desktop notes that", async () => {
  const { desktop, home, read } = await homeWith(linux, []);
  const second = { ...own, name: "velmura-2" };
  expect(await desktop.loginState(own)).toBe("missing");
  await desktop.startAtLogin(own, true);
  expect(await desktop.loginState(own)).toBe("enabled");
  expect(await desktop.loginState(second)).toBe("missing");
  const path = ".config/autostart/velmura.desktop";
  const item = await read(path);
  expect(item).toMatch(/^Exec=.* --background$/m);
  // Each note is added to the entry as first written, so either one alone must be enough to switch
  // it off.
  for (const line of ["Hidden=true", "X-GNOME-Autostart-enabled=false"]) {
    await writeFile(join(home, path), `${item}${line}\n`);
    expect(await desktop.loginState(own), line).toBe("disabled");
  }
  await desktop.startAtLogin(own, true);
  expect(await desktop.loginState(own)).toBe("enabled");
  await desktop.startAtLogin(own, false);
  expect(await read(path)).toBeUndefined();
});

test("on macOS, what a link says reaches the shell as one quoted word", async () => {
  const programs = ["mkdir", "osacompile", "plutil", "codesign", "launchctl"];
  const { answer, commands, desktop, read } = await homeWith(mac, programs);
  // The last program lies in the system, which this computer doesn't have.
  await expect(desktop.enterMenu(own)).rejects.toThrow("lsregister");
  const done = await commands();
  // A signature covers the content of the app, so a program that changed it afterwards would break
  // the signature.
  expect(
    done
      .map(([program]) => program)
      .filter(Boolean)
      .at(-1),
    "signed after the last change",
  ).toBe("codesign");
  const script = done[1]?.at(-1);
  // The script itself has two backslashes here. AppleScript reads them as one, and the shell then
  // gets '/opt/it'\''s: the quoted word is closed, an escaped apostrophe follows, and the quotes
  // open again.
  expect(script).toContain(
    `do shell script "'/usr/bin/node' '/opt/it'\\\\''s 100% $HOME/launcher.js' --" & given`,
  );
  expect(script).toContain(`on open location theLink\n  startVelmura(" " & quoted form of theLink)`);
  await desktop.startAtLogin({ ...own, command: ["/a&b/node", own.launcher] }, true);
  expect(await read("Library/LaunchAgents/velmura.plist")).toContain("<string>/a&amp;b/node</string>");
  expect(await desktop.loginState(own)).toBe("enabled");
  // The plist from before is still in place, so this answer of launchctl alone turns the state to
  // disabled.
  await answer("launchctl", `disabled services = {\n  "velmura" => disabled\n}`);
  expect(await desktop.loginState(own)).toBe("disabled");
});

test("on Windows, no console stays open, and the link is the last word of its command", async () => {
  const { answer, commands, desktop } = await homeWith(windows, ["powershell", "reg"]);
  const there = { ...own, command: ["C:\\Program Files\\node.exe", "C:\\é\\launcher.js"] as const };
  const key = "HKCU\\Software\\Classes\\velmura\\shell\\open\\command";
  // Only the first path has a blank, so only that one is quoted.
  const start = `conhost.exe --headless "C:\\Program Files\\node.exe" C:\\é\\launcher.js`;
  await desktop.enterMenu(there);
  const registry = (await commands()).filter(([program]) => program);
  // A start menu that can't be written keeps no link from opening.
  const shortcuts = registry.pop();
  expect(JSON.parse(shortcuts?.at(-1) ?? "")).toMatchObject({
    program: "conhost.exe",
    arguments: `${start.slice("conhost.exe ".length)} --`,
  });
  // Printable ASCII only, although the launcher's path has an é: it has to travel escaped, and the
  // JSON parsed above still yields the letter.
  expect(shortcuts?.at(-1)).toMatch(/^[ -~]+$/);
  expect(registry).toContainEqual(["reg", "add", key, "/ve", "/d", `${start} -- "%1"`, "/f"]);

  await desktop.startAtLogin(there, true);
  expect((await commands()).map((words) => words[6])).toContain(`${start} --background`);
  await answer("reg", "    velmura    REG_BINARY    0300000012345678");
  expect(await desktop.loginState(there)).toBe("disabled");
  // This path alone has 253 characters, and the console host, the program and --background come on
  // top. A command of that length has to be refused with an error.
  const deep = ["C:\\node.exe", `C:\\${"a".repeat(250)}`] as const;
  await expect(desktop.startAtLogin({ ...there, command: deep }, true)).rejects.toThrow("so deep a folder");
  const before = (await commands()).length;
  // The links now belong to another program, so enterMenu may not add anything to the registry.
  await answer("reg", '    (Default)    REG_SZ    "C:\\other.exe" "%1"');
  await desktop.enterMenu(there);
  expect((await commands()).slice(before - 1).map((words) => words[1])).not.toContain("add");
});

test("on Windows, files are saved where the user has moved that folder to", async () => {
  const { answer, desktop, home } = await homeWith(windows, ["powershell"]);
  // PowerShell has printed no path yet, so folderOf falls back to the usual name within the home.
  expect(await desktop.folderOf("downloads")).toBe(join(home, "Downloads"));
  await answer("powershell", "/OneDrive/Geladen\n");
  expect(await desktop.folderOf("downloads")).toBe("/OneDrive/Geladen");
});

// The comma and the equals sign in the name could be taken for separators by Explorer, hence the
// quotes around its path. On macOS the path is a word of its own and needs none.
test.each([
  [mac, ["open", "-R", "/home/me/My=file,1.velmura"]],
  [windows, ["explorer", '/select,"/home/me/My=file,1.velmura"']],
])("a saved file is shown in the file manager of another system", async (system, command) => {
  const { commands, desktop } = await homeWith(system, [command[0] ?? ""]);
  expect(await desktop.reveal("/home/me/My=file,1.velmura")).toBe(true);
  expect(await commands()).toContainEqual(command);
});

/*
 * Describes to the rest of the program how macOS opens files, plays sounds, shows notices and
 * starts programs at login, mostly as commands to run. At its centre is a small AppleScript
 * application, which enterMenu builds in the user's Applications folder. Links and files reach the
 * program through it, and show starts it with the notice in its environment, so notices need
 * enterMenu to have run before. Starting at login goes through a launch agent's file instead.
 */
import { join } from "node:path";
import { atLogin, type OwnProgram, type System, type UserSide, usualFolders } from "./system.ts";

const registerApplication =
  "/System/Library/Frameworks/CoreServices.framework/Frameworks/LaunchServices.framework/Support/lsregister";

export const mac: System = {
  open: (target) => ["open", target],
  reveal: (path) => ["open", "-R", path],
  // The path is passed as an argument and not written into the script, so quotes in it can't
  // change the script. Error -128 is what AppleScript raises when the user cancels, which here
  // just ends it.
  openWith: (path) => [
    "osascript",
    "-e",
    `on run {given}
      set theFile to POSIX file given as alias
      try
        set theProgram to choose application as alias
      on error number -128
        return
      end try
      tell application "Finder" to open theFile using theProgram
    end run`,
    path,
  ],
  folderChoosers: [["osascript", "-e", "activate", "-e", "POSIX path of (choose folder)"]],
  folders: { ...usualFolders, videos: "Movies" },
  bringDown: (path) => ["brctl", "download", path],
  players: [{ command: (path) => ["afplay", path] }],
  toasts: {
    // The system shows them as those of the application that lies behind the menu, and a tap starts that.
    opensLinks: false,
    async show({ title, body, silent }, user) {
      const starter = join(applicationOf(user), "Contents/MacOS/droplet");
      // A message may hold a zero character, which no program can be given.
      const given = (text: string) => text.replaceAll("\0", "");
      const sound = silent ? "" : "Ping";
      // Through the environment, the text of a message is never read as script or as shell code.
      // An empty title would make the application start the program and show nothing.
      const env = { VELMURA_TITLE: given(title), VELMURA_BODY: given(body), VELMURA_SOUND: sound };
      await user.ask([starter], { env });
    },
    // There is no way to take one back.
    withdraw: async () => {},
  },

  async enterMenu({ name, command }, user) {
    const application = applicationOf(user);
    const facts = join(application, "Contents/Info.plist");
    const links = [{ CFBundleURLName: "Velmura", CFBundleURLSchemes: ["velmura"] }];
    await user.ask(["mkdir", "-p", join(user.home, "Applications")]);
    // The order counts from here on: compiling creates the Info.plist that the next steps change,
    // signing has to follow the last change, and registering comes when the application is
    // complete.
    await user.ask(["osacompile", "-o", application, "-e", starter(command)]);
    await user.ask(["plutil", "-replace", "CFBundleIdentifier", "-string", name, facts]);
    await user.ask(["plutil", "-replace", "CFBundleURLTypes", "-json", JSON.stringify(links), facts]);
    // Without this, each notice would show it in the Dock.
    await user.ask(["plutil", "-replace", "LSUIElement", "-bool", "true", facts]);
    // The change has broken the signature, and without one it doesn't start.
    await user.ask(["codesign", "--force", "--sign", "-", application]);
    await user.ask([registerApplication, application]);
  },

  async startAtLogin(own, user) {
    await user.write(agentOf(own, user), agent(own.name, [...own.command, atLogin]));
    // The system remembers a disabled agent apart from its file, so writing the file alone
    // wouldn't bring it back.
    await user.ask(["launchctl", "enable", `gui/${process.getuid?.()}/${own.name}`]);
  },

  stayAwayAtLogin: (own, user) => user.remove(agentOf(own, user)),

  async loginState(own, user) {
    if ((await user.read(agentOf(own, user))) === undefined) return "missing";
    const list = await user.ask(["launchctl", "print-disabled", `gui/${process.getuid?.()}`]);
    // The list may say either "true" or "disabled" for an agent that is turned off. One that isn't
    // listed counts as enabled, since its file is there.
    return new RegExp(`"${own.name}" => (true|disabled)`).test(list) ? "disabled" : "enabled";
  },
};

function applicationOf({ home }: UserSide): string {
  return join(home, "Applications/Velmura.app");
}

function agentOf({ name }: OwnProgram, { home }: UserSide): string {
  return join(home, "Library/LaunchAgents", `${name}.plist`);
}

function agent(label: string, command: readonly string[]): string {
  const texts = command.map((word) => `    <string>${escaped(word)}</string>\n`).join("");
  return `<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE plist PUBLIC "-//Apple//DTD PLIST 1.0//EN" "http://www.apple.com/DTDs/PropertyList-1.0.dtd">
<plist version="1.0">
<dict>
  <key>Label</key>
  <string>${label}</string>
  <key>ProgramArguments</key>
  <array>
${texts}  </array>
  <key>RunAtLoad</key>
  <true/>
</dict>
</plist>
`;
}

function escaped(text: string): string {
  // The ampersand goes first, or "<" would become "&lt;" and then "&amp;lt;".
  return text.replaceAll("&", "&amp;").replaceAll("<", "&lt;").replaceAll(">", "&gt;");
}

/**
 * An AppleScript, since only an application can be given links and files, and show notices. What it hands on is quoted for the
 * shell.
 */
function starter(command: readonly string[]): string {
  // Quoted twice, from the inside out. For the shell, it's becomes 'it'\''s', and the next line
  // then escapes backslashes and double quotes for the AppleScript text around it.
  const words = command.map((word) => `'${word.replaceAll("'", "'\\''")}'`).join(" ");
  const start = `"${`${words} --`.replace(/["\\]/g, "\\$&")}"`;
  // What follows the "--" can't be taken for an option. Links and paths come with "quoted form
  // of", since the shell reads this line again.
  return `on startVelmura(given)
  do shell script ${start} & given & " > /dev/null 2>&1 &"
end startVelmura
on run
  set theTitle to do shell script "printf %s \\"$VELMURA_TITLE\\""
  if theTitle is "" then
    startVelmura("")
  else
    set theBody to do shell script "printf %s \\"$VELMURA_BODY\\""
    set theSound to do shell script "printf %s \\"$VELMURA_SOUND\\""
    if theSound is "" then
      display notification theBody with title theTitle
    else
      display notification theBody with title theTitle sound name theSound
    end if
    delay 1
  end if
end run
on open location theLink
  startVelmura(" " & quoted form of theLink)
end open location
on open theFiles
  set given to ""
  repeat with theFile in theFiles
    set given to given & " " & quoted form of POSIX path of theFile
  end repeat
  startVelmura(given)
end open`;
}
